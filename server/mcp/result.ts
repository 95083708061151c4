/** A tool's result as the model reads it. */
import type { CallToolResult, ContentBlock } from '@modelcontextprotocol/client';
import { cutMaterial } from '../../common/text.ts';

export function resultText({ content, structuredContent }: CallToolResult): string {
  const text = content.map(describe).filter(Boolean).join('\n\n');
  return cutMaterial(text || (structuredContent ? JSON.stringify(structuredContent, null, 1) : ''));
}

function describe(block: ContentBlock): string {
  switch (block.type) {
    case 'text':
      return block.text.trim();
    case 'image':
    case 'audio':
      return `（这里有一份${block.type === 'image' ? '图片' : '声音'}，${block.mimeType}，你看不到它的内容）`;
    case 'resource_link':
      return `${block.title ?? block.name}：${block.uri}`;
    case 'resource':
      return 'text' in block.resource ? block.resource.text : `（这里有一份文件：${block.resource.uri}）`;
  }
}
