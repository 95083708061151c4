/*
 * Writes small documents to a temporary directory and compares what `readText` gives for them, or
 * how it refuses them. The helpers build PDFs, Microsoft's archives and open documents from as
 * little markup as the reader needs, so that a test shows which elements count and which are
 * dropped. All tests go through `read`; `textOf` cuts off the advice where the text alone matters.
 * The last tests are about limits: hostile input, time, and the copy of a long text. Files share
 * one directory and mostly one name, so a later `read` overwrites what an earlier one wrote.
 */
import { mkdtemp, readFile, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, expect, test } from 'vitest';
import { zip } from '../../../../store/zip.ts';
import { readText } from '../read.ts';

const home = await mkdtemp(join(tmpdir(), 'ostrel-documents-'));
afterAll(() => rm(home, { recursive: true }));
const grounds = { home, workspace: join(home, 'work'), dataDir: join(home, 'data'), programDir: join(home, 'program') };

/**
 * The content goes through a real file, as the reader works on a file handle and judges by the
 * first bytes. The default name has no extension, so it gives no hint of the format. A refused
 * document makes this reject, which the tests of refusals rely on.
 */
async function read(content: string | Uint8Array, name = '文件', isSecret = false): Promise<string> {
  const path = join(home, name);
  await writeFile(path, content);
  const found = await readText(path, grounds, () => isSecret);
  return `${found.content}\n\n${found.advice}`;
}
/** Without the note below it. */
const textOf = async (content: string | Uint8Array) => (await read(content)).replace(/\n\n（以上是文档.*$/, '');

/**
 * Id and target are the same, so markup can name a part by its path, as in `r:id="b.xml"`. The
 * reader keeps what follows the last slash of a type, so `x/header` becomes `header`.
 */
const relations = (targets: Record<string, string>) =>
  Object.entries(targets).map(([type, target]) => `<Relationship Id="${target}" Type="x/${type}" Target="${target}"/>`);

/** A document of Microsoft's. Its first part is the one with which programs begin. */
function microsoft(parts: Record<string, string>, targets: Record<string, string> = {}) {
  // Object keys keep the order in which they are written, so callers have to put the main part
  // first. The archive's own relations point to it, and `targets` become the relations of that
  // part.
  const [main] = Object.keys(parts);
  const related = relations(targets).join('');
  return zip({
    ...parts,
    '_rels/.rels': relations({ officeDocument: main! }).join(''),
    [`_rels/${main}.rels`]: related,
  });
}

/**
 * The 年 belongs to a style and isn't on the page. It is in each open document built here, so a
 * reader that let it through would fail wherever a whole text is compared.
 */
const openDocument = (kind: string, content: string) =>
  zip({
    'META-INF/manifest.xml': `<m:file-entry m:full-path="/" m:media-type="application/vnd.oasis.opendocument.${kind}"/>`,
    'content.xml': `<office:automatic-styles><number:text>年</number:text></office:automatic-styles>${content}`,
  });

/** `filled`: what stands in a field of a form. */
const pdf = (text: string, more = '', filled = '') => `%PDF-1.4
1 0 obj <</Type/Catalog/Pages 2 0 R>> endobj
2 0 obj <</Type/Pages/Count 1/Kids[3 0 R]>> endobj
3 0 obj <</Type/Page/Parent 2 0 R/MediaBox[0 0 600 800]/Resources<</Font<</F 4 0 R>>>>/Contents 6 0 R/Annots[7 0 R]>> endobj
4 0 obj <</Type/Font/Subtype/Type0/BaseFont/STSong-Light/Encoding/UniGB-UCS2-H/DescendantFonts[5 0 R]>> endobj
5 0 obj <</Type/Font/Subtype/CIDFontType0/BaseFont/STSong-Light
  /CIDSystemInfo<</Registry(Adobe)/Ordering(GB1)/Supplement 0>>>> endobj
6 0 obj <</Length ${text.length}>> stream
${text}
endstream endobj
7 0 obj <</Type/Annot/Subtype/Widget/F 4/Rect[0 0 600 800]/AP<</N 8 0 R>>>> endobj
8 0 obj <</Type/XObject/Subtype/Form/BBox[0 0 600 800]/Resources<</Font<</F 4 0 R>>>>/Length ${filled.length}>> stream
${filled}
endstream endobj
trailer <</Root 1 0 R${more}>>`;

// The text is in UCS-2 codes, four hex digits to a character: 901A 77E5 is 通知. 张三 isn't in the
// page's own content but in the appearance of a form field, and gets into the text when `fillIn`
// flattens the page.
test('a PDF is read with what is filled in, also where its Chinese font isn’t in it', async () => {
  const words = (hex: string, height: number) => `BT /F 12 Tf 50 ${height} Td <${hex}> Tj ET`;
  expect(await textOf(pdf(words('901A77E5', 700) + words('5973', 650), '', words('5F204E09', 600)))).toBe(
    '【第 1 页】\n通知\n女\n张三',
  );
});

test('what can’t be read says so, and what the user can do', async () => {
  // Zeros are no valid password entries, so opening without a password fails and the PDF counts as
  // locked.
  const id = '0'.repeat(32);
  const lock = `/ID[<${id}><${id}>]/Encrypt<</Filter/Standard/V 1/R 2/O<${id.repeat(2)}>/U<${id.repeat(2)}>/P -4>>`;
  const sheet = openDocument('spreadsheet', '');
  const entry = '<m:file-entry m:full-path="/" m:media-type="application/vnd.oasis.opendocument.text"/>';
  // A rectangle alone leaves the page without letters. The locked archive is refused after its
  // manifest, before `content.xml` is looked at. The sheet with overwritten bytes still begins
  // like a zip, so it is taken for an office document and fails later. An intact zip that is
  // neither kind of document isn't damaged, just no text. The code is also the assertion's
  // message, to tell which case failed.
  for (const [content, code] of [
    [pdf('0 0 99 99 re f'), 'WITHOUT_TEXT'],
    [pdf('', lock), 'LOCKED'],
    [Buffer.from('\xd0\xcf\x11\xe0\0E\0n\0c\0r\0y\0p\0t\0e\0d\0P\0a\0c\0k\0a\0g\0e\0', 'latin1'), 'LOCKED'],
    [zip({ 'META-INF/manifest.xml': `${entry}<m:encryption-data/>`, 'content.xml': '\x07' }), 'LOCKED'],
    ['%PDF-1.4 and no more', 'DAMAGED'],
    [Buffer.from(sheet).fill(7, 40, 60), 'DAMAGED'],
    [zip({ 'a.txt': 'a' }), 'NOT_TEXT'],
  ] as const)
    await expect(read(content), code).rejects.toMatchObject({ body: { code, advice: expect.any(String) } });
});

test('of a text document, she reads what its reader sees', async () => {
  // Several elements here must leave no trace: the tab stop in `w:tabs`, which isn't a tab
  // character, the line break inside the deletion, and the number in `posOffset`. `numId` 1 gives
  // the bullet, F0FE the ticked box, and the empty cell stays as a gap between two bars.
  const word = `<w:document><w:p><w:pPr><w:tabs><w:tab w:val="left"/></w:tabs><w:numPr><w:numId w:val="1"/></w:numPr></w:pPr>
    <w:r><w:t>今&#26085;</w:t><w:tab/><w:t xml:space="preserve"> A&amp;B</w:t></w:r>
    <w:hyperlink r:id="https://a.example/b"><w:t>这里</w:t></w:hyperlink><w:del><w:r><w:delText>旧</w:delText><w:br/></w:r></w:del><w:ins><w:r><w:t>新</w:t></w:r></w:ins>
    <w:r><w:sym w:font="Wingdings" w:char="F0FE"/><w:commentReference w:id="1"/><w:footnoteReference w:id="2"/><wp:posOffset>99</wp:posOffset></w:r></w:p>
    <w:tbl><w:tr><w:tc><w:p><w:r><w:t>甲</w:t></w:r></w:p><w:p><w:r><w:t>乙</w:t></w:r></w:p></w:tc><w:tc><w:p/></w:tc>
    <w:tc><w:p><w:r><w:t>丙</w:t></w:r></w:p></w:tc></w:tr></w:tbl></w:document>`;
  const comments = '<w:comment w:id="1"><w:p><w:t>改</w:t></w:p></w:comment>';
  // Footnote 0 has no text, so it must not appear as a bare label.
  const notes = '<w:footnote w:id="0"><w:p/></w:footnote><w:footnote w:id="2"><w:p><w:t>见后</w:t></w:p></w:footnote>';
  const parts = {
    'main.xml': word,
    'notes.xml': notes,
    'comments.xml': comments,
    'top.xml': '<w:p><w:t>编号</w:t></w:p>',
  };
  const targets = {
    hyperlink: 'https://a.example/b',
    header: 'top.xml',
    footnotes: 'notes.xml',
    comments: 'comments.xml',
  };
  // The header comes first, though it is the last of the parts. Footnotes and comments follow the
  // body after a blank line, in the reader's order, not in that of the relations.
  expect(await textOf(microsoft(parts, targets))).toBe(
    '编号\n• 今日\t A&B这里（https://a.example/b）新☑［批注1］［脚注2］\n甲 乙 |  | 丙\n\n［脚注2］见后\n［批注1］改',
  );

  const open = `<text:tracked-changes><text:p>旧</text:p></text:tracked-changes><text:h>今&#x65E5;</text:h>
    <text:p>A<text:s text:c="2"/>B<text:note><text:note-citation>1</text:note-citation><text:p>见后</text:p></text:note></text:p>`;
  // In open documents the text of any element counts, so the line breaks and indents of the
  // literal have to go first. `text:c="2"` gives the two spaces between A and B.
  expect(await textOf(openDocument('text', open.replaceAll(/\n */g, '')))).toBe('今日\nA  B（注：见后）');
});

test('slides come in the order in which they are shown', async () => {
  const slide = (text: string) => `<a:p><a:r><a:t>${text}</a:t></a:r></a:p>`;
  // The list names b.xml before a.xml, against both the alphabet and the order of the relations,
  // so just the list can give the expected result. The keys `slide` and `x/slide` differ because
  // an object can't hold one twice; both are read as type `slide`.
  const list = '<p:sldId id="256" r:id="b.xml"/><p:sldId id="257" r:id="a.xml"/>';
  const parts = { 'main.xml': list, 'a.xml': slide('完'), 'b.xml': slide('开始') };
  expect(await textOf(microsoft(parts, { slide: 'a.xml', 'x/slide': 'b.xml' }))).toBe(
    '【第 1 页】\n开始\n\n【第 2 页】\n完',
  );
});

// Day 46026 is 2026-01-04 counted from 1900. Counted from 1904 it falls 1462 days later, on
// 2030-01-05.
test.for([
  ['', '2026-01-04'],
  ['<workbookPr date1904="1"/>', '2030-01-05'],
])('cells keep their rows and columns, and show what Excel shows (%s)', async ([settings, day]) => {
  // B1 is missing, so two commas follow 张三. D2 is 1.333… days, shown as 32:00. D9 has a formula
  // without a value and shows the formula, while F9 has the type `str`, so its empty value is a
  // real result and stays empty. Rows 3 to 8 shrink to one blank line, and the empty row 99 leaves
  // nothing.
  const sheet = `<row r="1"><c r="A1" t="s"><v>0</v></c><c r="C1" t="inlineStr"><is><t>李,四</t></is></c></row>
    <row r="2"><c r="A2" s="1"><v>46026</v></c><c r="B2" s="2"><v>0.857</v></c><c r="C2" t="b"><v>1</v></c>
      <c r="D2" s="3"><v>1.333333333333333</v></c><c r="E2"><v>0.30000000000000004</v></c><c r="F2" s="4"><v>46026</v></c></row>
    <row r="9"><c r="B9" t="str"><f>A1</f><v>好</v></c><c r="D9"><f>1+1</f></c><c r="F9" t="str"><f>IF(A1="","")</f><v></v></c></row><row r="99"/>`;
  // A cell's `s` counts the entries of `cellXfs` from 0, so `s="2"` is format 165, a percentage.
  // If the entry in `cellStyleXfs` were counted too, each style would be off by one. The second
  // format 164, in `dxfs`, must not replace the first, or A2 would become a percentage.
  const styles = `<numFmt numFmtId="164" formatCode="[Red]yyyy&quot;h&quot;"/><numFmt numFmtId="165" formatCode="0.0%"/>
    <numFmt numFmtId="166" formatCode="[$-804]aaaa"/>
    <cellStyleXfs><xf numFmtId="9"/></cellStyleXfs>
    <cellXfs><xf numFmtId="0"/><xf numFmtId="164"/><xf numFmtId="165"/><xf numFmtId="46"/><xf numFmtId="166"/></cellXfs>
    <dxfs><numFmt numFmtId="164" formatCode="0%"/></dxfs>`;
  const shared = '<x:si><x:t>张三_x000D_</x:t><x:rPh><x:t>zhang</x:t></x:rPh></x:si>';
  // A path with a leading slash starts at the archive's root, so `/s.xml` is the part `s.xml`.
  const main = `<workbook>${settings}<sheets><sheet name="名单" sheetId="1" r:id="/s.xml"/></sheets></workbook>`;
  const workbook = microsoft(
    {
      'main.xml': main,
      's.xml': sheet,
      '_rels/s.xml.rels': relations({ comments: 'c.xml' }).join(''),
      'c.xml': '<comment ref="B9"><text><t>含税</t></text></comment>',
      'styles.xml': styles,
      'shared.xml': shared,
    },
    { worksheet: '/s.xml', styles: 'styles.xml', sharedStrings: 'shared.xml' },
  );
  expect(await textOf(workbook)).toBe(
    `【名单】\n张三,,"李,四"\n${day},85.7%,TRUE,32:00,0.3,${day}\n\n,好,,=1+1\n［批注 B9］含税`,
  );
});

test('repeated cells of an open spreadsheet are there as often, and its empty ends are not', async () => {
  const cell = (text: string, attributes = '') =>
    `<table:table-cell ${attributes}>${text && `<text:p>${text}</text:p>`}</table:table-cell>`;
  // With the four cells before it, this fills the first row to 16384 columns. Written out, such
  // ends would bury the text in commas.
  const rest = cell('', 'table:number-columns-repeated="16380"');
  // The number is taken from its value, 1234.5, not from the shown 1,234.5, and the date likewise
  // from its attribute. The two empty cells stay, because a filled one follows them.
  const content = `<table:table table:name="表"><table:table-row>${cell('甲')}${cell('', 'table:number-columns-repeated="2"')}
    ${cell('1,234.5', 'office:value-type="float" office:value="1234.5"')}${rest}</table:table-row>
    <table:table-row table:number-rows-repeated="2">${cell('一月四日', 'office:date-value="2026-01-04"')}
    ${cell('好', 'table:number-columns-repeated="2"')}${rest}</table:table-row>
    <table:table-row table:number-rows-repeated="1048573">${rest}</table:table-row></table:table>`;
  expect(await textOf(openDocument('spreadsheet', content.replaceAll(/\n */g, '')))).toBe(
    '【表】\n甲,,,1234.5\n2026-01-04,好,好\n2026-01-04,好,好',
  );
});

test('a file of a few bytes fills neither memory nor time', async () => {
  const rows = '<t:table-row t:number-rows-repeated="1048576"><t:table-cell><t:p>好</t:p></t:table-cell></t:table-row>';
  const started = Date.now();
  // A million nested paragraphs and a single text of 20 million characters are both refused, not
  // cut.
  for (const content of ['<text:p>'.repeat(1_000_000), `<text:p>${'好'.repeat(20_000_000)}`])
    await expect(read(openDocument('text', content))).rejects.toMatchObject({ body: { code: 'DAMAGED' } });
  // Four million unfinished tags just have to be got through in time; the result isn't compared.
  await read(openDocument('text', `<text:p>${'<a "'.repeat(4_000_000)}`));
  const [, copy] = /都在 (.+\.txt)，/.exec(await read(openDocument('spreadsheet', rows.repeat(1000))))!;
  // Each row gives two characters, 好 and a line break, so the limit of 10,000,000 falls right
  // after a row. The last two characters before it are followed by the note that the rest wasn't
  // read.
  expect((await readFile(copy!, 'utf8')).slice(10_000_000 - 2)).toBe('好\n\n\n（太长，后面的没有读。）');
  expect(Date.now() - started).toBeLessThan(30_000);
});

test('of a long document, the whole text lies in her workspace, unless it is a secret', async () => {
  const text = '好'.repeat(60_000);
  const document = openDocument('text', `<text:p>${text}</text:p>`);
  const [, copy] = /读出来的 60000 个字符都在 (.+\/通知\.odt-全文\.txt)，/.exec(await read(document, '通知.odt'))!;
  expect(await readFile(copy!, 'utf8')).toBe(text);
  // A secret is cut after 50000 characters, and the advice must not mention a copy.
  expect(await read(document, '通知.odt', true)).toMatch(/^好{50000}\n\n（没有读完：(?!.*副本)/);
});
