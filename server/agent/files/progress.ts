/**
 * How far work on files has come in this process. Whoever waits for it can tell a slow drive from one that doesn't
 * answer.
 */
export const progress = { steps: 0, /** Whether something still holds a thread or much memory. */ isSpent: false };

const LONGEST_LOOK_MS = 1000;

/**
 * Completes with what a look at a file finds, or `otherwise` if it takes long. Many steps look at folders that they
 * don't work in, and such a folder may lie on a lost drive.
 */
export async function soon<T>(look: Promise<T>, otherwise: T): Promise<T> {
  const late = Promise.withResolvers<T>();
  const timer = setTimeout(() => {
    progress.isSpent = true;
    late.resolve(otherwise);
  }, LONGEST_LOOK_MS);
  try {
    return await Promise.race([look, late.promise]);
  } finally {
    clearTimeout(timer);
  }
}
