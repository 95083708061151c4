/*
 * Downloads one generated package from a test server whose hosts misbehave in different ways, and
 * checks the outcome, the requests and the reported progress. `download` empties the shared
 * records, runs `downloadZip` and turns its end into a string: 'arrives', or the message for the
 * user. It also checks what holds after every download, such as that no time limit or reply is
 * left over. Tests add hosts of their own to `hosts`, often built from the stock ones, and move
 * the clock for time limits with `pass`.
 */
import { createHash, randomBytes } from 'node:crypto';
import { afterAll, beforeAll, beforeEach, describe, expect, test, vi } from 'vitest';
import { STORE } from '../../../common/addresses.ts';
import { zip } from '../../../store/zip.ts';
import { until } from '../../../test/browser.ts';
import { answer, type Host, HOSTS, hostileStore } from '../../../test/hostile-store.ts';
import { readMarketIndex } from './catalog/entry.ts';
import { downloadZip } from './download.ts';

// Vitest lifts this above the imports, so the code under test reads the same object that the tests
// change.
vi.mock('../../../common/addresses.ts', () => ({ STORE: { site: '', cdn: '', mirrors: ['', ''] } }));

const KB = 1024;
/** A package that is downloaded in three segments. */
const it = zip({ 'manifest.json': Buffer.from('{"id": "it"}'), 'index.js': randomBytes(1200 * KB) });
/**
 * Random bytes don't shrink, so the package is a little over 1200 KB, and 1200 / 512 rounds up to
 * three segments. Their length is rounded up as in `downloadZipSegmented`; the last one may be a
 * little shorter.
 */
const third = Math.ceil(it.length / 3);
const SEGMENTS = [`0-${third - 1}`, `${third}-${2 * third - 1}`, `${2 * third}-${it.length - 1}`];
const PROBE = '0-0';

const hosts: Record<string, Host> = { ...HOSTS };
let store: Awaited<ReturnType<typeof hostileStore>>;
beforeAll(async () => {
  store = await hostileStore({ 'it.zip': it }, hosts);
});
afterAll(() => store.close());

/** Time limits go by a clock of their own, which stands still unless a test moves it: a slow machine is no bad network. */
const limits = new Map<object, { end: number; run: () => void }>();
let now = 0;
/**
 * A limit is taken out before it runs, so it can't run twice. One that is set meanwhile ends later
 * than `now` and waits for the next call.
 */
function pass(ms: number) {
  now += ms;
  for (const [timer, { end, run }] of limits) if (end <= now && limits.delete(timer)) run();
}
const { setTimeout: start, clearTimeout: clear } = globalThis;
/** The time that the code under test has paused between attempts, without any real wait. */
let paused = 0;
// Timers are told apart by their length alone. The pauses before retries (1500, 3000 and 4500 ms)
// run at once and are only added up; limits from 8000 to 20,000 ms wait for `pass`; all others are
// real. Whoever changes the times in `download.ts` has to keep them within these bounds.
vi.stubGlobal('setTimeout', (run: () => void, ms = 0, ...given: []) => {
  // Node.js gives its own timers arguments.
  if (ms > 1000 && ms < 8000 && given.length === 0) {
    paused += ms;
    return start(run);
  }
  if (ms < 8000 || ms > 20_000) return start(run, ms, ...given);
  const timer = {};
  limits.set(timer, { end: now + ms, run });
  return timer;
});
vi.stubGlobal('clearTimeout', (timer: NodeJS.Timeout) => limits.delete(timer) || clear(timer));

async function withTime<T>(work: () => Promise<T>): Promise<T> {
  // A second passes every 5 ms, so the idle limit of 20 s takes about 100 ms.
  const clock = setInterval(() => pass(1000), 5);
  return work().finally(() => clearInterval(clock));
}

beforeEach(() => {
  Object.assign(STORE, { site: '', cdn: '', mirrors: ['', ''] });
});

/** All progress that the last download has reported, in order. */
let progress: [got: number, total: number][] = [];
const got = () => progress.at(-1)?.[0] ?? 0;

async function download(host: string, listed: object = {}, stop = new AbortController().signal) {
  progress = [];
  store.asked.length = 0;
  const downloadUrl = `${store.base(host)}/store/packages/it.zip`;
  const [entry] = readMarketIndex({ plugins: [{ id: 'it', downloadUrl, ...listed }] }, downloadUrl);
  const outcome = await downloadZip(entry!, (...report) => progress.push(report), stop).then(
    async (blob) => (Buffer.from(await blob.arrayBuffer()).equals(it) ? 'arrives' : 'is another file'),
    (error: Error) => error.message,
  );
  // Nothing goes on after a download.
  expect(limits.size).toBe(0);
  // The server notices a little later that a connection has been closed, so this waits.
  await until(() => store.open() === 0);
  expect(progress.filter(([done, total]) => done < 0 || (total > 0 && done > total))).toEqual([]);
  // Bytes of failed attempts must have been taken off again, or the last count would be too high.
  if (outcome === 'arrives') expect(got()).toBe(it.length);
  return outcome;
}

/** The requests so far, sorted, since segments arrive in any order. */
const requests = () => store.asked.map((each) => each.split(' ')[1]).sort();

const sized = { sizeBytes: it.length };
const sha256 = createHash('sha256').update(it).digest('hex');
const LOST = '连不上下载地址，或者下载中途断开了';
const INCOMPLETE = '下载结果不完整（zip 尾部缺失），换源重试';

describe('from a single host', () => {
  // The expected requests stand in the order of sorted strings. A size from the host goes before
  // the one in the index, so 5 does no harm on `sound`. With 600 KB from the index, two segments
  // of 300 KB arrive but lack the end of the zip, so the whole package follows. 100 MB is over the
  // limit for segments and leads straight to it. Where the probe alone is listed, its answer was
  // already taken as the package.
  test.each<[host: keyof typeof HOSTS, outcome: string, listed: object, requests: string[]]>([
    ['sound', 'arrives', {}, [PROBE, ...SEGMENTS]],
    ['hidesRange', 'arrives', sized, [PROBE, ...SEGMENTS]],
    ['hidesRange', 'arrives', {}, [PROBE, 'whole']],
    // The index names a wrong size.
    ['sound', 'arrives', { sizeBytes: 5 }, [PROBE, ...SEGMENTS]],
    [
      'hidesRange',
      'arrives',
      { sizeBytes: 600 * KB },
      [PROBE, `0-${300 * KB - 1}`, `${300 * KB}-${600 * KB - 1}`, 'whole'],
    ],
    ['hidesRange', 'arrives', { sizeBytes: 100 * KB * KB }, [PROBE, 'whole']],
    ['sound', '安装包里是另一个插件：it', { id: 'IT', sha256 }, [PROBE, ...SEGMENTS, 'whole']],
    ['sound', '下载的安装包和商店里登记的不一致', { sha256: 'f00' }, [PROBE, ...SEGMENTS, 'whole']],
    ['knowsNoRanges', 'arrives', {}, [PROBE]],
    ['compresses', 'arrives', {}, [PROBE]],
    ['refusesRanges', 'arrives', { sizeBytes: 5 }, [PROBE, 'whole']],
    ['isGone', '下载失败：HTTP 404', {}, [PROBE, 'whole']],
    ['asksForLogin', INCOMPLETE, {}, [PROBE]],
    ['hangsUp', LOST, {}, [PROBE, 'whole']],
  ])('%s: %s', async (host, outcome, listed, expected) => {
    expect(await download(host, listed)).toBe(outcome);
    expect(requests()).toEqual(expected);
  });

  // How many segments begin before one has failed differs.
  test.each<[host: keyof typeof HOSTS, outcome: string, listed: object]>([
    ['redirects', 'arrives', {}],
    ['sendsBegin', 'arrives', sized],
    ['sendsBegin', 'arrives', { ...sized, sha256 }],
    ['sendsAllAsRange', 'arrives', sized],
    ['damages', '安装包已损坏：index.js', sized],
    ['damages', '下载的安装包和商店里登记的不一致', { ...sized, sha256 }],
    ['cuts', LOST, {}],
    ['endsEarly', INCOMPLETE, sized],
  ])('%s: %s', async (host, outcome, listed) => {
    // A listed hash is compared before the files are read, so the same damage gives two different
    // messages.
    expect(await download(host, listed)).toBe(outcome);
  });

  test.each(['stalls', 'neverAnswers'])('%s: the user reads that nothing arrives', async (host) => {
    // Failures of the probe and of segments are swallowed on the way; the message comes from the
    // idle limit of the last request.
    expect(await withTime(() => download(host))).toBe('下载停住了，很久没有收到数据');
  });
});

test('a segment that twice ends early arrives with the third attempt', async () => {
  let early = 2;
  hosts.recovers = (reply, question) => {
    // `early` counts down only for the middle segment, since `&&` stops before it for all others.
    // Two short replies and a full one make three requests.
    const isEarly = question.range?.[0] === third && early-- > 0;
    HOSTS[isEarly ? 'endsEarly' : 'sound'](reply, question);
  };
  expect(await download('recovers')).toBe('arrives');
  expect(requests().filter((range) => range === SEGMENTS[1])).toHaveLength(3);
  expect(requests()).not.toContain('whole');
});

test('a network that is away for some seconds costs time only', async () => {
  paused = 0;
  hosts.isAway = (reply, question) => {
    // The probe gets through, so the size is known. The others find the host again after 3 × 4500
    // = 13,500 ms of pauses, when each segment has paused twice on average; three retries are
    // allowed.
    const isThere = question.range?.[1] === 0 || paused >= SEGMENTS.length * (1500 + 3000);
    HOSTS[isThere ? 'sound' : 'hangsUp'](reply, question);
  };
  expect(await download('isAway')).toBe('arrives');
  expect(requests()).not.toContain('whole');
});

test.each(['whole replies', 'bodies'])('segments whose %s come one after another use up no attempts', async (what) => {
  let turn = Promise.resolve();
  let sent = 0;
  hosts.slow = (reply, question) => {
    if (question.range?.[1] === 0) return HOSTS.sound(reply, question);
    const begin = () => answer(reply, question);
    const early = what === 'bodies' && begin();
    if (early) reply.flushHeaders();
    turn = turn.then(async () => {
      // Each gap is shorter than the idle limit of 20 s, but the last segment waits 45 s in all.
      // It survives only because bytes of the others restart its limit too.
      pass(15_000);
      const body = early || begin();
      reply.end(body);
      sent += body.length;
      // The client has to count these bytes before the clock moves on, or its limits would not
      // have been restarted yet.
      await until(() => got() === sent);
    });
  };
  expect(await download('slow')).toBe('arrives');
  expect(requests()).toEqual([PROBE, ...SEGMENTS]);
});

test('a slow stream isn’t silent', async () => {
  hosts.drips = async (reply, { file }) => {
    reply.writeHead(200);
    for (let at = 0; at < file.length; at += third) {
      reply.write(file.subarray(at, at + third));
      await until(() => got() === Math.min(file.length, at + third));
      pass(15_000);
    }
    reply.end();
  };
  expect(await download('drips')).toBe('arrives');
  expect(requests()).toEqual([PROBE]);
});

test('when one segment has failed for good, the others end, and only the new download counts', async () => {
  hosts.failsLate = (reply, question) => {
    if (!question.range || question.range[1] === 0) return HOSTS.sound(reply, question);
    // The other segments hang, so only the failure of the middle one can end them. A 503 isn't
    // tried again.
    if (question.range[0] !== third) return HOSTS.stalls(reply, question);
    void until(() => got() > third / 2).then(() => reply.writeHead(503).end());
  };
  expect(await download('failsLate')).toBe('arrives');
  expect(requests()).toEqual([PROBE, ...SEGMENTS, 'whole']);
  const restart = progress.findIndex(([, total]) => total === 0);
  expect(progress[restart]).toEqual([0, 0]);
  // Within each part the count may not fall: segments that were ended neither add nor take off
  // bytes after the restart.
  for (const reports of [progress.slice(0, restart), progress.slice(restart)]) {
    const counts = reports.map(([done]) => done);
    expect(counts).toEqual(counts.toSorted((a, b) => a - b));
  }
});

test('a segment that stops halfway is asked for again while others still arrive', async () => {
  const timesAsked = () => requests().filter((range) => range === SEGMENTS[1]).length;
  hosts.stopsOnce = async (reply, question) => {
    if (question.range?.[0] === third && timesAsked() === 1) return HOSTS.stalls(reply, question);
    if (question.range?.[1] !== third - 1) return HOSTS.sound(reply, question);
    const body = answer(reply, question);
    // By now the last segment is complete and the middle one has stopped partway. The two single
    // bytes below keep the first segment alive over 2 × 15 s, but must not restart the limit of
    // the middle one, which has already received something and runs out after 20 s.
    await until(() => got() > 1.4 * third);
    for (const at of [0, 1]) {
      const before = got();
      reply.write(body.subarray(at, at + 1));
      await until(() => got() > before);
      pass(15_000);
    }
    await until(() => timesAsked() === 2);
    reply.end(body.subarray(2));
  };
  expect(await download('stopsOnce')).toBe('arrives');
  expect(requests()).not.toContain('whole');
});

test('a package that is too large isn’t fetched', async () => {
  const size = 64 * KB * KB + 1;
  hosts.isLarge = (reply, { range }) => {
    if (range) reply.writeHead(206, { 'content-range': `bytes 0-0/${size}` }).end('P');
    else reply.writeHead(200, { 'content-length': size }).write('PK');
  };
  expect(await download('isLarge')).toBe('插件包超过 64MB 上限');
  expect(requests()).toEqual([PROBE, 'whole']);
});

test.each(['neverAnswers', 'stalls'])('a stop ends everything at once: %s', async (host) => {
  const stop = new AbortController();
  hosts.isStopped = (reply, question) => {
    if (question.range?.[1] === 0) return HOSTS.sound(reply, question);
    HOSTS[host as 'stalls'](reply, question);
    // Stops only when all three segments are open; neither a retry nor the whole package may
    // follow.
    if (store.open() === SEGMENTS.length) stop.abort();
  };
  expect(await download('isStopped', {}, stop.signal)).toMatch(/abort/);
  expect(requests()).toEqual([PROBE, ...SEGMENTS]);
});

test('a package of the published store comes from the first mirror that has it whole, and the next one from there', async () => {
  Object.assign(STORE, { site: store.base('isGone'), mirrors: [store.base('damages'), store.base('sound')] });
  expect(await download('isGone')).toBe('arrives');
  const tried = () => [...new Set(store.asked.map((each) => each.split(' ')[0]))];
  expect(tried()).toEqual(['isGone', 'damages', 'sound']);
  // While another source is left, a damaged package leads to that one, not to a second try in one
  // stream.
  expect(store.asked).not.toContain('damages whole');
  expect(await download('isGone')).toBe('arrives');
  // The source that worked is remembered and goes first, so the two bad hosts aren't asked again.
  expect(tried()).toEqual(['sound']);
});
