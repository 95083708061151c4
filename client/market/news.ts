import { port } from '../base/port.ts';

/** One line for the user about what has become of something. */
export interface News {
  text: string;
  tone: 'dim' | 'ok' | 'warn' | 'danger';
}

/** How an install from the store goes, and what came of a removal. */
export const installNews = port<[news: News]>('[Market] 安装的消息没有显示:');
