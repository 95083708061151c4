/*
 * Measures what plug-ins add to opening a page and to opening a long conversation, against the
 * same data without them. Both measurements hand compare their packages, the conversations and a
 * function that returns the figures of one run. For each side, prepare sets up a server and a
 * browser context, whose init scripts leave figures on window for that function to read. The
 * contexts live through all runs, so the browser's cache carries over from one to the next.
 * install also works alone, with any server that is running.
 */
import type { Browser, BrowserContext } from 'playwright-core';
import { ROUTES } from '../common/protocol/routes.ts';
import { zip } from '../store/zip.ts';
import { serverProcess, type ServerProcess } from '../test/server-process.ts';
import { history } from './long-history.ts';
import { middle, type Row, type Rows } from './measure.ts';
import { longAndShort, openLong } from './open-conversation.ts';
import { watchShown } from './page-start.ts';
import { openProgram } from './rest.ts';
import { watchBlocks } from './watch-blocks.ts';

/**
 * The row labels spell out 20 and 2,000, so they have to change with these numbers.
 */
const PLUGINS = 20;
const MESSAGES = 2000;
const RUNS = 15;

/** What 20 plug-ins cost when the page opens. */
export async function* measurePluginStart(browser: Browser): Rows {
  // The names on the left take the figures by position: shown first, then blocked. The page has to
  // come to rest before they are read, since shownAt is unset until the content is seen, and a
  // plug-in that still loads could cause a longer block.
  const [shown, blocked] = await compare(browser, manyPlugins(), history(MESSAGES), async (context) => {
    const page = await context.newPage();
    const rest = await openProgram(page);
    await rest();
    const figures = await page.evaluate(() => [window.shownAt!, window.watch.blocked]);
    await page.close();
    return figures;
  });
  yield { what: '20 plug-ins: page opened to page shown, against none', unit: 'ms', ...shown! };
  yield { what: '20 plug-ins: longest block until they have loaded, against none', unit: 'ms', ...blocked! };
}

/** What a plug-in with a button on each of 2,000 messages costs when their conversation is opened. */
export async function* measureMessageButtons(browser: Browser): Rows {
  // prepare makes the last conversation the current one. The long one is the first of the pair, so
  // it isn't open yet when openLong is called.
  const [opened] = await compare(browser, [messageButton()], longAndShort(MESSAGES), async (context) => {
    const page = await context.newPage();
    const rest = await openProgram(page);
    await rest();
    const figures = [await openLong(page)];
    await page.close();
    return figures;
  });
  yield { what: '2,000 messages: opened with a plug-in’s button on each, against none', unit: 'ms', ...opened! };
}

/**
 * Measures each figure with these plug-ins and without any. Both sides take turns, so that whatever else the machine
 * does hits both.
 */
async function compare(
  browser: Browser,
  packages: Record<string, string>[],
  conversations: { id: string }[],
  measure: (context: BrowserContext) => Promise<number[]>,
): Promise<Pick<Row, 'ours' | 'yardstick'>[]> {
  // Side 0 has the plug-ins and side 1 has none; the indexes into runs follow this order. The two
  // are set up at the same time, but measured one after the other.
  const sides = await Promise.all([packages, []].map((each) => prepare(browser, each, conversations)));
  const runs: number[][][] = [[], []];
  // The <= makes one run more than RUNS: 16 on each side. The first is dropped below, which leaves
  // 15.
  for (let run = 0; run <= RUNS; run++)
    for (const [at, { context }] of sides.entries()) runs[at]!.push(await measure(context));
  for (const { context, server } of sides) {
    await context.close();
    await server.end();
  }
  // The first run fills the browser's cache.
  const of = (side: number[][], figure: number) => middle(side.slice(1).map((run) => run[figure]!));
  // The first run serves here only to count the figures. If a side gave [900, 80], [500, 40],
  // [520, 60] and [510, 50], the first pair is dropped, and the middles are 510 for figure 0 and
  // 50 for figure 1. So each run has to return the same figures in the same order.
  return runs[0]![0]!.map((_, figure) => ({ ours: of(runs[0]!, figure), yardstick: of(runs[1]!, figure) }));
}

async function prepare(browser: Browser, packages: Record<string, string>[], conversations: { id: string }[]) {
  const server = await serverProcess();
  // The list of conversations must not be empty, or reading the id of its last one throws.
  await server.write({
    ostrel_open_conversations: JSON.stringify(conversations),
    ostrel_open_current_conv: conversations.at(-1)!.id,
    ostrel_open_settings: JSON.stringify({ announcementAgreed: true }),
  });
  // The plug-ins are in place before the context exists, so even the first page is opened with
  // them.
  for (const files of packages) await install(server, files);
  const context = await browser.newContext({ baseURL: server.url });
  await context.addInitScript(watchBlocks);
  await context.addInitScript(watchShown);
  return { server, context };
}

export async function install(server: ServerProcess, files: Record<string, string | Uint8Array>) {
  const headers = { 'content-type': 'application/zip' };
  const reply = await fetch(server.url + ROUTES.installPlugin, { method: 'POST', headers, body: zip(files) });
  // A refused package stops the benchmark with the server's own words. Otherwise the side with
  // plug-ins would be measured without them.
  if (!reply.ok) throw new Error(await reply.text());
}

/**
 * The storage is written only on a click, so rendering costs a button and a listener for each
 * message, and no write.
 */
function messageButton(): Record<string, string> {
  const manifest = { id: 'marker', name: '书签', version: '1.0.0', defaultEnabled: true };
  const script = `OstrelMods.register('marker', (host) => {
  host.slot('chat.message.actions', {
    id: 'mark',
    render(box, { message }) {
      const button = document.createElement('button');
      Object.assign(button, { type: 'button', className: 'btn btn-quiet btn-sm', textContent: '书签' });
      button.addEventListener('click', () => host.storage.set(message.id, true));
      box.append(button);
    },
  });
});`;
  return { 'manifest.json': JSON.stringify(manifest), 'index.js': script };
}

/** Plug-ins with 5 to 30 KB of code, a style sheet, three slots, and something in their storage. */
function manyPlugins(): Record<string, string>[] {
  return Array.from({ length: PLUGINS }, (_, at) => {
    const id = `bench-${at}`;
    const manifest = { id, name: `插件${at}`, version: '1.0.0', defaultEnabled: true, styles: ['style.css'] };
    // The size grows with the index: plug-in 0 gets 8 functions, plug-in 19 gets 46.
    const features = Array.from({ length: 8 + 2 * at }, (_each, feature) => codeOf(feature)).join('\n');
    // Each load reads the starts counter and raises it, so storage is in use from the beginning.
    // Plug-ins 0, 4, 8, 12 and 16 get a header button, and 1, 5, 9, 13 and 17 one on messages. Odd
    // ones also go to the composer, even ones to the sidebar's footer. The header button relies on
    // feature0, which exists because no plug-in has fewer than 8 functions.
    const script = `OstrelMods.register('${id}', (host) => {
  const starts = host.storage.get('starts', 0) + 1;
  host.storage.set('starts', starts);
  ${features}
  const add = (box, text) => {
    const button = document.createElement('button');
    button.className = '${id}';
    button.textContent = text;
    box.append(button);
  };
  ${at % 4 ? '' : `host.slot('header.actions', { id: 'open', label: '${at}', onClick: feature0 });`}
  ${at % 4 === 1 ? `host.slot('chat.message.actions', { id: 'mark', render: (box) => add(box, '标记') });` : ''}
  host.slot('${at % 2 ? 'composer.actions' : 'sidebar.footer'}', { render: (box) => add(box, String(starts)) });
  host.slot('settings.modal', { id: '${id}', label: '设置', render: (pane) => add(pane, '保存') });
  host.on('app-ready', () => host.log('ready'));
});`;
    // No element that the script makes has a part class, so for its buttons these rules are only
    // weight to load and to match. The file name has to be the one in the manifest's styles.
    const style = Array.from({ length: 40 }, (_each, rule) => `.${id} .part-${rule} { color: var(--rd-text-2); }`);
    return { 'manifest.json': JSON.stringify(manifest), 'index.js': script, 'style.css': style.join('\n') };
  });
}

/**
 * This text has to stand inside the register callback, because the functions use its host. The
 * script hooks up feature0 at most; the others are only there to be loaded. Without words nothing
 * is found, and a function ends in the alert. The doubled backslash leaves an escaped line break
 * in the script, where a single one would split the string literal in two.
 */
const codeOf = (feature: number) => `
  /** 第 ${feature} 项功能：按条件挑出消息，拼成一段文字。 */
  function feature${feature}(options = {}) {
    const { words = [], limit = ${feature + 10} } = options;
    const found = host.getMessages().filter(({ text }) => words.some((word) => text.includes(word)));
    const lines = found.slice(-limit).map(({ role, text }) => (role === 'user' ? '我：' : '她：') + text);
    if (lines.length === 0) return host.alert('没有找到符合条件的消息', '第 ${feature} 项功能');
    host.storage.set('last-${feature}', { at: Date.now(), count: lines.length });
    return lines.join('\\n');
  }`;
