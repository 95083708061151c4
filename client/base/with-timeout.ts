/** Rejects with this message when the work takes longer. The work itself goes on, and its result is ignored. */
export function withTimeout<T>(work: Promise<T>, ms: number, message: string): Promise<T> {
  let timer: ReturnType<typeof setTimeout>;
  const limit = new Promise<never>((_done, fail) => {
    timer = setTimeout(() => fail(new Error(message)), ms);
  });
  return Promise.race([work, limit]).finally(() => clearTimeout(timer));
}

/** An object whose methods, which return promises, reject with this message when they take longer. */
export const withLimit = <Limited extends object>(target: Limited, ms: number, message: string): Limited =>
  new Proxy(target, {
    get(_, name) {
      const call: unknown = Reflect.get(target, name);
      if (typeof call !== 'function') return call;
      return (...given: unknown[]) => withTimeout(call.apply(target, given), ms, message);
    },
  });
