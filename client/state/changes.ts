import { port } from '../base/port.ts';

const change = (what: string) => port<[]>(`[State] ${what}变化后的更新出错:`);

/** Events for views: a record has changed, here or on another device. */
export const changes = {
  settings: change('设置'),
  cards: change('人设'),
  conversations: change('对话'),
  favorites: change('收藏'),
  profile: change('用户资料'),
  memory: change('记忆'),
  voiceState: change('语音状态'),
  /** The user has gone to another screen, see `view`. */
  view: change('画面'),
};
