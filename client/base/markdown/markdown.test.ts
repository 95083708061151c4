/*
 * Compares the renderer's HTML with the expected text character by character, so that a changed
 * class or order of attributes fails a case as surely as lost escaping. Two tables of named cases
 * feed `inline` and `render`. The tests behind them cover the choice between plain text and
 * markdown, the outline, the counts, and the time that long input takes. No case relies on the
 * result of another.
 */
import { expect, test } from 'vitest';
import { OstrelReadme } from './index.ts';

/**
 * The methods can be taken off their object because none of them uses `this`: `renderChat` calls
 * `OstrelReadme.render` by its name.
 */
const { render, inline, renderChat, outline, stats, escapeHtml } = OstrelReadme;
/**
 * Repeats the anchor that the renderer writes, but escapes nothing: a case with `&` or a quotation
 * mark in its address must pass `&amp;` or `&quot;` itself.
 */
const link = (address: string, label = address) =>
  `<a href="${address}" target="_blank" rel="noopener noreferrer">${label}</a>`;

test.each([
  [
    'emphasis in all its forms',
    '**a** __b__ *c* ~~d~~ ***e***',
    '<strong>a</strong> <strong>b</strong> <em>c</em> <del>d</del> <em><strong>e</strong></em>',
  ],
  ['an asterisk that multiplies', '2 * 3 * 4', '2 * 3 * 4'],
  ['one without blanks', '3*12=36，5*8=40，2**10，2**3', '3*12=36，5*8=40，2**10，2**3'],
  ['one within emphasis', '**共3*12元** *和5*8*', '<strong>共3*12元</strong> <em>和5*8</em>'],
  [
    'a mark with a blank on its inner side',
    '很开心~~ 真的~~ ** 是 ** __ a__ *b *',
    '很开心~~ 真的~~ ** 是 ** __ a__ *b *',
  ],
  ['a mark right beside Chinese', '**注意：**内容', '<strong>注意：</strong>内容'],
  ['code that stays as it is', '`**a** <b> https://x.y`', '<code>**a** &lt;b&gt; https://x.y</code>'],
  [
    'a written link with a styled label',
    '[**看** `这里`](https://x.y/?a=1&b=2)',
    link('https://x.y/?a=1&amp;b=2', '<strong>看</strong> <code>这里</code>'),
  ],
  ['an address that holds marks of emphasis', 'https://x.y/__init__/*a*b', link('https://x.y/__init__/*a*b')],
  ['an address as the label of another', '[https://a.b](https://c.d)', link('https://c.d', 'https://a.b')],
  [
    'an address at the end of a strong sentence',
    '**见 https://x.y/a**, ok',
    `<strong>见 ${link('https://x.y/a')}</strong>, ok`,
  ],
  [
    'addresses in a Chinese sentence',
    '见 https://x.y/a。还有（https://x.y），',
    `见 ${link('https://x.y/a')}。还有（${link('https://x.y')}），`,
  ],
  [
    'an address that a sentence follows, and one within it',
    'https://www.baidu.com搜索，官网：https://x.y/雾港 见https://a.b:80(这里)',
    `${link('https://www.baidu.com')}搜索，官网：${link('https://x.y/雾港')} 见${link('https://a.b:80')}(这里)`,
  ],
  [
    'hosts in other scripts',
    'https://例子.中国/a https://www.例子.中国 https://münchen.de http://[::1]:80/a',
    ['https://例子.中国/a', 'https://www.例子.中国', 'https://münchen.de', 'http://[::1]:80/a']
      .map((each) => link(each))
      .join(' '),
  ],
  ['an address within a word', 'xhttps://x.y', 'xhttps://x.y'],
  ...['"', '>', '<b>', '&', '& b', '」', '】', '”', '……', '——这里', ']', "'", '?"', '&。'].map(
    (rest): [string, string, string] => [
      `an address before ${rest}`,
      `见 https://x.y/?a=1&b=2${rest}`,
      `见 ${link('https://x.y/?a=1&amp;b=2')}${escapeHtml(rest)}`,
    ],
  ),
  ['addresses that run code or lead nowhere', '[a](javascript:alert) [b](data:text/html,x) [c](docs/a.md)', 'a b c'],
  [
    'brackets in an address',
    '（见 [雾港](https://x.y/雾港_(城市))）',
    `（见 ${link('https://x.y/雾港_(城市)', '雾港')}）`,
  ],
  ['a bare address in brackets that holds some', '(https://x.y/a_(b))', `(${link('https://x.y/a_(b)')})`],
  ['square brackets in an address', '[见 https://x.y/?a[]=1]', `[见 ${link('https://x.y/?a[]=1')}]`],
  ['a bracket before a link', '[注] [a](#b)', `[注] ${link('#b', 'a')}`],
  ['markup in the text', '<img src=x onerror="alert(1)">', '&lt;img src=x onerror=&quot;alert(1)&quot;&gt;'],
  ['quotes in an address', '[a](https://x.y/"onmouseover="b)', link('https://x.y/&quot;onmouseover=&quot;b', 'a')],
  ['a mark of our own in the text', '`a` \x000\x00 \x001\x00', '<code>a</code> 0 1'],
])('within a line: %s', (_, text, markup) => {
  // In the rows made from a list of endings, what follows the address must stay outside the link
  // and still be escaped. With `&。` the address ends at `b=2`, since `&` can't be its last
  // character.
  expect(inline(text)).toBe(markup);
});

// Numbers of a list are written only where counting wouldn't give them: for 10, 9, 10 the list
// starts at 10, the 9 gets a `value` since 11 was due, and the last 10 needs none. In a table,
// missing cells are filled up and surplus ones dropped, but a line without a bar ends it, and even
// a line with bars behind that belongs to the paragraph.
test.each([
  [
    'headings',
    '# a\n### b ##\n#c',
    '<h2 class="rmd-h rmd-h1">a</h2>\n<h3 class="rmd-h rmd-h3">b</h3>\n<p class="rmd-p">#c</p>',
  ],
  [
    'lines as other programs end them',
    '# a\u2028- b\r- c',
    '<h2 class="rmd-h rmd-h1">a</h2>\n<ul class="rmd-list"><li class="rmd-li">b</li><li class="rmd-li">c</li></ul>',
  ],
  [
    'code with a label',
    '```c++\n**a** <\n```\nb',
    '<div class="rmd-code"><span class="rmd-code-lang">c++</span><pre tabindex="0"><code>**a** &lt;</code></pre></div>\n<p class="rmd-p">b</p>',
  ],
  [
    'code with more words, closed by as many marks',
    '````js title=a\n```\n````\nb',
    '<div class="rmd-code"><span class="rmd-code-lang">js</span><pre tabindex="0"><code>```</code></pre></div>\n<p class="rmd-p">b</p>',
  ],
  [
    'a label with a sign',
    '```c#\na\n```\nb',
    '<div class="rmd-code"><span class="rmd-code-lang">c#</span><pre tabindex="0"><code>a</code></pre></div>\n<p class="rmd-p">b</p>',
  ],
  ['a voice that is drawn out', '~~~好呀\n走', '<p class="rmd-p">~~~好呀<br>走</p>'],
  [
    'a fence that only its own kind closes, or nothing',
    '~~~\na\n```\n',
    '<div class="rmd-code"><pre tabindex="0"><code>a\n```\n</code></pre></div>',
  ],
  [
    'lists that follow each other',
    '- a\n  - b\n3. c',
    '<ul class="rmd-list"><li class="rmd-li">a</li><li class="rmd-li">b</li></ul>\n<ol class="rmd-list" start="3"><li class="rmd-li">c</li></ol>',
  ],
  [
    'a task',
    '- [x] a',
    '<ul class="rmd-list"><li class="rmd-li rmd-task is-done"><span class="rmd-check" aria-hidden="true">✓</span><span>a</span></li></ul>',
  ],
  [
    'a table with missing and surplus cells',
    'a|b\n--|--\n1\n|1|2|3|',
    '<div class="rmd-table-wrap" tabindex="0"><table class="rmd-table"><thead><tr><th>a</th><th>b</th></tr></thead><tbody></tbody></table></div>\n<p class="rmd-p">1<br>|1|2|3|</p>',
  ],
  [
    'a table',
    'a|b\n--|:--:\n|1|\n1|2|3',
    '<div class="rmd-table-wrap" tabindex="0"><table class="rmd-table"><thead><tr><th>a</th><th>b</th></tr></thead><tbody><tr><td>1</td><td></td></tr><tr><td>1</td><td>2</td></tr></tbody></table></div>',
  ],
  [
    'a table with one dash a column, and none',
    '|a|\n|-|\n\na|b\n-',
    '<div class="rmd-table-wrap" tabindex="0"><table class="rmd-table"><thead><tr><th>a</th></tr></thead><tbody></tbody></table></div>\n<p class="rmd-p">a|b<br>-</p>',
  ],
  [
    'breaks in cells, and bars in their code',
    'a<br>|b\n-|-\n**1<BR/>2**<br />`<br>`|`x|y \\| z`',
    '<div class="rmd-table-wrap" tabindex="0"><table class="rmd-table"><thead><tr><th>a<br></th><th>b</th></tr></thead><tbody><tr><td><strong>1<br>2</strong><br><code>&lt;br&gt;</code></td><td><code>x|y | z</code></td></tr></tbody></table></div>',
  ],
  [
    'numbers that were written',
    '10. a\n9. b\n10. c\n\n1. a\n1. b\n\n99. a\n100. b',
    '<ol class="rmd-list" start="10"><li class="rmd-li">a</li><li class="rmd-li" value="9">b</li><li class="rmd-li">c</li></ol>\n<ol class="rmd-list"><li class="rmd-li">a</li><li class="rmd-li">b</li></ol>\n<ol class="rmd-list is-long" start="99"><li class="rmd-li">a</li><li class="rmd-li">b</li></ol>',
  ],
  ['years, which begin sentences', '1998. 出生\n1999. 搬家', '<p class="rmd-p">1998. 出生<br>1999. 搬家</p>'],
  ['a quote', '>\n> a\n>> b', '<blockquote class="rmd-quote"><br> a &gt; b</blockquote>'],
  [
    'a paragraph and what ends it',
    'a\r\n  b\n- - -\nc\n\nd',
    '<p class="rmd-p">a<br>  b</p>\n<hr class="rmd-hr">\n<p class="rmd-p">c</p>\n<p class="rmd-p">d</p>',
  ],
])('blocks: %s', (_, text, markup) => {
  expect(render(text)).toBe(markup);
});

test('chat messages without markdown stay plain text', () => {
  // `>` counts as a mark only with a blank behind it, and stars around words only in pairs, so
  // this text is merely escaped: its address gets no link.
  expect(renderChat('走吧。\n*笑* https://x.y\n>_<')).toBe('走吧。\n*笑* https://x.y\n&gt;_&lt;');
  expect(renderChat('走吧，**现在**。')).toBe('<p class="rmd-p">走吧，<strong>现在</strong>。</p>');
});

test('the outline ignores headings in code, and the statistics count characters and words', () => {
  // Levels 1 and 4 are left out. `## c` is skipped because `outline` jumps from the opening fence
  // to the end that `readFence` gives.
  expect(outline('# a\n## b ##\n```\n## c\n```\n### d\n#### e')).toEqual([
    { level: 2, text: 'b' },
    { level: 3, text: 'd' },
  ]);
  // Two ideographs and one word make 3. `\w` matches no Chinese, so nothing is counted twice.
  expect(stats('你好 hello')).toEqual({ lines: 1, chars: 8, reading: 3 });
  expect(stats('')).toEqual({ lines: 0, chars: 0, reading: 0 });
});

// Each text has a line that begins with a mark, or `renderChat` would only escape it and the
// slower steps would never run.
test('malicious texts do not take long', () => {
  // CPU time, since a busy machine doesn't change it much.
  const start = process.cpuUsage();
  renderChat(`- ${' '.repeat(100_000)}x\u2028x`);
  renderChat(`\`\`\`${'x'.repeat(100_000)}\``);
  for (const piece of [
    '[',
    '](',
    '**',
    '`',
    '# ',
    '>',
    '- ',
    '|',
    '\n',
    ' ',
    '``` ',
    '~',
    '__',
    '< ',
    '1*1',
    '**1*1',
    '*a ',
    '~~ a',
    'https://',
    'https://a。',
    '`|',
    '&lt;br',
    '<br ',
    '1. ',
  ]) {
    renderChat(`${piece.repeat(10_000)}\n--|--\n${'|\n'.repeat(10_000)}`);
    renderChat(`**a**\n- ${piece.repeat(20_000)}x!\n#  x${piece.repeat(20_000)}x`);
  }
  // `user` is in microseconds, so the limit is three seconds for all 50 calls together: two single
  // ones, and two for each of the 24 pieces.
  expect(process.cpuUsage(start).user / 1000).toBeLessThan(3000);
});
