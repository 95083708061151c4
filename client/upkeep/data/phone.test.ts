/*
 * Runs the data section as it behaves inside the phone's shell, with the server, the key store and
 * the documents kept in plain variables. The section is started once; `beforeEach` then gives the
 * variables new values and puts new plugins into the same `plugins` object. A test fills the
 * variables, clicks a button, answers the dialogs by their titles and waits for the hint or the
 * reload. What has happened is then read from `requests`, `files` and `keys`.
 */
import { beforeEach, expect, test, vi } from 'vitest';
import { control } from '../../../test/controls.ts';
import { isHeld } from '../../../test/memory-store.ts';
import type { OstrelExportPlugin, OstrelFilesPlugin, PhonePlugins } from '../../platform/phone/shell.ts';
import { elements } from '../../ui/elements.ts';
import { startDataSection } from './section.ts';

/**
 * Hoisted so that the shell exists before the imported modules are evaluated, as they may look for
 * it while loading. The tests change this one object and don't replace it.
 */
const { plugins } = vi.hoisted(
  () => (globalThis.OstrelShell = { isNativePlatform: () => true, plugins: {} as PhonePlugins }),
);

const TABLE = 'didevurude_open_api_secrets';
/**
 * One byte more than 1 MiB: two pieces of 524,288 bytes and a last one of a single byte.
 */
const BACKUP = Uint8Array.from({ length: 1024 * 1024 + 1 }, (_, at) => at % 251);

/** The phone's own server, its key store and its documents. */
let requests: { path: string; headers: Record<string, string>; body: unknown }[];
let stored: Record<string, string>;
let keys: Record<string, string>;
/**
 * Names of keys that the key store won't take: `setSecret` throws for them.
 */
let refused: string[];
/**
 * Contents by file name, in base64 as the plugin hands them over.
 */
let files: Record<string, string>;
let answerToImport: () => Promise<Response>;

vi.stubGlobal('__nodeBase', 'http://127.0.0.1:9');
vi.stubGlobal(
  'fetch',
  async (url: string, { headers = {}, body }: { headers?: Record<string, string>; body?: unknown } = {}) => {
    const path = url.replace('http://127.0.0.1:9', '');
    requests.push({ path, headers, body });
    if (path === '/api/data/export') return new Response(BACKUP);
    if (path.startsWith('/api/data/import')) return answerToImport();
    // Without a body this reads the table; a request with one is a write and gets the plain `ok`
    // below.
    if (path === `/api/store?key=${TABLE}` && !body) return Response.json({ data: stored });
    return Response.json({ ok: true });
  },
);
const reload = vi.spyOn(location, 'reload').mockImplementation(() => {});
startDataSection();

beforeEach(() => {
  [requests, stored, keys, refused, files] = [[], {}, {}, [], {}];
  answerToImport = async () => Response.json({ ok: true });
  plugins.ByokSecrets = {
    getSecret: async ({ name }) => ({ value: keys[name] }),
    async setSecret({ name, value }) {
      if (refused.includes(name)) throw new Error('refused');
      keys[name] = value;
    },
    clearSecrets: async () => {},
  };
  // Serves for both writing and appending, so the pieces of a file join up in the order in which
  // they come.
  const append = async ({ path, data }: { path: string; data: string }) =>
    void (files[path] = (files[path] ?? '') + data);
  plugins.OstrelFiles = {
    readdir: async () => ({ files: Object.keys(files).map((name) => ({ name })) }),
    readFile: async ({ path }) => ({ data: files[path]! }),
    writeFile: append,
    appendFile: append,
  } as Partial<OstrelFilesPlugin> as OstrelFilesPlugin;
  delete plugins.OstrelExport;
  for (const method of ['log', 'warn'] as const) vi.spyOn(console, method).mockImplementation(() => {});
});

const hint = () => control('dataActionHint').textContent;
const isAsking = () => !/hidden|out/.test(control('customModal').className);

/** Closes the dialogs that tell of a saved backup. */
async function closeAlerts() {
  // Closing one dialog may let waiting code open the next. The timeout gives that code its turn
  // before the loop looks again.
  while (isAsking()) {
    elements.customModalConfirmBtn!.click();
    await new Promise((wait) => setTimeout(wait));
  }
}

const requestTo = (start: string) => requests.find(({ path }) => path.startsWith(start));

async function exported() {
  control('dataExportBtn').click();
  // The click itself sets the hint to 导出中…, which doesn't match, so the outcome of an earlier
  // export can't be taken for this one's.
  await vi.waitFor(() => expect(hint()).toMatch(/^(已|导出失败)/));
  await closeAlerts();
  return hint();
}

test('keys reach the backup in a header that any character fits into', async () => {
  keys = { apiKey: 'ｋ😀"', searchApiKey_tavily: '' };
  await exported();
  const header = requestTo('/api/data/export')!.headers['X-Ostrel-Secrets']!;
  expect(header).toMatch(/^[ -~]+$/);
  expect(JSON.parse(header)).toEqual({ apiKey: 'ｋ😀"' });
  // `atob` accepts padding at the end alone, so this also fails if an earlier piece was padded on
  // its own.
  expect(atob(Object.values(files)[0]!)).toHaveLength(BACKUP.length);
  keys = {};
  // `requestTo` finds the first match, which would otherwise be the request of the first export.
  requests = [];
  await exported();
  expect(requestTo('/api/data/export')!.headers).toEqual({});
});

const picker = (calls: string[], broken: Partial<OstrelExportPlugin> = {}): OstrelExportPlugin => ({
  beginBinary: async () => ({ ok: true, handle: 'h' }),
  // Notes the size of the piece together with the hint at that moment, which shows how far the
  // progress had come before it.
  appendBinary: async ({ data }) => (calls.push(`${atob(data).length} ${hint()}`), { ok: true }),
  finishBinary: async () => (calls.push('finish'), { ok: true }),
  abortBinary: async () => calls.push('abort'),
  ...broken,
});

// The hint rounds: after 1,048,576 of 1,048,577 bytes it says 100% while the last byte is still to
// come. A cancelled picker ends the export, one that merely returns a text leads to the documents,
// and a failure after the start must end in `abort`.
test.for<[string, Partial<OstrelExportPlugin>, says: RegExp, calls: string[], isInDocuments: boolean]>([
  [
    'where the user wants it, in pieces',
    {},
    /^已导出：didevurude-.*（1024 KB）$/,
    ['524288 导出中…', '524288 导出中… 50%', '1 导出中… 100%', 'finish'],
    false,
  ],
  ['nowhere, if they cancel', { beginBinary: async () => ({ reason: 'cancelled' }) }, /^已取消导出$/, [], false],
  ['in the documents without a picker', { beginBinary: async () => ({ text: '没有' }) }, /^已导出/, [], true],
  ['nowhere when a piece fails', { appendBinary: async () => undefined }, /^导出失败：写入失败$/, ['abort'], false],
  [
    'nowhere when the end fails',
    { appendBinary: async () => ({ ok: true }), finishBinary: () => Promise.reject(new Error('满了')) },
    /^导出失败：满了$/,
    ['abort'],
    false,
  ],
])('a phone saves a backup %s', async ([, broken, says, expected, isInDocuments]) => {
  const calls: string[] = [];
  plugins.OstrelExport = picker(calls, broken);
  expect(await exported()).toMatch(says);
  expect([calls, Object.keys(files).length > 0]).toEqual([expected, isInDocuments]);
});

/**
 * Waits for the title as well, because dialogs follow one another in the same element and the
 * answer could reach the wrong one.
 */
async function answer(title: string, text = '') {
  await vi.waitFor(() => expect([isAsking(), elements.customModalTitle!.textContent]).toEqual([true, title]));
  control('customModalPlainInput').value = text;
  elements.customModalConfirmBtn!.click();
}

test('during an import nobody can do anything in the page, and after a failed one everything goes on', async () => {
  files['didevurude-backup-1.zip'] = btoa('1');
  answerToImport = async () => {
    await vi.waitFor(() => expect([isAsking(), elements.customModalTitle!.textContent]).toEqual([true, '正在导入']));
    // `isHeld` is read while the import is under way. Were it false, the message would be empty,
    // the hint would fall back to another text and the last expectation would fail.
    return Response.json({ ok: false, message: isHeld ? '备份文件已损坏' : '' });
  };
  control('dataImportBtn').click();
  await answer('从手机里选择备份', '1');
  await answer('导入备份');
  await vi.waitFor(() => expect([hint(), isAsking(), isHeld]).toEqual(['备份文件已损坏', false, false]));
});

// Eleven names match the pattern, as `backup.zip` doesn't, so 12 is no valid choice. From the
// newest, day 19, the ninth is day 11. The name in capitals sorts before the others and so comes
// last once the order is reversed.
test('a backup from the phone’s documents is imported, and its keys go into the key store alone', async () => {
  for (let day = 10; day < 20; day++) files[`didevurude-backup-2026-01-${day}.zip`] = btoa(String(day));
  files['DIDEVURUDE-BACKUP-old.ZIP'] = files['backup.zip'] = btoa('x');
  keys = { apiKey: 'old' };
  refused = ['searchApiKey_custom'];
  // One entry for each outcome: `apiKey` replaces the old key, the refused key stays in the table,
  // the blank one vanishes and `own`, which is no key, is left alone.
  stored = { [TABLE]: JSON.stringify({ apiKey: 'new', searchApiKey_custom: 'c', chatProviderKeys: ' ', own: 1 }) };

  control('dataImportBtn').click();
  await answer('从手机里选择备份', '12');
  await vi.waitFor(() => expect(hint()).toBe('序号无效'));
  control('dataImportBtn').click();
  await answer('从手机里选择备份', ' 9 ');
  await answer('导入备份');
  await vi.waitFor(() => expect(reload).toHaveBeenCalled());

  // The reply of `fetch` here never names a waiting backup, so the file itself is the body of the
  // import.
  expect(await (requestTo('/api/data/import?mode=merge')!.body as Blob).text()).toBe('11');
  expect(keys).toEqual({ apiKey: 'new' });
  const { data } = JSON.parse(requests.at(-1)!.body as string);
  expect(JSON.parse(data[TABLE])).toEqual({ searchApiKey_custom: 'c', own: 1 });
  // Unlike after a failed import, the hold remains, since the page is about to be reloaded.
  expect(isHeld).toBe(true);
});
