import { options, readingIn, text } from '../../../base/arguments.ts';
import { modLog } from '../log.ts';
import type { ModRun } from '../run.ts';
import { declaredApiGroups } from './capabilities.ts';
import { coreHostApi, type HostApiContext } from './core.ts';
import { optionalHostApi, type OptionalHostApi } from './groups.ts';

/** What a plug-in's factory is given. The optional members are there if its manifest asks for their group. */
export type HostApi = ReturnType<typeof coreHostApi> & OptionalHostApi;

export function createHostApi(run: ModRun, name: string): HostApi {
  const log = modLog(name);
  const context: HostApiContext = { run, name, log, groups: declaredApiGroups(run.manifest.capabilities, log) };
  const core = readingIn(coreHostApi(context), { sendUserMessage: [text, options], speak: [text, options] });
  return { ...core, ...optionalHostApi(context) };
}
