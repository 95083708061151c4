/** For what happens beside the reply: its failure must not cost the user the reply. */
export function guarded(action: () => unknown) {
  try {
    action();
  } catch (error) {
    console.error('[Chat] 回复之外的动作出错:', error);
  }
}
