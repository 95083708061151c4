/** Runs start-up steps in order. A step that fails is logged, and the steps after it still run. */
export async function startAll(steps: readonly [name: string, step: () => unknown][]): Promise<void> {
  for (const [name, step] of steps) {
    try {
      await step();
    } catch (error) {
      console.error(`[Init] ${name}失败，其余部分照常启动`, error);
    }
  }
}
