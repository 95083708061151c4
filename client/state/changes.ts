import { port } from '../base/port.ts';

const change = (what: string) => port<[]>(`[State] ${what}变化后的更新出错:`);

/** Called after a record has changed, here or on another device. Views listen and draw. */
export const changes = {
  settings: change('设置'),
  cards: change('人设'),
  conversations: change('对话'),
  favorites: change('收藏'),
  profile: change('用户资料'),
  voiceState: change('语音状态'),
  /** What the person is looking at. */
  view: change('画面'),
};
