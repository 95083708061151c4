/**
 * A subsystem as code below it needs it: the lower module declares the service, the subsystem
 * provides it whole. Until then `current` is null, and whoever asks goes on without.
 * What merely happens is told through a `port` instead.
 */
export interface Service<T> {
  readonly current: T | null;
  /** Null takes it back. */
  provide(owner: T | null): void;
}

export function service<T>(): Service<T> {
  let current: T | null = null;
  return {
    get current() {
      return current;
    },
    provide(owner) {
      current = owner;
    },
  };
}
