import { port } from '../base/port.ts';

/** Something that the user should know beside the reply. The chat tells it, a screen shows it. */
export interface ChatNotice {
  title: string;
  message: string;
}

export const chatNotice = port<[ChatNotice]>('[Chat] 提示没有显示:');
