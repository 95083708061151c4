/**
 * What an element becomes, if anything. `text` is what it holds; `attribute` finds one by its name, or a pattern for that.
 */
type Rule = (text: string, attribute: (name: string) => string | undefined) => string | void;

/** Rules by the elements' names, without prefixes. An element without one becomes what it holds. */
export type Rules = Record<string, Rule>;

// More than any program writes.
const DEEPEST = 1000;
const LONGEST_PIECE = 2 ** 24;

const TAG_OR_TEXT = /<[!?][^>]*>|<(\/?)(?:[\w.-]+:)?([\w.-]+)([^"'<>]*(?:(?:"[^"<]*"|'[^'<]*')[^"'<>]*)*)>|([^<]+)/g;

/**
 * Turns XML into text, element by element, from the inside out. Only what stands right in `lettered` elements counts as
 * text. Beyond `mostCharacters`, it stops.
 */
export async function xmlToText(
  xml: AsyncIterable<string>,
  rules: Rules,
  lettered: RegExp,
  mostCharacters = Infinity,
): Promise<string> {
  const open = [{ name: '', attributes: '', text: '' }];
  let length = 0;
  const add = (text: string) => {
    open.at(-1)!.text += text;
    length += text.length;
  };
  const close = () => {
    const { name, attributes, text } = open.pop()!;
    length -= text.length;
    add(Object.hasOwn(rules, name) ? (rules[name]!(text, (key) => attributeIn(attributes, key)) ?? '') : text);
  };
  for await (const piece of wholeTags(xml)) {
    for (const [, end, name, attributes = '', text] of piece.matchAll(TAG_OR_TEXT)) {
      if (text && lettered.test(open.at(-1)!.name)) add(decoded(text));
      if (!name) continue;
      if (!end) open.push({ name, attributes, text: '' });
      if ((end || attributes.endsWith('/')) && open.length > 1) close();
      if (open.length > DEEPEST) throw new Error('XML is nested too deeply');
      // A few letters of a spreadsheet may stand for millions.
      if (length > mostCharacters) break;
    }
    if (length > mostCharacters) break;
  }
  while (open.length > 1) close();
  return open[0]!.text;
}

/** The pieces of a file, none of which ends within a tag. */
async function* wholeTags(xml: AsyncIterable<string>) {
  let rest = '';
  for await (const piece of xml) {
    const end = piece.lastIndexOf('<');
    if (end >= 0) yield rest + piece.slice(0, end);
    rest = end >= 0 ? piece.slice(end) : rest + piece;
    if (rest.length > LONGEST_PIECE) throw new Error('XML has no more tags');
  }
  yield rest;
}

function attributeIn(attributes: string, name: string): string | undefined {
  const [, , value] = new RegExp(`(?:^|[\\s:])${name}\\s*=\\s*(["'])(.*?)\\1`, 's').exec(attributes) ?? [];
  return value && decoded(value);
}

const NAMED: Record<string, string> = { amp: '&', lt: '<', gt: '>', quot: '"', apos: "'" };

const decoded = (text: string) =>
  text.replaceAll(/&(?:#x([\da-f]+)|#(\d+)|(\w+));/gi, (all, hex?: string, decimal?: string, name?: string) =>
    name ? (NAMED[name] ?? all) : String.fromCodePoint(hex ? parseInt(hex, 16) : Number(decimal)),
  );
