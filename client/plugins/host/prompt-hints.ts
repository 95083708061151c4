/** The texts that plug-ins add to every prompt. */
import type { ModRun } from './run.ts';

/** The texts of the plug-ins that are on. */
const hints = new Map<ModRun, string>();

export const collectPromptHints = (): string[] => [...hints.values()].filter(Boolean);

/** Sets and removes the text of a plug-in. Each has only one. */
export function promptHintOf(run: ModRun) {
  let text = '';
  let withdraw: (() => void) | undefined;
  return {
    set(value: unknown) {
      text = String(value ?? '');
      const show = () => void hints.set(run, text);
      withdraw ??= run.add({ activate: show, deactivate: () => void hints.delete(run) });
      if (run.isActive) show();
    },
    clear() {
      withdraw?.();
      withdraw = undefined;
    },
  };
}
