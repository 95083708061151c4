import { port } from '../base/port.ts';

/** Something that the user should know besides the reply. */
export interface ChatNotice {
  title: string;
  message: string;
  /** The user can choose another model to look at pictures. */
  isAboutVision?: boolean;
}

/** The chat opens no dialogs; a screen shows its notices. */
export const chatNotice = port<[ChatNotice]>('[Chat] 提示没有显示:');
