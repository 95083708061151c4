/** In which files keys and passwords of other programs lie. She reads none of them unasked. */

/** Names that tell of such a file wherever it lies. */
const SECRET = new RegExp(
  `(^|[\\\\/])(${[
    '\\.env(rc|[._-][^,\\\\/]+)?|[^\\\\/]*\\.(env|pfx|p12|ppk|kdbx|keychain(-db)?)|id_(rsa|dsa|ecdsa|ed25519)(_sk)?',
    '[._]netrc|\\.(npmrc|pypirc|git-credentials|pgpass|my\\.cnf|s3cfg|vault-token)|rclone\\.conf|credentials(\\.(json|csv|toml))?',
    // Many a `.pem` is public, and many a `.key` a talk.
    '(?![^\\\\/]*pub)[^\\\\/]*(key([_-]?pair)?\\.pem|priv(ate|key)[^\\\\/]*\\.(pem|key))|(server|client|domain|localhost|(root)?ca|ssl|tls)\\.key',
    // Typed commands.
    '\\.(\\w+_history|histfile|zhistory)|fish_history|consolehost_history\\.txt',
    // What browsers remember.
    'login data|(default|network|profile \\d+)[\\\\/]cookies|cookies\\.sqlite|key[34]\\.db|logins\\.json',
  ].join('|')})$|^/etc/g?shadow-?$|^/proc/.*/environ$`,
  'i',
);

/** Exceptions: public keys, templates without values, and lists of computers. */
const HARMLESS =
  /\.pub$|\.env[\w.-]*[._-](example|sample|template|dist|defaults|d\.ts)$|(^|[\\/])(example|sample|template)\.env$|[\\/]\.ssh[\\/](config|known_hosts(\.old)?|authorized_keys)$/i;

/** What programs add to the name of a second copy, as in `credentials (1).csv`. */
const NUMBER = / ?\(\d+\)(?=(\.[^.\\/]*)?$)/;

/** Whether a file's name tells that it holds secrets, or that it doesn't. Undefined if only its place can tell. */
export function isSecretByName(path: string): boolean | undefined {
  const name = path.replace(NUMBER, '');
  return HARMLESS.test(name) ? false : SECRET.test(name) || undefined;
}

/** Where Chrome and its relatives keep a folder for each of their users. */
const CHROMIUM = [
  ...['google-chrome', 'chromium', 'microsoft-edge', 'BraveSoftware/Brave-Browser'].map((name) => `.config/${name}`),
  ...['Google/Chrome', 'Chromium', 'Microsoft Edge', 'BraveSoftware/Brave-Browser'].map(
    (name) => `Library/Application Support/${name}`,
  ),
  ...['Google/Chrome', 'Microsoft/Edge', 'BraveSoftware/Brave-Browser', '360Chrome/Chrome', 'Tencent/QQBrowser'].map(
    (name) => `AppData/Local/${name}/User Data`,
  ),
];
const FIREFOX = [
  '.mozilla/firefox',
  'snap/firefox/common/.mozilla/firefox',
  'Library/Application Support/Firefox/Profiles',
  'AppData/Roaming/Mozilla/Firefox/Profiles',
];

/** Files and folders in the user's home that hold secrets whatever the names in them. `*` stands for one name. */
export const SECRET_PLACES: readonly string[] = [
  ...['.ssh', '.gnupg', '.aws', '.azure', '.kube', '.password-store'],
  ...['.docker/config.json', '.m2/settings.xml', '.cargo/credentials', '.cargo/credentials.toml'],
  ...['.claude/.credentials.json', '.codex/auth.json', '.cache/huggingface/token'],
  ...['.config', 'AppData/Roaming'].flatMap((folder) =>
    ['gcloud', 'rclone', 'filezilla', 'gh/hosts.yml', 'GitHub CLI/hosts.yml'].map((name) => `${folder}/${name}`),
  ),
  ...['.local/share/keyrings', '.local/share/kwalletd', 'Library/Keychains'],
  ...['Local', 'Roaming'].flatMap((folder) =>
    ['Credentials', 'Protect', 'Vault'].map((name) => `AppData/${folder}/Microsoft/${name}`),
  ),
  ...CHROMIUM.map((folder) => `${folder}/*/Login Data`),
  ...FIREFOX.map((folder) => `${folder}/*/logins.json`),
];

/** Names that a search may look for. */
const SOUGHT = [
  ...['.env', '.env.local', '.env.production', '.npmrc', '.netrc', '.git-credentials', '.bash_history'],
  ...['private.pem', 'private.key'],
];
/** A name without a letter of those. What it fits as well is no search for them, but one for all files. */
const ORDINARY = 'x.xxx';

/** Whether a pattern for names, as in `find -name '*nv'`, looks for such files. One that all names fit doesn't. */
export function seeksSecrets(pattern: string | RegExp): boolean {
  if (typeof pattern !== 'string') return !pattern.test(ORDINARY) && SOUGHT.some((name) => pattern.test(name));
  const name = pattern.replace(/^.*[\\/]/s, '');
  return isSecretByName(name) || seeksSecrets(regexOf(name));
}

/** The names that fit a pattern with `*`, `?` and `[…]`. */
function regexOf(pattern: string): RegExp {
  const source = pattern.replace(/\[[^[\]]+\]|\*+|[^\w]/g, (part) => {
    if (part.startsWith('*')) return '.*';
    if (part === '?') return '.';
    return part.length > 1 ? part.replace('[!', '[^') : `\\${part}`;
  });
  return new RegExp(`^${source}$`, 'i');
}
