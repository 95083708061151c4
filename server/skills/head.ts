import { isRecord } from '../../common/json.ts';

/** What a skill says about itself, in the YAML at the beginning of its file. Empty where it says nothing. */
export async function readHead(text: string): Promise<{ name: string; description: string }> {
  const head = /^\uFEFF?---\r?\n(.*?)\r?\n---/s.exec(text)?.[1] ?? '';
  const given = await parsed(head);
  const line = (name: string) =>
    String(given[name] ?? '')
      .replace(/\s+/g, ' ')
      .trim();
  return { name: line('name'), description: line('description') };
}

async function parsed(head: string): Promise<Record<string, unknown>> {
  const { parse } = await import('yaml');
  try {
    const value = parse(head);
    return isRecord(value) ? value : {};
  } catch {
    // Many have a colon in their description, which would need quotation marks.
    return Object.fromEntries([...head.matchAll(/^(\w+):[ \t]*(.*)$/gm)].map(([, name, value]) => [name, value]));
  }
}
