export type Step = readonly [name: string, step: () => unknown];

/** Runs start-up steps in order. A step that fails is logged, and the steps after it still run. */
export async function startAll(steps: readonly Step[]): Promise<void> {
  for (const [name, step] of steps) {
    try {
      await step();
    } catch (error) {
      console.error(`[Init] ${name}失败，其余部分照常启动`, error);
    }
  }
}

let whole: Promise<void> = Promise.resolve();

/** Settled once all parts of the page have started. The user can see it, write and send before that. */
export const wholePage = () => whole;

/** Begins the page's start, and returns `wholePage()`. */
export const beginStart = (start: () => Promise<void>) => (whole = start());
