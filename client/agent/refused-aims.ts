/** Keeps the persona from reaching by another way what the user has just refused. */
import { OstrelOps } from './ops.ts';

type Args = Record<string, unknown>;

/**
 * Whether a step may lead to what the user has refused. Of a command, a page or a foreign tool nobody can tell, so that
 * only look-ups and other files remain. `refusals`: the arguments of the refused steps.
 */
export function mayServeRefusedAim(refusals: readonly Args[], name: string, { path, content }: Args): boolean {
  const operation = OstrelOps.resolve(name);
  if (refusals.length === 0 || operation?.risk === 'safe') return false;
  if (operation?.ns !== 'file' || !path) return true;
  const names = String(path).split(/[\\/]/).filter(Boolean);
  return refusals.some((refused) => {
    const targets = String(refused.path ?? Object.values(refused).join('\n'));
    return names.some((each) => isTarget(each, targets)) || (Boolean(content) && content === refused.content);
  });
}

/** What stands around a path in a command. */
const EDGE = '[\\s"\'`=;&|<>()]';

/** Whether a path in the text ends with this name. The folders above it are no target. */
const isTarget = (name: string, text: string): boolean =>
  new RegExp(`(?:^|[\\\\/]|${EDGE})${name.replace(/\W/g, '\\$&')}[\\\\/*]*(?:$|${EDGE})`).test(text);
