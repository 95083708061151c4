/**
 * How scripts without types call this page. They leave out what a function needs, or give null for it: each function gets
 * what then stands for nothing, so that its own code can rely on its types.
 */
import { isRecord } from './json.ts';

type Reader<Value> = (given: unknown) => Value;
type Callable = (...given: any[]) => unknown;
type ReadersOf<Given extends unknown[]> = { [At in keyof Given]?: Reader<Given[At]> };

export const text = (given: unknown): string => String(given ?? '');
/** Null takes the default, too. */
export const optional = (given: any): any => given ?? undefined;
export const callback = (given: any): any => (typeof given === 'function' ? given : () => {});
export const list = (given: unknown): any[] => (Array.isArray(given) ? given : []);
export const record = (given: unknown): any => (isRecord(given) ? given : {});
/** Members that are null take their defaults. */
export const options = (given: unknown): any =>
  Object.fromEntries(Object.entries(record(given)).filter(([, value]) => value !== null));
/** Null for what can't be searched. */
export const container = (given: any): any => (typeof given?.querySelectorAll === 'function' ? given : null);

/** A function as scripts may call it. Arguments beyond the readers stay as they are. */
export const reading = <Given extends any[], Result>(
  call: (...given: Given) => Result,
  ...readers: ReadersOf<Given>
): ((...given: Given) => Result) =>
  ((...given: unknown[]) => {
    const read = (readers as Reader<unknown>[]).map((reader, at) => reader(given[at]));
    return call(...([...read, ...given.slice(read.length)] as Given));
  }) as (...given: Given) => Result;

/** The same for members of an object. All others stay as they are, also those that are worked out whenever they are read. */
export function readingIn<Api extends object>(
  api: Api,
  readers: { [Name in keyof Api]?: Api[Name] extends (...given: infer Given) => unknown ? ReadersOf<Given> : never },
): Api {
  const copy = Object.defineProperties({}, Object.getOwnPropertyDescriptors(api)) as Api;
  for (const name of Object.keys(readers) as (keyof Api)[])
    copy[name] = reading(api[name] as Callable, ...(readers[name] as Reader<unknown>[])) as Api[typeof name];
  return copy;
}
