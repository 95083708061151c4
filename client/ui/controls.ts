/**
 * What stands in the page for subsystems that may not be there. The owner says what a press does;
 * until then the person is told that nothing is behind it yet.
 */
import { showToast } from './toast.ts';

function control<Args extends unknown[] = []>(name: string) {
  let owner: ((...args: Args) => unknown) | undefined;
  return {
    own(act: (...args: Args) => unknown) {
      owner = act;
    },
    press(...args: Args) {
      if (owner) void owner(...args);
      else showToast(`「${name}」还不能用，这部分功能还没有装上`);
    },
  };
}

export const controls = {
  microphone: control('语音输入'),
  replay: control<[messageId: string]>('朗读'),
  summariseMemory: control('整理记忆'),
  memoryPage: control('记忆'),
  achievements: control('成就'),
  announcements: control('公告'),
};
