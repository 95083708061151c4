/** Buttons in the page's markup whose subsystems may not be installed. */
import { service } from '../base/service.ts';
import { showToast } from './toast.ts';

/** Declares a button. `name` is what the user reads when nothing is installed behind it. */
function control<Args extends unknown[] = []>(name: string) {
  const action = service<(...args: Args) => unknown>();
  return {
    provide: action.provide,
    press(...args: Args) {
      if (action.current) void action.current(...args);
      else showToast(`「${name}」还不能用，这部分功能还没有装上`);
    },
  };
}

export const controls = {
  microphone: control('语音输入'),
  replay: control<[messageId: string]>('朗读'),
  /** Summarises the open conversation, unless another one is named. */
  summariseMemory: control<[conversationId?: string]>('整理记忆'),
  memoryPage: control('记忆'),
  achievements: control('成就'),
  announcements: control('公告'),
  market: control('插件市场'),
};
