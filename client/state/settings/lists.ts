/** The lists of the settings record. Whatever was stored, each entry comes out with the members of its type. */
import { isRecord } from '../../base/json.ts';
import { cutText } from '../../base/text.ts';
import type { ChatModelPair, McpServerConfig, ProviderProfile } from '../records.ts';

/** Addresses that speak the compatible format, though their provider was saved as "anthropic". */
const COMPATIBLE_ADDRESS = /compatible-mode|\/chat\/completions|\/responses|v1beta\/openai|openrouter/i;

const text = (value: unknown) => String(value ?? '').trim();
const records = (list: unknown) => (Array.isArray(list) ? list.filter(isRecord) : []);

/** An entry without an id can neither be chosen nor have a key. */
export function providers(list: unknown): ProviderProfile[] {
  return records(list)
    .map(provider)
    .filter(({ id }) => id);
}

export function chatProviders(list: unknown): ProviderProfile[] {
  return records(list).map(provider).map(inFittingFormat);
}

export function inFittingFormat(profile: ProviderProfile): ProviderProfile {
  const isCompatible = profile.apiFormat === 'anthropic' && COMPATIBLE_ADDRESS.test(profile.baseUrl);
  return isCompatible ? { ...profile, apiFormat: 'openai-compatible' } : profile;
}

function provider(entry: Record<string, unknown>): ProviderProfile {
  const { id, name, apiFormat, baseUrl, model } = entry;
  return {
    ...entry,
    id: text(id),
    name: text(name),
    apiFormat: text(apiFormat),
    baseUrl: text(baseUrl),
    model: text(model),
  };
}

export function modelPairs(list: unknown): ChatModelPair[] {
  return records(list).map(modelPair);
}

export function modelPair(pair: Partial<ChatModelPair> | null): ChatModelPair {
  return { providerId: text(pair?.providerId), model: text(pair?.model) };
}

/** A server without an address and without a command stays in the list, switched off. */
export function mcpServers(list: unknown): McpServerConfig[] {
  return records(list).map((server, index) => {
    const id = text(server.id);
    const url = text(server.url);
    const command = text(server.command);
    return {
      id: text(cutText(id || `mcp${index + 1}`, 64)),
      name: text(cutText(text(server.name) || id || `MCP 服务器 ${index + 1}`, 80)),
      url,
      command,
      args: Array.isArray(server.args) ? server.args.map(String) : [],
      env: isRecord(server.env) ? server.env : {},
      cwd: text(server.cwd),
      headers: headers(server.headers),
      enabled: server.enabled === true && Boolean(url || command),
    };
  });
}

function headers(stored: unknown): Record<string, string> {
  return isRecord(stored)
    ? Object.fromEntries(Object.entries(stored).map(([name, value]) => [name, String(value)]))
    : {};
}
