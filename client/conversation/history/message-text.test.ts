/*
 * Checks which part of a message is shown and what markup its formulas turn into. The scene cases
 * need only `messageDisplayText`, which is a plain text replacement. The formula cases share the
 * module's typesetter, which loads once at the first formula and then stays. So the test of the
 * time before it arrives has to run ahead of the large table, whose rows wait until it is there.
 */
import { expect, test, vi } from 'vitest';
import { messageDisplayText, renderMessageText } from './message-text.ts';

// Each row holds a name, the text and what is left of it. A marker goes only when it fills its
// line, in capitals or not. The line breaks around it stay: in the last row an empty line remains
// between the two others, while in the first `trim` takes the break, since nothing stands before
// it.
test.each([
  ['a line of its own', '  <SCENE>书房</SCENE> \n你来了。', '你来了。'],
  ['within a sentence', '写成 <scene>书房</scene> 就行。', '写成 <scene>书房</scene> 就行。'],
  ['in a code block', '```\n<scene>书房</scene>\n```', '```\n<scene>书房</scene>\n```'],
  ['behind a drawn-out voice', '啊~~~\n<scene>书房</scene>\n走', '啊~~~\n\n走'],
])('a scene marker: %s', (_, text, shown) => {
  expect(messageDisplayText(text)).toBe(shown);
});

// This relies on no earlier test rendering a formula, as the typesetter can't be unloaded again.
test('a formula stands as it was written until it can be typeset', async () => {
  // This call also starts the loading. Its result is still the source with its delimiters,
  // escaped, so `<` becomes `&lt;`.
  expect(renderMessageText('设 $a<b$，\\(c\\)。')).toBe('设 $a&lt;b$，\\(c\\)。');
  // Nothing is drawn anew here, so the call is repeated until its result changes. A failed load
  // isn't tried again and would end in a timeout.
  await vi.waitFor(() => expect(renderMessageText('$x$')).toContain('<math'));
});

// Patterns with `^` and `$` fix the whole markup, others a part. A dot stops at a line break
// without the `s` flag, so `^(?!.*<math)` covers one-line texts only. The mapped rows state their
// tuple type, since an array of mixed strings and patterns would be inferred otherwise.
test.each([
  [
    'stars and underlines in a formula are no emphasis',
    '**看**：$a*b*c_{1}d_{2}$',
    /^<p class="rmd-p"><strong>看<\/strong>：<math.*<\/math><\/p>$/,
  ],
  [
    'a display formula over several lines',
    '$$\nx\n$$',
    /^<p class="rmd-p"><span class="math-display" tabindex="0"><math/,
  ],
  ['one between round brackets', '设 \\(a*b*c\\)，\\( x \\)', /^设 <math.*<\/math>，<math.*<\/math>$/],
  [
    'one between square brackets, with lines of its own',
    '由此\n\\[\n\\begin{aligned} a &= b \\\\[2pt] &= c \\end{aligned}\n\\]\n可知',
    /^<p class="rmd-p">由此<br><span class="math-display" tabindex="0"><math.*<\/math><\/span><br>可知<\/p>$/s,
  ],
  [
    'in an item and in a cell',
    '1. \\(a\\)\n\n|a|\n|-|\n|\\(|x|\\)|',
    /<li class="rmd-li"><math.*<td><math.*<\/math><\/td>/s,
  ],
  ['brackets in code and without an end are none', '`\\(a\\)` \\[b \\(c', /<code>\\\(a\\\)<\/code> \\\[b \\\(c/],
  ['nor are those of a text', '见 \\[1\\]，\\(笑\\)', /^见 \\\[1\\\]，\\\(笑\\\)$/],
  ['a wrong formula is drawn, not raised', '$\\frac{$', /temml-error/],
  [
    'and that as it was written',
    '设 \\(\\frac{1}{2\\)。',
    /^设 <span class="temml-error"[^>]*>\\\(\\frac\{1\}\{2\\\)<\/span>。$/,
  ],
  ...[
    "sed 's/\\(foo\\)/\\1bar/'",
    "sed 's/\\([a-z]*\\)\\([0-9]\\)/\\2/'",
    'grep "\\(a\\|b\\)"',
    ...['OK', 'TODO', 'Verse 1', 'a-z', 'A-Za-z0-9'].map((label) => `见 \\[${label}\\]`),
  ].map((text): [string, string, RegExp] => [`nor are patterns and labels: ${text}`, text, /^(?!.*<math)/]),
  ...[
    '\\(x\\)',
    '"\\(x\\)"',
    '\\(ABC\\)',
    '\\(\\alpha\\)',
    '\\[E=mc^2\\]',
    '\\[x\\]',
    '\\[\\sin x\\]',
    '\\[F = ma\\]',
  ].map((formula): [string, string, RegExp] => [
    `but this is one: ${formula}`,
    `设${formula}为（${formula}）`,
    /<math.*<math/s,
  ]),
  [
    'one in the address of a link stays an address',
    '[a](#$a"b$)',
    /^<p class="rmd-p"><a href="#\$a&quot;b\$" [^<]*>a<\/a><\/p>$/,
  ],
  ['a digit may follow a formula', '取$k$3次，$n$为总数', /^取<math.*<\/math>3次，<math.*<\/math>为总数$/],
  [
    'an address is a link without any markdown, too',
    '官网：https://x.y/a，<b>设$k$\n好*吗*',
    /^官网：<a href="https:\/\/x\.y\/a" [^<]*>https:\/\/x\.y\/a<\/a>，&lt;b&gt;设<math.*<\/math>\n好\*吗\*$/,
  ],
  ['code between tildes has none', '~~~\n$A$B$\n~~~', /^~~~\n\$A\$B\$\n~~~$/],
  ['an address keeps its dollars', '**看** https://x.y/?a=$b$&c', /href="(https:\/\/x\.y\/\?a=\$b\$&amp;c)" [^<]*>\1</],
  [
    'blanks stand on both sides or on none',
    '$ a $，共 $15。变量 $HOME 和 $b$',
    /^<math.*<\/math>，共 \$15。变量 \$HOME 和 <math.*<\/math>$/,
  ],
  ...[
    '变量$PATH和$HOME，${PATH}:${HOME}',
    '看好 $TSLA、$AAPL/$MSFT（$NVDA）',
    '$TSLA今天涨了，$AAPL跌到$200',
    '这个5$，那个6$。',
    '从 $ 5 涨到 $ 6',
    '$name今年$age岁',
  ].map((text): [string, string, RegExp] => [`names and prices: ${text}`, text, /^(?!.*<math)/]),
  [
    'a formula behind a name, and before a word',
    '在$HOME里有$n$个，第$n$th，$速度=路程/时间$',
    /^在\$HOME里有<math.*<\/math>个，第<math.*<\/math>th，<math.*<\/math>$/,
  ],
  ['prices are none', '一个 $5，一个 $10。', /^一个 \$5，一个 \$10。$/],
  ['a price in Chinese words ends before a formula', '票价$10，其中$n$是人数', /^票价\$10，其中<math.*<\/math>是人数$/],
  [
    'a number may begin one, and Chinese stand in its commands',
    '共$10x$，$2\\text{个}$',
    /^共<math.*<\/math>，<math.*<\/math>$/,
  ],
  ['a drawn-out voice is no code', '啊~~~ 其中$n$是人数', /^啊~~~ 其中<math.*<\/math>是人数$/],
  ['code that was cut off has none', '```sh\necho $HOME:$PATH', /echo \$HOME:\$PATH/],
  ['code has none', '```\necho $A $B\n```\n`$C$`', /echo \$A \$B.*\$C\$/],
  ['an escaped dollar opens none', '\\$a$', /^\\\$a\$$/],
  ['a mark cannot grow beyond all measure', '$\\rule{9999em}{9999em}$', /^(?!.*9999)/s],
  [
    'markup never comes through',
    '$\\href{javascript:alert(1)}{x}$<img src=x>',
    /^(?!.*(?:javascript:|<img)).*&lt;img/s,
  ],
])('%s', async (_, text, markup) => {
  // Lets a row pass when it runs alone, too. The attribute that is cut out afterwards repeats the
  // formula as written: `9999em` would be found there although the drawn mark is limited.
  await vi.waitFor(() => expect(renderMessageText('$x$')).toContain('<math'));
  // The source for copying is no markup.
  expect(renderMessageText(text).replace(/ data-source="[^"]*"/g, '')).toMatch(markup);
});
