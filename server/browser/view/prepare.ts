export type Marks = typeof import('./marks.ts');

/** Has the library find what `read` gives as a property of all nodes with this prototype. */
export type Replace = <T extends Node, K extends keyof T & string>(
  prototype: T,
  name: K,
  read: (node: T, usual: T[K]) => unknown,
) => void;

/** Has an answer about each element worked out once while the library reads the page, for which it asks many times. */
export type Remember = <T>(find: (element: Element) => T) => (element: Element) => T;

export interface View {
  replace: Replace;
  remember: Remember;
  marks: Marks;
}

/**
 * Runs wherever the library comes, before it reads anything there: in its own world of each document, and sometimes in
 * the page's. Returns what the library takes for a way to find elements.
 */
export function prepare(marks: Marks, ...changes: ((view: View) => void)[]) {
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
  const remember: Remember = (find) => {
    let known: Map<Element, ReturnType<typeof find>> | undefined;
    return (element) => {
      // The library reads a page in one go, and only then can the page change.
      if (!known) queueMicrotask(() => (known = undefined));
      known ??= new Map();
      if (!known.has(element)) known.set(element, find(element));
      return known.get(element)!;
    };
  };
  const change = () => changes.splice(0).forEach((each) => each({ replace, remember, marks }));
  // The page's own world must stay as it is. Only there, browsers of today let a script define elements.
  if (window.customElements === null) change();
  return {
    // The library calls this in its own world alone. It is for browsers that let scripts define elements there, too.
    queryAll() {
      change();
      return [];
    },
  };
}
