/**
 * Dependency inversion: lower code declares the interface that it needs, and the subsystem above provides
 * an implementation. Until then `current` is null, and callers do without. Use a `port` for events.
 */
interface Service<T> {
  readonly current: T | null;
  /** Sets the implementation; null removes it. */
  provide(implementation: T | null): void;
}

export function service<T>(): Service<T> {
  let current: T | null = null;
  return {
    get current() {
      return current;
    },
    provide(implementation) {
      current = implementation;
    },
  };
}
