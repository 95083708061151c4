/** Has the library find what `read` gives as a property of all nodes with this prototype. */
export type Replace = <T extends Node, K extends keyof T & string>(
  prototype: T,
  name: K,
  read: (node: T, usual: T[K]) => unknown,
) => void;

/** Runs in each document before the library reads there. Like the functions that it gets, it can use nothing outside. */
export function prepare(...changes: ((replace: Replace) => void)[]) {
  const replace: Replace = (prototype, name, read) => {
    let owner: object = prototype;
    while (!Object.hasOwn(owner, name)) owner = Object.getPrototypeOf(owner);
    const { get, set } = Object.getOwnPropertyDescriptor(owner, name)!;
    Object.defineProperty(prototype, name, {
      get(this: typeof prototype) {
        return read(this, get!.call(this));
      },
      set,
      configurable: true,
    });
  };
  const change = () => changes.splice(0).forEach((each) => each(replace));
  // The page's own objects stay as they are. Only with them, a page can define elements.
  if (window.customElements === null) change();
  return {
    queryAll() {
      change();
      return [];
    },
  };
}
