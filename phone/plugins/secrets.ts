import { existsSync, readFileSync, renameSync, writeFileSync } from 'node:fs';
import type { ByokSecretsPlugin } from '../../client/platform/phone/shell.ts';
import { API_SECRET_NAMES } from '../../common/service-settings.ts';

/** The stored keys. Null is one that can no longer be decrypted. */
type Stored = Record<string, string | null>;

/**
 * The phone's key store. A real one encrypts the keys; this one keeps them in a file that nobody else on the computer can
 * read.
 */
export function phoneSecrets(file: string) {
  const read = (): Stored => (existsSync(file) ? JSON.parse(readFileSync(file, 'utf8')) : {});
  function write(stored: Stored) {
    writeFileSync(`${file}.new`, JSON.stringify(stored), { mode: 0o600 });
    renameSync(`${file}.new`, file);
  }

  const plugin: ByokSecretsPlugin = {
    async getSecret({ name }) {
      checkName(name);
      const { [name]: value = '' } = read();
      if (value === null) throw Object.assign(new Error(`Can't decrypt ${name}`), { code: 'SECRET_UNREADABLE' });
      return { value };
    },
    async setSecret({ name, value }) {
      checkName(name);
      write({ ...read(), [name]: value });
    },
    clearSecrets: async () => write({}),
  };
  const lose = () => write(Object.fromEntries(Object.keys(read()).map((name) => [name, null])));
  return { plugin, lose };
}

/** The key store accepts no other names. */
function checkName(name: string) {
  if (!API_SECRET_NAMES.some((known) => known === name)) throw new Error(`Not a name of the key store: ${name}`);
}
