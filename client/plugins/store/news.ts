import { port } from '../../base/port.ts';
import type { Tone } from '../../ui/outcome.ts';

/** One line for the user about what has become of something. */
export interface News {
  text: string;
  tone: Tone;
}

/** How an install from the store goes, and what came of a removal. */
export const installNews = port<[news: News]>('[Market] 安装的消息没有显示:');
