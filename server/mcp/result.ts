/** A tool's result as the model reads it. The page marks it as material. */
import * as v from 'valibot';
import { isRecord } from '../../common/json.ts';
import { cutMaterial } from '../../common/text.ts';
import { withoutKeys } from './secrets.ts';

/** A tool's result, with as few demands as possible: the model may make sense of anything. */
export const ToolResult = v.object({
  content: v.fallback(v.array(v.unknown()), []),
  structuredContent: v.optional(v.unknown()),
  isError: v.fallback(v.boolean(), false),
});

/** `secrets` are those of the server's configuration, which it may quote. */
export function resultText(
  { content, structuredContent }: v.InferOutput<typeof ToolResult>,
  secrets: readonly string[],
): string {
  const said = content.map(describe).filter(Boolean).join('\n\n');
  // Servers repeat in `structuredContent` what they say.
  const text = said || (structuredContent === undefined ? '' : JSON.stringify(structuredContent));
  return cutMaterial(withoutKeys(text, secrets));
}

function describe(block: unknown): string {
  const { type, text, mimeType, title, name, uri, resource } = isRecord(block) ? block : {};
  switch (type) {
    case 'text':
      return String(text ?? '').trim();
    case 'image':
      return `（这里有一张图片，${mimeType}，你看不到它的内容）`;
    case 'audio':
      return `（这里有一段声音，${mimeType}，你听不到它的内容）`;
    case 'resource_link':
      return `${title ?? name}：${uri}`;
    case 'resource':
      return String(resource?.text ?? `（这里有一份文件：${resource?.uri}，你看不到它的内容）`);
    default:
      return type ? `（这里有一份「${type}」，你看不到它的内容）` : '';
  }
}
