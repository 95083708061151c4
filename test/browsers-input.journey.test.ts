/*
 * Tries typing, focus, selection and the clipboard in several browsers, where their behaviour
 * differs most from one to the next. Each test opens a page of its own through the shared stage
 * and acts with real presses where it can. Where a driver can't produce an input, such as an input
 * method's, the test dispatches the events or runs the editing command in the page. Some tests
 * leave listeners in the page that record values during an event, and read them afterwards.
 */
import { expect, test } from 'vitest';
import { inEachBrowser, shows, writeIn } from './browsers-stage.ts';
import { stream } from './fake-provider.ts';
import { speaks } from './provider-dialects.ts';

inEachBrowser((stage) => {
  const { open } = stage;

  test('shows where the focus is when Escape has closed a menu', async () => {
    const page = await open();
    await page.click('#initialComposerMoreBtn');
    await page.key('ArrowDown');
    await page.key('Escape');
    // `:focus-visible` asks for more than the focus: the ring must be drawn, too.
    await page.until(() => document.activeElement!.matches('#initialComposerMoreBtn:focus-visible'));
  });

  test('lets the mouse lead to the composer, and a finger only to the conversation', async () => {
    const page = await open();
    await page.click('#newConversationBtn');
    await page.type('a b c');
    await page.click('[data-conv-id="sea"]');
    await page.type('d e');
    const seen = () => ({
      written: [...document.querySelectorAll<HTMLTextAreaElement>('#initialTextInput, #textInput')]
        .filter((field) => field.checkVisibility())
        .map(({ value }) => value),
      conversations: document.querySelectorAll('#folderList [data-conv-id]').length,
      focused: document.activeElement!.id,
    });
    // A list with exactly one text shows that one composer is visible and that "a b c" has not
    // followed the user into this conversation.
    expect(await page.evaluate(seen)).toEqual({ written: ['d e'], conversations: 3, focused: 'textInput' });
    // Its driver on Linux takes a finger for a mouse.
    if (stage.name === 'WebKit') return;
    await page.click('#showSidebar');
    await page.tap('[data-conv-id="long"]');
    await page.until(() => document.querySelector('[data-conv-id="long"].sidebar-item-active') !== null);
    // With the focus in the field, a phone would open its keyboard over the conversation that the
    // user wants to read.
    expect((await page.evaluate(seen)).focused).not.toBe('textInput');
  });

  test('never brings back the words of another conversation when the user undoes something', async () => {
    const page = await open();
    await page.click('[data-conv-id="sea"]');
    await page.type('secret');
    // What was deleted is what browsers bring back.
    await page.evaluate(() => {
      (document.activeElement as HTMLTextAreaElement).select();
      document.execCommand('delete');
    });
    await page.click('#showSidebar');
    await page.click('[data-conv-id="long"]');
    await page.type('x');
    // Undoes more often than there are edits in this conversation. The first step takes back the
    // "x"; the others would reach "secret" if the field had kept its old history, so each must
    // leave it empty.
    const undone = await page.evaluate(() =>
      Array.from({ length: 3 }, () => {
        document.execCommand('undo');
        return (document.activeElement as HTMLTextAreaElement).value;
      }),
    );
    expect(undone).toEqual(['', '', '']);
  });

  test('leaves the input method its Enter', async () => {
    const page = await open();
    stage.provider.answer(speaks({ text: '走吧。' }));
    await page.click('#initialTextInput');
    await page.type('haibian');
    // Safari ends the composition first, so only the key's code tells whose Enter it was.
    await page.evaluate((endsFirst) => {
      const field = document.activeElement!;
      // 229 is the code that browsers report for a key that the input method handles. In the order
      // used for WebKit, `isComposing` is already false, so a check of that property alone would
      // send the message.
      const init = { key: 'Enter', keyCode: 229, isComposing: !endsFirst, bubbles: true, cancelable: true };
      const events = [new KeyboardEvent('keydown', init), new CompositionEvent('compositionend', { bubbles: true })];
      field.dispatchEvent(new CompositionEvent('compositionstart', { bubbles: true }));
      // Reversed, `compositionend` comes before the key, as in Safari; otherwise the key comes
      // while the composition is still open.
      for (const event of endsFirst ? events.reverse() : events) field.dispatchEvent(event);
    }, stage.name === 'WebKit');
    // Tells the two Enters apart. Had the first one sent "haibian", the conversation would not
    // hold the single message "haibian!" that is expected below.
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
      // Notes the order of events: the listener for clicks sits on the window, which a click
      // reaches last as it bubbles up. "textInput" before "click textInput" therefore means that
      // the focus was set during the tap and not in a later task.
      document.addEventListener('focusin', ({ target }) => focused.push((target as Element).id));
      // A phone's keyboard comes only for a focus that is there when the tap ends.
      addEventListener('click', () => focused.push(`click ${document.activeElement!.id}`));
      Object.assign(window, { focused });
    });
    await page.tap('.initial-composer-shell');
    await page.until(() => document.activeElement?.id === 'textInput');
    await page.type('haibian');
    expect(
      await page.evaluate(() => [...(window as any).focused, (document.activeElement as HTMLTextAreaElement).value]),
    ).toEqual(['textInput', 'click textInput', 'haibian']);
  });

  test('copies and cuts a key as it is, not the dots that it shows', async () => {
    const page = await open();
    await page.click('#headerSettingsBtn');
    await page.click('[data-settings-tab="tab-model"]');
    await page.click('[data-model-view="providers"]');
    await page.click('.cpc-key');
    const value = () => page.evaluate(() => (document.activeElement as HTMLInputElement).value);
    // Each letter is pressed together with Ctrl: "ax" selects everything and cuts it.
    await page.control('ax');
    expect(await value()).toBe('');
    // WebKit's browser for tests has no Ctrl+Z.
    await page.evaluate(() => document.execCommand('undo'));
    expect(await value()).toBe('sk');
    // Select, copy, paste twice: the first paste replaces the selected "sk" with itself, and the
    // second appends another, which gives "sksk".
    await page.control('acvv');
    expect(await value()).toBe('sksk');
    const isDragged = () =>
      document.activeElement!.dispatchEvent(new DragEvent('dragstart', { bubbles: true, cancelable: true }));
    // `dispatchEvent` returns false when a listener has cancelled the event, so the key can't be
    // dragged out of the field.
    expect(await page.evaluate(isDragged)).toBe(false);
    // Websites show keys like this.
    await page.type('***');
    await page.control('acv');
    await shows(page, '[role="status"]', '请复制完整的 Key');
  });

  test('copies formulas and lists as they were written', async () => {
    // Has formulas in three notations, bold words, a numbered list that starts at 0 and a ticked
    // item, because each of these looks different on the page from how it was written.
    const texts = [
      ['user', '质能方程？'],
      [
        'ai',
        '由 \\(E=mc^2\\) 可知：\n\n\\[\n\\frac{1}{2}\n\\]\n\n0. 先算 $a*b$\n1. 再**喝茶**\n2. 歇\n\n- 茶\n- [x] 伞\n\n完。',
      ],
    ];
    const told = texts.map(([role, text], at) => ({ id: `t${at}`, role, text, timestamp: '20:15:00' }));
    await stage.server.write({ ostrel_open_conversations: JSON.stringify([{ id: 'sea', title: '', messages: told }]) });
    const page = await open();
    await page.click('[data-conv-id="sea"]');
    // One for each formula: the one in the line, the one on lines of its own and the one between
    // dollar signs. Copying earlier could find them not yet rendered.
    await page.until(() => document.querySelectorAll('#msg-t1 math').length === 3);
    // Browsers copy only while they handle a press.
    await page.evaluate(() => {
      const row = document.querySelector('#msg-t1')!;
      const sign = row.querySelector('math mi')!.firstChild!;
      // The whole page; from the second character of the item numbered 1 to the first item of the
      // other list; and a single letter inside a formula.
      const selections: [Node, number, Node, number][] = [
        [document.body, 0, document.body, document.body.childNodes.length],
        [row.querySelectorAll('ol > li')[1]!.firstChild!, 1, row.querySelector('ul > li')!.firstChild!, 1],
        [sign, 0, sign, 1],
      ];
      const copied: string[] = [];
      // On the window, this listener runs after those further down, so it reads what the page
      // itself has put on the clipboard.
      addEventListener('copy', ({ clipboardData }) => copied.push(clipboardData!.getData('text/plain')));
      addEventListener('click', () => {
        // A single press serves all three selections, and `copied` receives their texts in the
        // same order.
        for (const edges of selections) {
          getSelection()!.setBaseAndExtent(...edges);
          document.execCommand('copy');
        }
      });
      Object.assign(window, { copied });
    });
    await page.click('#msg-t0 .whitespace-pre-wrap');
    const [all, items, symbol] = await page.evaluate(() => (window as any).copied);
    // A copy of several messages puts the speaker's name above each. Formulas and list signs come
    // back as written, while the asterisks of bold words are dropped.
    expect(all).toBe(`旅人\n质能方程？\n\n欧丝翠\n${texts[1]![1]!.replace('**喝茶**', '喝茶')}`);
    // The selection begins after "再", so that character is missing, but the item keeps its number
    // 1 although the list started at 0.
    expect(items).toBe('1. 喝茶\n2. 歇\n\n- 茶');
    // Part of a formula would make no sense alone, so one selected letter yields the whole formula
    // with its delimiters.
    expect(symbol).toBe('\\(E=mc^2\\)');
  });

  test('keeps words selected when the reply that they stand in ends', async () => {
    const page = await open();
    const written = Promise.withResolvers<void>();
    const text = '雾散之后，“**灯塔**”亮了，高 $\\frac{1}{2}$ 里。\n\n然后[去看海](https://example.com/sea)……好吗？';
    const piece = `data: ${JSON.stringify({ choices: [{ delta: { content: text } }] })}\n\n`;
    // The gate keeps the reply unfinished until the words in it have been selected.
    stage.provider.answer(stream([piece, written.promise, 'data: [DONE]\n\n']));
    await writeIn(page, 'sea');
    // While it is being written, the reply shows its Markdown as it is, so the page's text can be
    // compared with the raw text.
    await page.until((end) => !!document.getElementById('streaming-reply-text')?.textContent?.endsWith(end), text);
    // From the end to the beginning, as the mouse may have gone.
    await page.evaluate(
      (from, to) => {
        const { childNodes } = document.getElementById('streaming-reply-text')!;
        const words = [...childNodes].find((node) => node instanceof Text)!;
        // The anchor is the later position and the focus the earlier one, which makes the
        // selection run backwards.
        getSelection()!.setBaseAndExtent(words, to, words, from);
      },
      text.indexOf('“'),
      text.indexOf('好吗'),
    );
    written.resolve();
    // The formula appears only when the finished reply replaces the raw text. The nodes that held
    // the selection may be gone by then, so it has to be found again in the new ones.
    await page.until(() => document.querySelector('.message-item-ai math') !== null);
    const selected = () => page.evaluate(() => getSelection()!.toString().replace(/\s+/g, ''));
    // The same words without their Markdown: the asterisks and the link's address are gone, and
    // the fraction reads as "12". White space is removed first, because paragraphs and formulas
    // bring different amounts of it.
    expect(await selected()).toBe('“灯塔”亮了，高12里。然后去看海……');
  });
});
