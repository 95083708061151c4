import type { Client, RequestOptions } from '@modelcontextprotocol/client';
import * as v from 'valibot';
import type { McpTool } from '../../common/protocol/mcp.ts';
import { cutMaterial } from '../../common/text.ts';
import { acceptable } from './schema.ts';

/** The most pages of a list of tools: a server that never stops counting would otherwise be asked for good. */
const MAX_PAGES = 100;

/** One page of the list. The library's own schema refuses the whole list because of one tool that isn't quite right. */
const Page = v.object({ tools: v.array(v.unknown()), nextCursor: v.nullish(v.string()) });
const Tool = v.object({
  name: v.pipe(v.string(), v.minLength(1)),
  description: v.fallback(v.string(), ''),
  inputSchema: v.optional(v.unknown()),
});

/** All tools that a server has. */
export async function listTools(client: Client, limits: RequestOptions): Promise<McpTool[]> {
  const tools: McpTool[] = [];
  if (!client.getServerCapabilities()?.tools) return tools;
  let cursor: string | null | undefined;
  for (let page = 0; page < MAX_PAGES; page++) {
    const params = cursor ? { cursor } : {};
    const found = await client.request({ method: 'tools/list', params }, Page, limits);
    for (const each of found.tools) {
      const { success, output } = v.safeParse(Tool, each);
      if (!success) continue;
      const { name, description, inputSchema } = output;
      tools.push({ name, description: cutMaterial(description), inputSchema: acceptable(inputSchema) });
    }
    cursor = found.nextCursor;
    if (!cursor) break;
  }
  return tools;
}
