import { expect, test } from 'vitest';
import { until } from './browser.ts';
import { conversations, inEachBrowser, MESSAGES, writeIn } from './browsers-stage.ts';
import { stream } from './fake-provider.ts';

/** What one turn of the wheel scrolls. */
const STEP = 600;

declare global {
  interface Window {
    /** How far the text was ever from where one turn of the wheel leads it, once it rests. */
    jump?: number | undefined;
  }
}

inEachBrowser((stage) => {
  const { open } = stage;

  test('keeps what is read in place, however far back', async () => {
    const page = await open();
    await page.click('[data-conv-id="long"]');
    await page.until((all) => document.querySelectorAll('.message-item').length === all, MESSAGES);
    await page.moveMouse(700, 400);
    // Chromium may miss the first turns of the wheel.
    const top = () => page.evaluate(() => document.querySelector('.message-item')!.getBoundingClientRect().top);
    const start = await top();
    await until(async () => {
      await page.wheel(-STEP);
      return (await top()) > start;
    });
    await new Promise((wait) => setTimeout(wait, 500));
    const jumps: number[] = [];
    for (let turn = 0; turn < 20; turn += 1) {
      await page.evaluate(watchReading, STEP);
      await page.wheel(-STEP);
      await page.until(() => window.jump !== undefined);
      jumps.push(await page.evaluate(() => window.jump!));
    }

    expect(Math.max(...jumps)).toBeLessThan(2);
  });

  test('keeps what is read of a running reply in place, whatever arrives above it, to its end and in a narrow window', async () => {
    const page = await open();
    const marked = '**雾散**，[灯塔](https://example.com/lighthouse)，$\\frac{1}{x^2}$';
    const text = Array.from({ length: 60 }, (_, at) => `第${at}句：${marked}，${'先把茶喝完。'.repeat(at % 20)}`);
    const written = Promise.withResolvers<void>();
    const piece = `data: ${JSON.stringify({ choices: [{ delta: { content: text.join('\n\n') } }] })}\n\n`;
    stage.provider.answer(stream([piece, written.promise, 'data: [DONE]\n\n']));
    await writeIn(page, 'sea');
    await page.until((end) => !!document.getElementById('streaming-reply-text')?.textContent?.endsWith(end), text[59]!);
    await page.until(() => document.getElementById('streaming-reply-preview')!.getAnimations().length === 0);
    // What typesets formulas is there before they are drawn.
    await page.until(() =>
      Boolean(document.querySelector<HTMLLinkElement>('[rel="stylesheet"][href*="typeset"]')?.sheet),
    );
    const moved = (goesThere = false) => page.evaluate(distanceToEdge, '第30句', goesThere);
    expect(await moved(true)).toBeLessThan(2);

    let stored: { messages: object[] }[] = [];
    await until(async () => {
      stored = JSON.parse((await stage.server.stored()).ostrel_open_conversations!);
      return stored[0]!.messages.length === 1;
    });
    const [sea, long] = stored;
    sea!.messages.push({ ...long!.messages[5], id: 'other' });
    await stage.server.write({ ostrel_open_conversations: JSON.stringify(stored) });
    await page.until(() => document.getElementById('msg-other') !== null);
    expect(await moved()).toBeLessThan(2);

    written.resolve();
    await page.until(() => document.querySelector('.message-item-ai strong') !== null);
    expect(await moved()).toBeLessThan(2);

    await page.resize(480, 700);
    await page.until(() => matchMedia('(max-width: 980px)').matches);
    expect(await moved()).toBeLessThan(2);
  });

  test('keeps the end in sight while the composer grows, and when a reply comes right after the run bar has gone', async () => {
    const page = await open();
    await page.click('[data-conv-id="long"]');
    await page.resize(480, 700);
    await page.click('#textInput');
    await page.type('haibian '.repeat(10));
    expect(await page.evaluate(heightBelowScreen)).toBeLessThan(2);
    await page.evaluate(endTask);
    expect(await page.evaluate(heightBelowScreen)).toBeLessThan(2);
    await page.evaluate(growByFractions);
    expect(await page.evaluate(heightBelowScreen)).toBeLessThan(2);
  });

  test('leads to a kept message, and stays there', async () => {
    // So many that most of them arrive only after the kept one.
    const length = 2000;
    await stage.server.write({
      ostrel_open_conversations: JSON.stringify(conversations(length)),
      ostrel_open_favorites: JSON.stringify([
        { id: 'f', type: 'message', conversationId: 'long', messageId: 'm1001', text: '第1001夜', role: 'ai' },
      ]),
    });
    const page = await open();
    await page.click('#railNotesBtn');
    await page.click('.note-card');
    await page.click('#detailJumpBtn');
    await page.until(() => {
      const top = document.querySelector('#msg-m1001')?.getBoundingClientRect().top ?? 0;
      return top > 60 && top < 700;
    });
    const top = () => page.evaluate(() => document.querySelector('#msg-m1001')!.getBoundingClientRect().top);
    const first = await top();
    await page.until((all) => document.querySelectorAll('.message-item').length === all, length);
    expect(await top()).toBeCloseTo(first, 0);
  });

  test('stays with what the browser’s own search leads to', async () => {
    const page = await open();
    await page.click('[data-conv-id="long"]');
    await page.until((all) => document.querySelectorAll('.message-item').length === all, MESSAGES);
    for (const id of ['m61', 'm301', 'm3']) {
      const moved = await page.evaluate(async (found) => {
        const row = document.getElementById(`msg-${found}`)!;
        row.scrollIntoView({ block: 'center' });
        const { top } = row.getBoundingClientRect();
        await new Promise((rests) => setTimeout(rests, 500));
        return Math.abs(row.getBoundingClientRect().top - top);
      }, id);
      expect(moved).toBeLessThan(2);
    }
  });
});

/** How far words of the conversation rest from its upper edge. Runs in the page, and scrolls there first if `goesThere`. */
async function distanceToEdge(words: string, goesThere: boolean) {
  const history = document.getElementById('conversationHistory')!;
  const distance = () => {
    const range = new Range();
    const texts = document.createTreeWalker(history, NodeFilter.SHOW_TEXT);
    while (texts.nextNode() && range.collapsed) {
      const at = texts.currentNode.textContent!.indexOf(words);
      if (at < 0) continue;
      range.setStart(texts.currentNode, at);
      range.setEnd(texts.currentNode, at + 1);
    }
    return range.getBoundingClientRect().top - history.getBoundingClientRect().top;
  };
  if (goesThere) history.scrollBy(0, distance());
  for (let frames = 0; frames < 3; frames += 1) await new Promise(requestAnimationFrame);
  return Math.abs(distance());
}

/** How much of the conversation lies below the screen, once it rests. Runs in the page. */
async function heightBelowScreen() {
  await new Promise((rests) => setTimeout(rests, 500));
  const { scrollHeight, clientHeight, scrollTop } = document.getElementById('conversationHistory')!;
  return scrollHeight - clientHeight - scrollTop;
}

/** Changes heights in the page as the end of a task does: the run bar goes, the browser lays that out, and a reply comes. */
async function endTask() {
  document.body.classList.add('has-run-bar');
  await new Promise((rests) => setTimeout(rests, 500));
  document.body.classList.remove('has-run-bar');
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
    furthest = Math.max(furthest, -moved, moved - step);
    still = top() === before ? still + 1 : 0;
    before = top();
    const isThere = Math.abs(moved - step) < 1;
    if (still < (isThere ? 3 : 60)) requestAnimationFrame(follow);
    else window.jump = Math.max(furthest, Math.abs(moved - step));
  };
  follow();
}

/**
 * Lets the end grow as a reply does that is being written, through all fractions of a pixel. Chromium rounds them only in a
 * conversation as long as thousands of messages are.
 */
async function growByFractions() {
  const end = document.getElementById('historyEnd')!;
  for (let frame = 1; frame <= 64; frame += 1) {
    end.style.height = `${200_000 + frame * (3 + 1 / 64)}px`;
    await new Promise((drawn) => requestAnimationFrame(drawn));
  }
}
