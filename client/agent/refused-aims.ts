/** Keeps the persona from reaching by another way what the user has just refused. */
import { OstrelOps } from './ops.ts';

type Args = Record<string, unknown>;

/** The operations whose `path` and `content` tell all that they change. */
const FILE_CHANGES = ['file_write', 'file_delete'];

/**
 * Whether a step may lead to what the user has refused. Of a command, a page or a foreign tool nobody can tell, so that
 * only look-ups remain, and after a refused file others with other contents. `refusals`: the arguments of the refused
 * steps.
 */
export function mayServeRefusedAim(refusals: readonly Args[], name: string, { path, content }: Args): boolean {
  const operation = OstrelOps.resolve(name);
  if (refusals.length === 0 || operation?.risk === 'safe') return false;
  if (!operation || !FILE_CHANGES.includes(operation.name)) return true;
  const names = namesIn(path);
  return refusals.some((refused) => {
    const target = namesIn(refused.path).at(-1);
    return !target || names.includes(target) || (Boolean(content) && content === refused.content);
  });
}

/** The names of a path, in lower case: some systems don't tell A.txt from a.txt. */
const namesIn = (path: unknown): string[] =>
  String(path ?? '')
    .toLowerCase()
    .split(/[\\/]/)
    .filter(Boolean);
