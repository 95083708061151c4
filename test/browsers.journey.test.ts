/*
 * Drives the chat page in real browsers against two helpers: a fake provider, which lives as long
 * as the browser and is told by a test how to answer, and a server process with fresh records,
 * which is replaced for each test. A test changes the records if it needs others, opens pages,
 * acts by mouse, keys or touch, and mostly waits for what the page shows. Functions handed to
 * `evaluate` or `until` of a page run inside that page, so they see its globals and their
 * arguments, but no variable of the test.
 */
import { afterAll, afterEach, beforeAll, beforeEach, describe, expect, test } from 'vitest';
import { zip } from '../store/zip.ts';
import { BROWSERS, launch, type AnyBrowser, type AnyPage, type BrowserName } from './any-browser.ts';
import { isWhole, until } from './browser.ts';
import { json, silence, startFakeProvider, stream, type FakeProvider } from './fake-provider.ts';
import { speaks } from './provider-dialects.ts';
import { sampleFiles } from './sample-plugins.ts';
import { serverProcess, type ServerProcess } from './server-process.ts';
import { buildOfPage, older, shell, updatedServer } from './updated-server.ts';
import { voice } from './voice-file.ts';

const MESSAGES = 2000;
/** What one turn of the wheel scrolls. */
const STEP = 600;

/**
 * Odd messages are replies of very uneven length: message 1 repeats its sentence 7 times, message
 * 5 35 times and message 7 only 9 times, since 49 % 40 is 9. Heights therefore differ from row to
 * row, and a position guessed from an average row would be off.
 */
const messages = Array.from({ length: MESSAGES }, (_, at) => ({
  id: `m${at}`,
  role: at % 2 ? 'ai' : 'user',
  text: at % 2 ? `第${at}夜的回信。\n\n${'雾散之前，先把茶喝完。'.repeat((at * 7) % 40)}` : `第${at}夜`,
  timestamp: '20:15:00',
}));

/** Empty frames of 24 ms, as an MP3 file with 24 kHz and 32 kbit/s has them. */
const SILENT_FRAME = Buffer.alloc(96);
// Only the first four bytes are set; the other 92 stay zero. The length of 96 follows from 32
// kbit/s over 24 ms, which is 768 bits.
SILENT_FRAME.set([0xff, 0xf3, 0x44, 0xc4]);
const SILENCE_MS = 2400;
/**
 * A whole number of frames is needed: 2400 / 24 is 100, so the file has 9600 bytes and lasts 2.4
 * seconds.
 */
const SILENT_MP3 = Buffer.concat(Array(SILENCE_MS / 24).fill(SILENT_FRAME));

/**
 * Waits until the text is part of at least one matching element. An element that does not exist
 * yet counts as not showing it, so callers need not wait for it first.
 */
const shows = (page: AnyPage, selector: string, text: string) =>
  page.until(
    (wanted, words) => [...document.querySelectorAll(wanted)].some((element) => element.textContent?.includes(words)),
    selector,
    text,
  );

// The browsers side by side, the tests in each one after another.
describe.concurrent.each(Object.keys(BROWSERS) as BrowserName[])('in %s', (name) => {
  // A browser without an entry in `BROWSERS` is skipped. Within one browser the tests must not
  // overlap, because they share the variables below and the provider's list of requests and its
  // answer.
  describe.skipIf(!BROWSERS[name])('the page', { concurrent: false }, () => {
    let provider: FakeProvider;
    let server: ServerProcess;
    let browser: AnyBrowser;
    const opened: AnyPage[] = [];
    beforeAll(async () => void ([provider, browser] = await Promise.all([startFakeProvider(), launch(name)])));
    // If the start failed, one of them may be unset, and the cleanup must still reach the other.
    afterAll(async () => {
      await browser?.close();
      await provider?.close();
    });

    // What a page that closes still sends is no matter of the next test, so each has its own server.
    afterEach(async () => {
      // `splice(0)` hands over the pages and empties the list at once, so the next test does not
      // close them again. The pages go before their server does.
      await Promise.all(opened.splice(0).map((page) => page.close()));
      await server.end();
    });
    beforeEach(async () => {
      server = await serverProcess();
      // Spread first in the providers below, so that an entry can still replace `baseUrl`. The
      // speech recogniser does so with `/generation`, by which the tests tell its requests from
      // others.
      const provided = { baseUrl: provider.url, model: 'm' };
      const records = {
        ostrel_open_conversations: [
          { id: 'sea', title: 'sea', messages: [] },
          { id: 'long', title: 'long', messages },
        ],
        ostrel_open_favorites: [
          { id: 'f', type: 'message', conversationId: 'long', messageId: 'm1001', text: '第1001夜', role: 'ai' },
        ],
        ostrel_open_current_conv: 'sea',
        ostrel_open_settings: {
          announcementAgreed: true,
          chatProviders: [{ id: 'c', ...provided }],
          asrProviders: [{ id: 'a', apiFormat: 'aliyun', ...provided, baseUrl: `${provider.url}/generation` }],
          defaultAsrProviderId: 'a',
          ttsProviders: [{ id: 't', apiFormat: 'openai-tts', baseUrl: `${provider.url}/v1` }],
          ttsLang: 'chinese',
        },
        didevurude_open_api_secrets: { chatProviderKeys: { a: 'sk', c: 'sk', t: 'sk' } },
      };
      // The server keeps a string under each key, so every record is serialised by itself. What
      // `server.stored()` gives back has to be parsed key by key in the same way.
      const data = Object.entries(records).map(([key, value]) => [key, JSON.stringify(value)]);
      await server.write(Object.fromEntries(data));
    });

    async function open(): Promise<AnyPage> {
      const page = await browser.newPage();
      // Noted before the page loads, so that it is closed even if loading fails.
      opened.push(page);
      await page.goto(server.url);
      await page.until(isWhole);
      return page;
    }

    test('shows a row’s buttons to the mouse, and another browser the new name', async () => {
      const [page, other] = await Promise.all([open(), open()]);
      // The buttons of a row appear for the mouse, so the pointer goes there before one of them is
      // clicked.
      await page.point('[data-conv-id="sea"]');
      await page.click('[data-conv-id="sea"] [data-action="rename"]');
      // Keys go to the focused element. Typed before the dialog's field has the focus, the new
      // name would end up elsewhere.
      await page.until(() => document.activeElement?.id === 'customModalPlainInput');
      await page.type('sky');
      await page.key('Enter');
      await shows(other, '[data-conv-id="sea"] .conv-title', 'sky');
    });

    test('asks nobody twice when it is loaded anew in mid-thought, nor lets another page do so before', async () => {
      const [page, other] = await Promise.all([open(), open()]);
      // The provider outlives the single test, so requests of earlier tests are still in its list.
      // Only what comes after this count belongs here.
      const before = provider.requests.length;
      provider.answer(silence);
      await page.click('[data-conv-id="sea"]');
      await page.click('#textInput');
      await page.type('haibian');
      await page.key('Enter');
      // The question must have reached the provider before the other page looks at the
      // conversation and this one is loaded anew; otherwise there would be no reply under way to
      // interrupt.
      await until(() => provider.requests.length > before);
      await other.click('[data-conv-id="sea"]');
      await shows(other, '#historyEnd', '正在别处回复…');
      await page.goto(server.url);
      await Promise.all([page, other].map((each) => shows(each, '.resend-line', '重新发送')));
      // The one request must have been given up, and there must be no second: `toMatchObject`
      // compares the lengths of arrays as well.
      expect(provider.requests.slice(before)).toMatchObject([{ abandoned: true }]);
    });

    test.each([
      ['with its files', older],
      ['without them', shell],
    ])('gives way to the new one after an update, %s', async (_, age) => {
      // The first visit gets a page made to look outdated by `age`, later visits the page as the
      // server gives it.
      const updated = await updatedServer(server.url, (html, visit) => (visit === 1 ? age(html) : html));
      // `open` would not do here, as it waits for the first page to be whole, and that page is
      // about to be replaced.
      const page = await browser.newPage();
      opened.push(page);
      await page.goto(updated.url);
      // While it is being replaced, the page answers nothing.
      const build = () => page.evaluate(buildOfPage).catch(() => 'older');
      await until(async () => (await build()) !== 'older');
      await page.until(isWhole);
      // One visit for the outdated page and one for its successor. A third would mean that the new
      // page had loaded itself again.
      expect(updated.visits()).toBe(2);
      updated.close();
    });

    test('asks another store for its index, its news and a plug-in without saying where the page is', async () => {
      const sample = zip(sampleFiles('dice'));
      const before = provider.requests.length;
      const asked = () => provider.requests.slice(before);
      // Any path that does not end in `.zip` gets the index, the news included. Its `downloadUrl`
      // is relative, so the page has to resolve it against the address of the index.
      provider.answer((request, reply) => {
        if (request.path.endsWith('.zip')) return void reply.end(sample);
        const dice = { id: 'dice', name: '骰子', version: '1.0.0', downloadUrl: 'packages/dice.zip' };
        return json({ plugins: [dice] })(request, reply);
      });
      // Stored before the page opens, so that it knows the other store from its start.
      await server.write({ ostrel_market_url: `${provider.url}/index.json` });
      const page = await open();
      await page.evaluate(() => (globalThis as any).OstrelMarket.open());
      await page.click('[aria-label="骰子"] .btn-soft');
      await until(() => asked().some(({ path }) => path.endsWith('.zip')));
      await until(() => asked().some(({ path }) => path === '/announcements.json'));
      // For a request that hides its page, browsers send the word `null` as Origin, hence the
      // string. A header that was not sent at all reads as `undefined`.
      for (const { headers } of asked()) expect([headers.origin, headers.referer]).toEqual(['null', undefined]);
      await shows(page, 'body', '已安装 骰子');
    });

    test('keeps what is read in place, however far back', async () => {
      const page = await open();
      await page.click('[data-conv-id="long"]');
      await page.until((all) => document.querySelectorAll('.message-item').length === all, MESSAGES);
      // The same point at which `watchReading` looks for its row, so the row measured is the one
      // under the wheel.
      await page.moveMouse(700, 400);
      // Chromium may miss the first turns of the wheel.
      const top = () => page.evaluate(() => document.querySelector('.message-item')!.getBoundingClientRect().top);
      // Scrolling back moves the rows down, so a greater `top` than this one proves that a turn of
      // the wheel has arrived.
      const start = await top();
      await until(async () => {
        await page.wheel(-STEP);
        return (await top()) > start;
      });
      // A turn may still be scrolling. Measured too early, its rest would be counted as a jump of
      // the next one.
      await new Promise((wait) => setTimeout(wait, 500));
      const jumps: number[] = [];
      for (let turn = 0; turn < 20; turn += 1) {
        // This must come before the wheel turns, as it notes where the row starts. It returns at
        // once and goes on following frame by frame; `jump` stays undefined until the row rests.
        await page.evaluate(watchReading, STEP);
        await page.wheel(-STEP);
        await page.until(() => window.jump !== undefined);
        jumps.push(await page.evaluate(() => window.jump!));
      }

      // The worst of the 20 turns counts, so one visible jump is enough to fail.
      expect(Math.max(...jumps)).toBeLessThan(2);
    });

    test('keeps what is read of a running reply in place, whatever arrives above it, to its end and in a narrow window', async () => {
      const page = await open();
      const marked = '**雾散**，[灯塔](https://example.com/lighthouse)，$\\frac{1}{x^2}$';
      const text = Array.from({ length: 60 }, (_, at) => `第${at}句：${marked}，${'先把茶喝完。'.repeat(at % 20)}`);
      // Holds the reply open: the stream sends its text, then waits for this promise before it
      // sends the end. Until `resolve` is called, the page shows a running reply.
      const written = Promise.withResolvers<void>();
      const piece = `data: ${JSON.stringify({ choices: [{ delta: { content: text.join('\n\n') } }] })}\n\n`;
      provider.answer(stream([piece, written.promise, 'data: [DONE]\n\n']));
      await page.click('[data-conv-id="sea"]');
      await page.click('#textInput');
      await page.type('haibian');
      await page.key('Enter');
      // A running reply shows its marks as they were written, so the raw last sentence, with its
      // asterisks and dollar signs, is what the text must end with.
      await page.until(
        (end) => !!document.getElementById('streaming-reply-text')?.textContent?.endsWith(end),
        text[59]!,
      );
      // While the preview still moves, a position measured in it would change without any fault of
      // scrolling.
      await page.until(() => document.getElementById('streaming-reply-preview')!.getAnimations().length === 0);
      // What typesets formulas is there before they are drawn.
      await page.until(() =>
        Boolean(document.querySelector<HTMLLinkElement>('[rel="stylesheet"][href*="typeset"]')?.sheet),
      );
      // Only the first call scrolls, and brings sentence 30 to the upper edge. Later calls just
      // measure how far it has strayed from there.
      const moved = (goesThere = false) => page.evaluate(distanceToEdge, '第30句', goesThere);
      expect(await moved(true)).toBeLessThan(2);

      let sea: { messages: object[] } | undefined;
      // The user's own message must be stored first. Written back earlier, the conversation would
      // lack it.
      await until(async () => {
        [sea] = JSON.parse((await server.stored()).ostrel_open_conversations!);
        return sea!.messages.length === 1;
      });
      // Message 5 repeats its sentence 35 times, so it is tall and would push the running reply
      // far down if the page did not make up for it. Its new id keeps it apart from the original.
      sea!.messages.push({ ...messages[5], id: 'other' });
      // The record is replaced as a whole, so the long conversation has to be written along with
      // it.
      await server.write({ ostrel_open_conversations: JSON.stringify([sea, { id: 'long', title: 'long', messages }]) });
      await page.until(() => document.getElementById('msg-other') !== null);
      expect(await moved()).toBeLessThan(2);

      written.resolve();
      // `strong` appears only once the ended reply is drawn with its formatting, which changes the
      // height of nearly everything above sentence 30.
      await page.until(() => document.querySelector('.message-item-ai strong') !== null);
      expect(await moved()).toBeLessThan(2);

      await page.resize(480, 700);
      // The new width may reach the page late, and the narrow layout has to be in force before the
      // position is measured.
      await page.until(() => matchMedia('(max-width: 980px)').matches);
      expect(await moved()).toBeLessThan(2);
    });

    test('keeps words selected when the reply that they stand in ends', async () => {
      const page = await open();
      const written = Promise.withResolvers<void>();
      const text = '雾散之后，“**灯塔**”亮了，高 $\\frac{1}{2}$ 里。\n\n然后[去看海](https://example.com/sea)……好吗？';
      const piece = `data: ${JSON.stringify({ choices: [{ delta: { content: text } }] })}\n\n`;
      provider.answer(stream([piece, written.promise, 'data: [DONE]\n\n']));
      await page.click('[data-conv-id="sea"]');
      await page.click('#textInput');
      await page.type('haibian');
      await page.key('Enter');
      await page.until((end) => !!document.getElementById('streaming-reply-text')?.textContent?.endsWith(end), text);
      // From the end to the beginning, as the mouse may have gone.
      await page.evaluate(
        (from, to) => {
          // The running reply stands in one text node as it was written, so an index in `text` is
          // also an offset in that node. The anchor is the later offset, which makes the selection
          // run backwards.
          const { childNodes } = document.getElementById('streaming-reply-text')!;
          const words = [...childNodes].find((node) => node instanceof Text)!;
          getSelection()!.setBaseAndExtent(words, to, words, from);
        },
        text.indexOf('“'),
        text.indexOf('好吗'),
      );
      written.resolve();
      // Formulas are drawn when the reply has ended, and by then the text node that was selected
      // has given way to formatted elements.
      await page.until(() => document.querySelector('.message-item-ai math') !== null);
      // Browsers put different white space around blocks and formulas, so all of it is dropped
      // before comparing.
      const selected = () => page.evaluate(() => getSelection()!.toString().replace(/\s+/g, ''));
      // The marks are gone, the link has kept only its words, and the fraction of 1 and 2 reads as
      // `12`. The selection still ends just before the last two words.
      expect(await selected()).toBe('“灯塔”亮了，高12里。然后去看海……');
    });

    test('copies formulas and lists as they were written', async () => {
      const texts = [
        ['user', '质能方程？'],
        [
          'ai',
          '由 \\(E=mc^2\\) 可知：\n\n\\[\n\\frac{1}{2}\n\\]\n\n0. 先算 $a*b$\n1. 再**喝茶**\n2. 歇\n\n- 茶\n- [x] 伞\n\n完。',
        ],
      ];
      const told = texts.map(([role, text], at) => ({ id: `t${at}`, role, text, timestamp: '20:15:00' }));
      await server.write({ ostrel_open_conversations: JSON.stringify([{ id: 'sea', title: '', messages: told }]) });
      const page = await open();
      await page.click('[data-conv-id="sea"]');
      // The reply holds three formulas, one in each notation: `\(…\)`, `\[…\]` and `$…$`. All must
      // be drawn before the first of them is used for a selection.
      await page.until(() => document.querySelectorAll('#msg-t1 math').length === 3);
      // Browsers copy only while they handle a press.
      await page.evaluate(() => {
        const row = document.querySelector('#msg-t1')!;
        const sign = row.querySelector('math mi')!.firstChild!;
        // Three selections: the whole page; from behind the first character of the second numbered
        // item to the first bullet; and a single letter within a formula.
        const selections: [Node, number, Node, number][] = [
          [document.body, 0, document.body, document.body.childNodes.length],
          [row.querySelectorAll('ol > li')[1]!.firstChild!, 1, row.querySelector('ul > li')!.firstChild!, 1],
          [sign, 0, sign, 1],
        ];
        const copied: string[] = [];
        // Listens on the window, so handlers further down have run before it. The event's
        // clipboard data starts out empty, so what is read here is what the page itself has put
        // there.
        addEventListener('copy', ({ clipboardData }) => copied.push(clipboardData!.getData('text/plain')));
        addEventListener('click', () => {
          for (const edges of selections) {
            getSelection()!.setBaseAndExtent(...edges);
            document.execCommand('copy');
          }
        });
        Object.assign(window, { copied });
      });
      // A real click by the driver, since one made by a script would not count as a press of the
      // user. It runs the listener above, which copies all three selections in turn.
      await page.click('#msg-t0 .whitespace-pre-wrap');
      const [all, items, symbol] = await page.evaluate(() => (window as any).copied);
      // Both messages come with their speakers' names. Formulas and list marks return as written;
      // only the asterisks around the bold words are missing, hence the replacement.
      expect(all).toBe(`旅人\n质能方程？\n\n欧丝翠\n${texts[1]![1]!.replace('**喝茶**', '喝茶')}`);
      // The numbering starts at 1, as in the reply, though the selection begins inside that item
      // and leaves out its first character.
      expect(items).toBe('1. 喝茶\n2. 歇\n\n- 茶');
      // One selected letter brings the whole formula, with its delimiters.
      expect(symbol).toBe('\\(E=mc^2\\)');
    });

    test('keeps the end in sight while the composer grows, and when a reply comes right after the run bar has gone', async () => {
      const page = await open();
      await page.click('[data-conv-id="long"]');
      await page.resize(480, 700);
      await page.click('#textInput');
      // 80 characters do not fit on one line of the narrow window, so the field has to grow.
      await page.type('haibian '.repeat(10));
      expect(await page.evaluate(heightBelowScreen)).toBeLessThan(2);
      await page.evaluate(endTask);
      expect(await page.evaluate(heightBelowScreen)).toBeLessThan(2);
      // Goes on from the 300px that `endTask` has left, so its first step is a small one as well.
      await page.evaluate(growByFractions);
      expect(await page.evaluate(heightBelowScreen)).toBeLessThan(2);
    });

    test('leads to a kept message, and stays there', async () => {
      const page = await open();
      await page.click('#railNotesBtn');
      await page.click('.note-card');
      await page.click('#detailJumpBtn');
      // A row that is not there yet counts as 0, which lies outside the wanted range, so the wait
      // covers both its arrival and the scrolling.
      await page.until(() => {
        const top = document.querySelector('#msg-m1001')?.getBoundingClientRect().top ?? 0;
        return top > 60 && top < 700;
      });
      const top = () => page.evaluate(() => document.querySelector('#msg-m1001')!.getBoundingClientRect().top);
      const first = await top();
      // The other messages arrive while the kept one is already in view. Those that come above it
      // would push it down unless the page makes up for their height.
      await page.until((all) => document.querySelectorAll('.message-item').length === all, MESSAGES);
      // With 0 digits, `toBeCloseTo` allows a difference of less than half a pixel.
      expect(await top()).toBeCloseTo(first, 0);
    });

    test('stays with what the browser’s own search leads to', async () => {
      const page = await open();
      await page.click('[data-conv-id="long"]');
      await page.until((all) => document.querySelectorAll('.message-item').length === all, MESSAGES);
      // Far apart and in both directions: down from 301 to 1501, then nearly to the beginning, so
      // that each step leads to rows that were far out of sight.
      for (const id of ['m301', 'm1501', 'm3']) {
        const moved = await page.evaluate(async (found) => {
          const row = document.getElementById(`msg-${found}`)!;
          row.scrollIntoView({ block: 'center' });
          // Read right after the scrolling, before the page can react to it. The half second that
          // follows gives it the time to move the row, if it is going to.
          const { top } = row.getBoundingClientRect();
          await new Promise((rests) => setTimeout(rests, 500));
          return Math.abs(row.getBoundingClientRect().top - top);
        }, id);
        expect(moved).toBeLessThan(2);
      }
    });

    test('shows where the focus is when Escape has closed a menu', async () => {
      const page = await open();
      await page.click('#initialComposerMoreBtn');
      await page.key('ArrowDown');
      await page.key('Escape');
      // `:focus-visible` asks for more than the focus: the browser must also show it, as it does
      // after keys. Hence the menu is left by Escape and not by the mouse.
      await page.until(() => document.activeElement!.matches('#initialComposerMoreBtn:focus-visible'));
    });

    test('lets the mouse lead to the composer, and a finger only to the conversation', async () => {
      const page = await open();
      await page.click('#newConversationBtn');
      // Typed without a click into the field, so the words arrive only if the new conversation has
      // brought the focus there.
      await page.type('a b c');
      await page.click('[data-conv-id="sea"]');
      await page.type('d e');
      // Both composers may be in the document, so only the visible one is read. Three
      // conversations are expected: the two stored ones and the new one, which holds the first
      // draft.
      const seen = () => ({
        written: [...document.querySelectorAll<HTMLTextAreaElement>('#initialTextInput, #textInput')]
          .filter((field) => field.checkVisibility())
          .map(({ value }) => value),
        conversations: document.querySelectorAll('#folderList [data-conv-id]').length,
        focused: document.activeElement!.id,
      });
      expect(await page.evaluate(seen)).toEqual({ written: ['d e'], conversations: 3, focused: 'textInput' });
      // Its driver on Linux takes a finger for a mouse.
      if (name === 'WebKit') return;
      await page.click('#showSidebar');
      await page.tap('[data-conv-id="long"]');
      // The focus is judged once the conversation is open; before that, its absence from the field
      // would prove nothing.
      await page.until(() => document.querySelector('[data-conv-id="long"].sidebar-item-active') !== null);
      expect((await page.evaluate(seen)).focused).not.toBe('textInput');
    });

    test('never brings back the words of another conversation when the user undoes something', async () => {
      const page = await open();
      await page.click('[data-conv-id="sea"]');
      await page.type('secret');
      // What was deleted is what browsers bring back.
      await page.evaluate(() => {
        // Deleting by command leaves an entry in the browser's undo history, as a user's own
        // deletion does.
        (document.activeElement as HTMLTextAreaElement).select();
        document.execCommand('delete');
      });
      await page.click('#showSidebar');
      await page.click('[data-conv-id="long"]');
      await page.type('x');
      // One undo is enough for the `x`. The two further ones reach for older entries, and would
      // bring back `secret` if the history had outlived the change of conversation.
      const undone = await page.evaluate(() =>
        Array.from({ length: 3 }, () => {
          document.execCommand('undo');
          return (document.activeElement as HTMLTextAreaElement).value;
        }),
      );
      expect(undone).toEqual(['', '', '']);
    });

    test('copies and cuts a key as it is, not the dots that it shows', async () => {
      const page = await open();
      await page.click('#headerSettingsBtn');
      await page.click('[data-settings-tab="tab-model"]');
      await page.click('[data-model-view="providers"]');
      await page.click('.cpc-key');
      const value = () => page.evaluate(() => (document.activeElement as HTMLInputElement).value);
      // Each letter is pressed with Ctrl: `a` selects all, `x` cuts.
      await page.control('ax');
      expect(await value()).toBe('');
      // WebKit's browser for tests has no Ctrl+Z.
      await page.evaluate(() => document.execCommand('undo'));
      // The undone cut brings back `sk`, the key from the stored secrets.
      expect(await value()).toBe('sk');
      // Select all, copy, paste, paste: the first paste replaces `sk` by itself, the second adds
      // another, which gives `sksk`. Had the dots been copied, they would show up here.
      await page.control('acvv');
      expect(await value()).toBe('sksk');
      // `dispatchEvent` returns false when a listener has prevented the default, so false means
      // that the key cannot be dragged out.
      const isDragged = () =>
        document.activeElement!.dispatchEvent(new DragEvent('dragstart', { bubbles: true, cancelable: true }));
      expect(await page.evaluate(isDragged)).toBe(false);
      // Websites show keys like this.
      await page.type('***');
      // The field now holds `sksk***`. Copied and pasted as a whole, it looks like a shortened
      // key, and the page asks for the complete one.
      await page.control('acv');
      await shows(page, '[role="status"]', '请复制完整的 Key');
    });

    test('leaves the input method its Enter', async () => {
      const page = await open();
      provider.answer(speaks({ text: '走吧。' }));
      await page.click('#initialTextInput');
      await page.type('haibian');
      // Safari ends the composition first, so only the key's code tells whose Enter it was.
      await page.evaluate((endsFirst) => {
        const field = document.activeElement!;
        const init = { key: 'Enter', keyCode: 229, isComposing: !endsFirst, bubbles: true, cancelable: true };
        const events = [new KeyboardEvent('keydown', init), new CompositionEvent('compositionend', { bubbles: true })];
        field.dispatchEvent(new CompositionEvent('compositionstart', { bubbles: true }));
        for (const event of endsFirst ? events.reverse() : events) field.dispatchEvent(event);
      }, name === 'WebKit');
      // Had the Enter of the input method sent the message, `haibian` and `!` would now be two
      // messages. One message with both shows that only the second Enter was taken.
      await page.type('!');
      await page.key('Enter');
      await shows(page, '.message-item-ai', '走吧。');
      expect(await page.evaluate(() => document.querySelectorAll('.message-item-user').length)).toBe(1);
      await shows(page, '.message-item-user', 'haibian!');
    });

    test('opens a draft by a tap on a narrow page, with the focus in its field', async () => {
      const page = await open();
      await page.resize(480, 700);
      await page.until(() => matchMedia('(max-width: 980px)').matches);
      await page.evaluate(() => {
        const focused: string[] = [];
        // Both listeners write to one list, so it also tells the order of focus and click.
        document.addEventListener('focusin', ({ target }) => focused.push((target as Element).id));
        // A phone's keyboard comes only for a focus that is there when the tap ends.
        addEventListener('click', () => focused.push(`click ${document.activeElement!.id}`));
        Object.assign(window, { focused });
      });
      await page.tap('.initial-composer-shell');
      await page.until(() => document.activeElement?.id === 'textInput');
      await page.type('haibian');
      // The focus comes first and is still there at the click. A field focused only after the tap
      // would stand behind the click in this list.
      expect(
        await page.evaluate(() => [...(window as any).focused, (document.activeElement as HTMLTextAreaElement).value]),
      ).toEqual(['textInput', 'click textInput', 'haibian']);
    });

    test('hears the user, and is heard', async () => {
      const page = await open();
      if (name === 'WebKit') await page.evaluate(replaceRecorder, voice(400));
      // The recogniser is asked under `/generation` and gets the user's words; any other path gets
      // the persona's reply.
      const text = ({ path }: { path: string }) => (path === '/generation' ? '今天去海边吗' : '走吧。');
      provider.answer(speaks({ text, soundMs: 5000 }));
      await page.click('.initial-composer-shell .mic-btn');
      await page.until(() => document.querySelector('.mic-dock.is-listening') !== null);
      // Gives the recorder a second of sound before Enter ends the recording.
      await page.evaluate(() => new Promise((heard) => setTimeout(heard, 1000)));
      await page.key('Enter');
      await shows(page, '.message-item-user', '今天去海边吗');
      // The sound lasts 5 seconds, so the playing state is there long enough to be noticed. It
      // must be seen before its end is awaited, as an idle player matches the next selector too.
      await page.until(() => document.querySelector('.ai-voice-player.is-playing') !== null);
      await page.until(() => document.querySelector('.ai-voice-player:not(.is-playing)') !== null);
    });

    test('plays a long reply, which has come in two MP3 files, to its end', async () => {
      // 11 characters, repeated 250 times, make 2750, which the page asks for in two parts.
      const reply = { id: 'r', role: 'ai', text: '雾散之前，先把茶喝完。'.repeat(250), timestamp: '' };
      await server.write({ ostrel_open_conversations: JSON.stringify([{ id: 'sea', title: '', messages: [reply] }]) });
      const page = await open();
      provider.requests.length = 0;
      provider.answer(stream([SILENT_MP3], 'end', 'audio/mpeg'));
      await page.click('[data-conv-id="sea"]');
      await page.click('.ai-voice-player');
      await page.until(() => document.querySelector('.ai-voice-player.is-playing') !== null);
      // Both files together last 4800 ms and one lasts 2400. The bound of 2880 ms is more than a
      // single file can fill, yet leaves room for a late start of the clock.
      const start = Date.now();
      await page.until(() => document.querySelector('.ai-voice-player:not(.is-playing)') !== null);
      // A busy machine may notice the beginning late.
      expect(Date.now() - start).toBeGreaterThan(1.2 * SILENCE_MS);
      expect(provider.requests.filter(({ path }) => path === '/v1/audio/speech')).toHaveLength(2);
    });

    async function upload(id: string, files: Parameters<typeof zip>[0]) {
      const reply = await fetch(`${server.url}/api/plugins/install?name=${id}.zip`, {
        method: 'POST',
        headers: { 'content-type': 'application/zip' },
        body: zip(files),
      });
      // The body tells whether the package was installed, so an upload that was refused ends the
      // test here and not at some later wait.
      expect(await reply.json()).toMatchObject({ ok: true });
    }

    test('runs a plug-in', async () => {
      for (const id of ['dice', 'tabletop']) await upload(id, sampleFiles(id));
      const page = await open();
      await page.evaluate(() => window.OstrelMods.reload().then(() => window.OstrelMods.setEnabled('tabletop', true)));
      await page.click('#headerModSlot button');
      await shows(page, '.tabletop-last', '上次：6 面骰');
      // Many draw anew, and only once they have asked a server. Without content, their place takes no room.
      const looks = await page.evaluate(async () => {
        const box = document.querySelector('#sidebarModSlot > *')!;
        const drawn = [...box.childNodes];
        const found: string[] = [];
        // The same place is looked at twice, first emptied and then with its own nodes put back,
        // so the two results differ only by the content.
        for (const nodes of [[], drawn]) {
          box.replaceChildren(...nodes);
          await new Promise((shown) => requestAnimationFrame(() => requestAnimationFrame(shown)));
          found.push(getComputedStyle(box.parentElement!).display);
        }
        return found;
      });
      expect(looks).toEqual(['block', 'flex']);
    });

    test.each([
      ['as soon as it starts', 'sessionStorage.clear(); location.reload()'],
      ['after a while', 'setTimeout(location.reload.bind(location), 1500)'],
    ])('stays open for a plug-in that loads it anew %s', async (_, code) => {
      await upload('calm', { 'index.js': "OstrelMods.register('calm', () => {})" });
      await upload('hasty', { 'index.js': `OstrelMods.register('hasty', () => { ${code} })` });
      await upload('tidy', { 'index.js': "OstrelMods.register('tidy', () => {})" });
      // All three are switched on before a page opens, so the hasty one does its harm at the first
      // start. `tidy` stands behind it to show that later plug-ins still get their turn.
      await server.write({ ostrel_plugin_calm: '1', ostrel_plugin_hasty: '1', ostrel_plugin_tidy: '1' });
      const page = await browser.newPage();
      opened.push(page);
      // The plug-in may break off this very navigation. That is no failure; what counts is the
      // state that the page reaches in the end.
      await page.goto(server.url).catch(() => {});
      // While it is being replaced, the page answers nothing.
      const states = () =>
        page
          .evaluate(() =>
            window.OstrelMods.list()
              .map(({ id, state }) => `${id} ${state}`)
              .join(),
          )
          .catch(() => '');
      // The empty string of a failed evaluation does not match, so the polling outlasts every
      // reload. Only the hasty plug-in may end in an error.
      await until(async () => (await states()) === 'calm ready,hasty error,tidy ready', 60_000);
    });

    test('knows whose operations to take away, and runs no page of a plug-in that is off', async () => {
      // `help.html` says `off` until its own script changes it, so its text tells whether scripts
      // ran. The plug-in defines its operations at four later moments, when its registered
      // function is no longer the code that called `define`.
      const files = {
        'help.html': '<p>off</p><script>document.querySelector("p").textContent = "on"</script>',
        'module.js': "OstrelOps.define({ name: 'module', tool: 'in_module' })",
        'index.js': `OstrelMods.register('band', async (host) => {
          await new Promise((done) => setTimeout(done));
          OstrelOps.define({ name: 'pause', tool: 'after_pause' });
          setTimeout(OstrelOps.define, 0, { name: 'timer', tool: 'by_timer' });
          Promise.resolve({ name: 'promise', tool: 'by_promise' }).then(OstrelOps.define);
          await import(host.assetUrl('module.js'));
        })`,
      };
      await upload('band', files);
      const help = await browser.newPage();
      opened.push(help);
      // Loads the page anew each time, as a page that is already open would not show a change.
      const openHelp = async () => {
        await help.goto(`${server.url}/mods/band/help.html`);
        return help.evaluate(() => document.querySelector('p')!.textContent);
      };
      expect(await openHelp()).toBe('off');

      const page = await open();
      const turn = (on: boolean) =>
        page.evaluate((isOn) => window.OstrelMods.reload().then(() => window.OstrelMods.setEnabled('band', isOn)), on);
      // Four means that all operations are there and zero that none is left; a partial clean-up
      // satisfies neither.
      const offers = (count: number) =>
        page.until(
          (wanted) =>
            ['pause', 'timer', 'promise', 'module'].filter((name) => window.OstrelOps.get(name)).length === wanted,
          count,
        );
      await turn(true);
      expect(await openHelp()).toBe('on');
      await offers(4);
      await turn(false);
      await offers(0);
      // The same package is installed again while the plug-in is off, so its operations must come
      // back in a page that has run its code before.
      await upload('band', files);
      await turn(true);
      await offers(4);
    });
  });
});

declare global {
  interface Window {
    /** How far the text was ever from where one turn of the wheel leads it, once it rests. */
    jump?: number | undefined;
  }
}

/** WebKit's port to Linux records nothing without further packages, and with them not always. Its microphone is its own. */
function replaceRecorder(sound: string) {
  // `atob` gives one character for each byte, so the character codes are the bytes of the
  // recording.
  const recording = Uint8Array.from(atob(sound), (byte) => byte.charCodeAt(0));
  const recorder = class extends EventTarget {
    state = 'inactive';
    start() {
      this.state = 'recording';
      this.dispatchEvent(new Event('start'));
    }
    stop() {
      // State and events follow the order of a real recorder: already inactive, it hands over the
      // data, and only then reports `stop`.
      this.state = 'inactive';
      this.dispatchEvent(new BlobEvent('dataavailable', { data: new Blob([recording]) }));
      this.dispatchEvent(new Event('stop'));
    }
  };
  Object.assign(window, { MediaRecorder: recorder });
}

/** How far words of the conversation rest from its upper edge. Runs in the page, and scrolls there first if `goesThere`. */
async function distanceToEdge(words: string, goesThere: boolean) {
  const history = document.getElementById('conversationHistory')!;
  const distance = () => {
    // A new range is collapsed, which serves as the sign that the words have not been found yet
    // and ends the loop at their first occurrence.
    const range = new Range();
    const texts = document.createTreeWalker(history, NodeFilter.SHOW_TEXT);
    while (texts.nextNode() && range.collapsed) {
      const at = texts.currentNode.textContent!.indexOf(words);
      if (at < 0) continue;
      range.setStart(texts.currentNode, at);
      // One character is enough to have a box of its own, and unlike the whole phrase it cannot be
      // broken over two lines.
      range.setEnd(texts.currentNode, at + 1);
    }
    return range.getBoundingClientRect().top - history.getBoundingClientRect().top;
  };
  if (goesThere) history.scrollBy(0, distance());
  // Three frames let the scrolling and the layout that follows it settle. `distance` then looks
  // the words up again, since their text node may have been replaced.
  for (let frames = 0; frames < 3; frames += 1) await new Promise(requestAnimationFrame);
  return Math.abs(distance());
}

/** How much of the conversation lies below the screen, once it rests. Runs in the page. */
async function heightBelowScreen() {
  await new Promise((rests) => setTimeout(rests, 500));
  const { scrollHeight, clientHeight, scrollTop } = document.getElementById('conversationHistory')!;
  // Zero when the end of the conversation touches the lower edge; fractions of a pixel may remain,
  // so callers allow for less than 2.
  return scrollHeight - clientHeight - scrollTop;
}

/** Changes heights in the page as the end of a task does: the run bar goes, the browser lays that out, and a reply comes. */
async function endTask() {
  document.body.classList.add('has-run-bar');
  await new Promise((rests) => setTimeout(rests, 500));
  document.body.classList.remove('has-run-bar');
  // Asking for a box forces the layout now. Without it, the browser could lay out the vanished bar
  // and the grown end in one go, and the case would not arise.
  document.body.getBoundingClientRect();
  document.getElementById('historyEnd')!.style.height = '300px';
}

/** Runs in the page before the wheel turns, and follows the row under the mouse until it rests. */
function watchReading(step: number) {
  const row = document.elementFromPoint(700, 400)!.closest('.message-item')!;
  const top = () => row.getBoundingClientRect().top;
  const start = top();
  window.jump = undefined;
  let [furthest, still, before] = [0, 0, start];
  const follow = () => {
    const moved = top() - start;
    // With a step of 600, a row at -3 has gone 3 the wrong way and one at 604 has gone 4 too far,
    // while 250 is simply on its way and adds nothing.
    furthest = Math.max(furthest, -moved, moved - step);
    still = top() === before ? still + 1 : 0;
    before = top();
    const isThere = Math.abs(moved - step) < 1;
    // At its goal, a row rests after 3 unmoved frames. Elsewhere it takes 60, so that a scroll
    // which starts late or pauses is not taken for finished. Where it rests counts too: 598 of 600
    // is a miss by 2.
    if (still < (isThere ? 3 : 60)) requestAnimationFrame(follow);
    else window.jump = Math.max(furthest, Math.abs(moved - step));
  };
  follow();
}

/** Lets the end grow as a reply does that is being written, through all fractions of a pixel. */
async function growByFractions() {
  const end = document.getElementById('historyEnd')!;
  for (let frame = 1; frame <= 64; frame += 1) {
    // Each frame adds 3 pixels and a 64th: 303.015625 after the first, and exactly 493 after the
    // last, so every 64th of a pixel occurs once.
    end.style.height = `${300 + frame * (3 + 1 / 64)}px`;
    await new Promise((drawn) => requestAnimationFrame(drawn));
  }
}
