/*
 * Opens failing and slow addresses in a real browser and checks what the persona is told. Handlers
 * put into `pages` answer for the test site, and `program` is the script that starts the browser,
 * so a rewritten one counts only from the next start.
 */
import { readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { describe, expect, it } from 'vitest';
import { CHROMIUM } from '../../test/browser.ts';
import { personaBrowser, SITE } from '../../test/persona-browser.ts';

const { pages, ownAddress, folder, program, take, open, use } = personaBrowser();

describe.skipIf(!CHROMIUM)('in a browser', () => {
  it('says why an address did not open, however late the browser shows that', async () => {
    const usual = readFileSync(program, 'utf8');
    const slow = join(folder, 'slow.sh');
    writeFileSync(slow, '#!/bin/sh\nsleep 0.5\nexec "$@"\n', { mode: 0o755 });
    await take('close');
    // Renderers now start through `slow.sh`, half a second late, so the browser's error page lags
    // behind the failed request.
    writeFileSync(program, usual.replace('"$@"', `--no-zygote --renderer-cmd-prefix=${slow} "$@"`));
    pages['/cut'] = (_, reply) => void reply.destroy();
    pages['/gone'] = (_, reply) => void reply.writeHead(404).end();
    const port = new URL(ownAddress()).port;
    const reasons = {
      [`http://127.0.0.1:${port}`]: '属于运行本程序的电脑自己',
      [`https://a.localhost:${port}`]: '属于运行本程序的电脑自己',
      [`${SITE}/cut`]: '没有回答就断开了',
      [`${SITE}/gone`]: '只回了一个错误',
      [`${SITE}:22`]: '这个端口不是给网页用的',
    };
    for (const [url, reason] of Object.entries(reasons)) {
      await expect(take('goto', { url }), url).rejects.toThrow(reason);
      // A pressed link must give the same reason as `goto`.
      const seen = await open(`<a href="${url}">去</a>`);
      await expect(use(seen, '去'), `a link to ${url}`).rejects.toThrow(reason);
    }
    await take('close');
    writeFileSync(program, usual);
  });

  it('waits for an address that is slow to answer', async () => {
    // Six seconds stay below the 20 of `ANSWER_MS`, so this must not count as late.
    pages['/slow'] = (_, reply) =>
      void setTimeout(() => reply.setHeader('content-type', 'text/html').end('<p>slow</p>'), 6000);
    expect(await use(await open('<a href="/slow">去</a>'), '去')).toContain('slow');
  });
});
