/**
 * Reads the arguments of scripts without types, which leave out what a function needs, or give null for it. Each
 * function then gets a default, so that its own code can rely on its types.
 */
import { isRecord } from './json.ts';

type Reader<Value> = (given: unknown) => Value;
type Callable = (...given: any[]) => unknown;
type ReadersOf<Given extends unknown[]> = { [At in keyof Given]?: Reader<Given[At]> };

export const text = (given: unknown): string => String(given ?? '');
/** An argument that may be missing. null becomes undefined, so that the default applies. */
export const optional = (given: any): any => given ?? undefined;
export const callback = (given: any): any => (typeof given === 'function' ? given : () => {});
export const list = (given: unknown): any[] => (Array.isArray(given) ? given : []);
export const record = (given: unknown): any => (isRecord(given) ? given : {});
/** An object of options. Members that are null are left out, so that their defaults apply. */
export const options = (given: unknown): any =>
  Object.fromEntries(Object.entries(record(given)).filter(([, value]) => value !== null));
/** An element to search in; null for anything else. */
export const container = (given: any): any => (typeof given?.querySelectorAll === 'function' ? given : null);

/** Makes a function that scripts may call: each reader reads one argument. Further arguments stay as they are. */
export const reading = <Given extends any[], Result>(
  call: (...given: Given) => Result,
  ...readers: ReadersOf<Given>
): ((...given: Given) => Result) =>
  ((...given: unknown[]) => {
    const read = (readers as Reader<unknown>[]).map((reader, at) => reader(given[at]));
    return call(...([...read, ...given.slice(read.length)] as Given));
  }) as (...given: Given) => Result;

/**
 * Does the same as `reading` for members of an object. All others stay as they are, also those that are worked out
 * whenever they are read.
 */
export function readingIn<Api extends object>(
  api: Api,
  readers: { [Name in keyof Api]?: Api[Name] extends (...given: infer Given) => unknown ? ReadersOf<Given> : never },
): Api {
  const copy = Object.defineProperties({}, Object.getOwnPropertyDescriptors(api)) as Api;
  for (const name of Object.keys(readers) as (keyof Api)[])
    copy[name] = reading(api[name] as Callable, ...(readers[name] as Reader<unknown>[])) as Api[typeof name];
  return copy;
}
