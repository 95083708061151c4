/** The longest head of a skill. A longer one counts as none. */
export const MAX_HEAD_BYTES = 8 * 1024;

const HEAD = /^---[ \t]*\r?\n(.*?\n)??---[ \t]*(\r?\n|$)/s;

/**
 * What a skill says about itself, in the YAML at the beginning of its file. Empty where it says nothing. Only these two
 * fields are read, each by itself: every page asks for all skills when it opens, and many heads aren't valid as a whole.
 */
export function readHead(file: Uint8Array): { name: string; description: string } {
  const head = HEAD.exec(new TextDecoder().decode(file.subarray(0, MAX_HEAD_BYTES)))?.[1] ?? '';
  return { name: readField(head, 'name'), description: readField(head, 'description') };
}

const inOneLine = (text: string) => text.replace(/[\s\p{Cc}]+/gu, ' ').trim();

/** One field of the head, in one line, in which all that YAML does with line breaks comes to the same. */
function readField(head: string, name: string): string {
  const [, written = ''] = new RegExp(`^${name}:((?:.*\\r?\\n)(?:[ \\t].*\\r?\\n|\\r?\\n)*)`, 'm').exec(head) ?? [];
  // After ">" or "|", quotation marks are part of the text.
  const block = /^[ \t]*[>|][-+\d]*[ \t]*(?:#.*)?\r?\n/.exec(written)?.[0];
  const text = inOneLine(written.slice(block?.length));
  return block ? text : inOneLine(unquote(text));
}

/**
 * The text that a YAML value stands for. Without quotation marks that is the value itself, also with a colon, which
 * many forget to quote.
 */
function unquote(text: string): string {
  const [, double, single] = /^(?:"((?:[^"\\]|\\.)*)"|'((?:[^']|'')*)')(?: #.*)?$/.exec(text) ?? [];
  if (single !== undefined) return single.replaceAll("''", "'");
  if (double === undefined) return text.replace(/(^| )#.*$/, '');
  return double.replace(/\\(?:u([\da-f]{4})|(.))/gi, (_, code, char) =>
    code ? String.fromCharCode(parseInt(code, 16)) : 'nrt'.includes(char) ? ' ' : char,
  );
}
