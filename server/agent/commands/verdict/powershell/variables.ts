import { Unclear } from '../call.ts';
import { ANYTHING, known, oneOf, TEXT, TRAITS, type Value } from './values.ts';

/** Where the folders lie that variables of the system name, unless the user has moved them. */
const FOLDERS: Record<string, string> = {
  USERPROFILE: '~',
  TEMP: '~\\AppData\\Local\\Temp',
  TMP: '~\\AppData\\Local\\Temp',
  APPDATA: '~\\AppData\\Roaming',
  LOCALAPPDATA: '~\\AppData\\Local',
  ONEDRIVE: '~\\OneDrive',
  PUBLIC: 'C:\\Users\\Public',
  PROGRAMDATA: 'C:\\ProgramData',
  PROGRAMFILES: 'C:\\Program Files',
  'PROGRAMFILES(X86)': 'C:\\Program Files (x86)',
  WINDIR: 'C:\\Windows',
  SYSTEMROOT: 'C:\\Windows',
  SYSTEMDRIVE: 'C:',
};

export function environmentValue(name: string): Value {
  const key = name.toUpperCase();
  if (/KEY|TOKEN|SECRET|PASS|PWD|CREDENTIAL|AUTH/.test(key)) throw new Unclear('环境变量里可能有密钥');
  if (!Object.hasOwn(FOLDERS, key)) return TEXT;
  const folder = FOLDERS[key]!;
  const actual = process.platform === 'win32' && folder !== '~' ? process.env[key] : undefined;
  // A short name, as in `C:\Users\ZHANGS~1`, means the same folder.
  return known(actual && !actual.includes('~') ? actual : folder);
}

/** Variables that PowerShell and our functions in it set and go by. A command that gives them a value may change what the rest means. */
const OWN =
  /^(_|args|confirmpreference|consolefilename|debugpreference|enabledexperimentalfeatures|error|erroractionpreference|errorview|event|eventargs|eventsubscriber|executioncontext|false|foreach|formatenumerationlimit|home|host|informationpreference|input|is(coreclr|linux|macos|windows)|lastexitcode|log\w+event|matches|maximum\w+count|myinvocation|nestedpromptlevel|null|ofs|ostrel\w+|outputencoding|pid|profile|progresspreference|ps\w+|pwd|sender|shellid|sourceargs|sourceeventargs|stacktrace|switch|this|transcript|true|verbosepreference|warningpreference|whatifpreference)$/i;

/**
 * Whether a command may give a variable a value. Letters that only resemble Latin ones might count as the same. What `$null`
 * is given is thrown away.
 */
export const mayAssign = (name: string) =>
  /^null$/i.test(name) || (/^[\w\u4e00-\u9fff]+$/.test(name) && !OWN.test(name));

/**
 * The values of a command's variables. Each stands for whatever the command gives it anywhere: so it doesn't matter which
 * part runs first, or not at all.
 */
export class Variables {
  readonly #values = new Map<string, Value>();
  readonly #certain = new Set<string>();
  #rounds = 0;
  #hasChanged = true;

  /** Begins to go through the command anew. False once nothing more can be learned. */
  begin(): boolean {
    const goesOn = this.#hasChanged;
    this.#hasChanged = false;
    this.#rounds++;
    this.#certain.clear();
    return goesOn;
  }

  /** Reads a part of the command that may not run: what it gives variables isn't certain later. */
  within<T>(work: () => T): T {
    const before = [...this.#certain];
    const result = work();
    this.#certain.clear();
    before.forEach((name) => this.#certain.add(name));
    return result;
  }

  /** `isCertain` says that the variable has a value wherever the rest of the command uses it. */
  add(name: string, value: Value, isCertain = false) {
    const key = name.toLowerCase();
    const before = this.#values.get(key);
    let after = before ? oneOf([before, value]) : value;
    // A text that grows with each round would never be known.
    if (before && this.#rounds > 4 && !isSame(before, after))
      after = { is: before.is === after.is ? after.is : 'anything' };
    if (!before || !isSame(before, after)) this.#hasChanged = true;
    this.#values.set(key, after);
    if (isCertain) this.#certain.add(key);
  }

  /** What a variable may be. Where it might have no value, an empty text is among them. */
  get(name: string): Value {
    const key = name.toLowerCase();
    const value = this.#values.get(key) ?? ANYTHING;
    return value.texts && !value.isList && !this.#certain.has(key) ? oneOf([value, known('')]) : value;
  }
}

const isSame = (one: Value, other: Value) =>
  one.is === other.is &&
  one.isList === other.isList &&
  TRAITS.every((trait) => one[trait] === other[trait]) &&
  one.texts?.length === other.texts?.length;
