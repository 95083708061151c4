import { spawnSync } from 'node:child_process';
import { commandEnvironment } from '../environment.ts';

/** Settings that name programs which git runs even when it only reads. */
const PROGRAM =
  /^(core\.(fsmonitor|sshcommand|alternaterefscommand)|filter\..*|diff\.external|diff\..*\.(textconv|command)|gpg\..*program|remote\..*\.promisor)$/;
const HARMLESS = /^(true|false|git[ -]lfs .*|gpg2?)?$/;

/** A repository's settings are a file like any other, which she may have written herself. */
export function gitRunsOthers(folder: string): boolean {
  const options = { cwd: folder, env: commandEnvironment(process.env), encoding: 'utf8', windowsHide: true } as const;
  const { stdout } = spawnSync('git', ['config', '--list', '-z'], options);
  return (stdout ?? '').split('\0').some((setting) => {
    const [name = '', value = ''] = setting.split('\n');
    return PROGRAM.test(name) && !HARMLESS.test(value);
  });
}
