/** Reads what the user has pasted into the editor: one server, or a list as makers of servers publish it. */
import { type McpServerConfig, text, texts } from '../../../../common/mcp.ts';
import { isRecord, parseJson } from '../../../base/json.ts';
import { wordsOf } from '../../command-words.ts';

type Entry = [name: string, server: unknown];
type Pasted = { list: Entry[] } | { single: unknown };

/** The marks of a code block, which manuals and chats copy along. Lines keep their numbers. */
const FENCE = /^(\s*)```\w*|```\s*$/g;

/** Reads the text. Throws an error that names the place of the first fault, for the user. */
export function readPasted(source: string): Pasted {
  const config = parseConfig(source.replace(FENCE, '$1'));
  const list = listIn(config);
  return list ? { list } : { single: config };
}

/** A quoted text. Like a comment, it reaches to the end if nothing closes it: otherwise each mark in it would search that end. */
const QUOTED = String.raw`("[^"\\]*(?:\\[^]?[^"\\]*)*(?:"|$))`;
/** Comments in JSON. The patterns also match quoted texts, so that a text with "//" stays as it is. */
const COMMENTS = new RegExp(String.raw`${QUOTED}|\/\/.*|\/\*[^]*?(?:\*\/|$)`, 'g');
const LAST_COMMAS = new RegExp(String.raw`${QUOTED}|,(?=\s*(?:[}\]]|$))`, 'g');

/** Reads JSON as settings files and manuals show it: with comments and last commas, or an entry without its braces. */
function parseConfig(source: string): unknown {
  try {
    return JSON.parse(source);
  } catch (error) {
    // Chats and word processors turn all quotes into “these”.
    const straight = source.includes('"') ? source : source.replace(/[“”]/g, '"');
    const json = straight.replace(COMMENTS, '$1').replace(LAST_COMMAS, '$1').trim();
    const config = parseJson(json.startsWith('"') ? `{${json}}` : json) ?? parseLine(straight.trim());
    if (config === null) throw new Error(placeOf(error as Error), { cause: error });
    return config;
  }
}

/** The place of a JSON error, for the user. Browsers tell it in English, each in its own way. */
function placeOf({ message }: Error): string {
  const [, line, column] = /line (\d+) column (\d+)/.exec(message) ?? [];
  if (line) return `第 ${line} 行第 ${column} 个字附近写错了`;
  const words = /, (?:\.\.\.)?"(.*)"(?:\.\.\.)? is not valid JSON$/s.exec(message)?.[1];
  if (words) return `「${words}」这里写错了`;
  return /end of/i.test(message) ? '它没有写完，可能少复制了结尾' : message;
}

/** Reads an address or a command line as a list of one server. */
function parseLine(line: string): object | null {
  if (/^https?:\/\/\S+$/i.test(line))
    return { mcpServers: { [URL.canParse(line) ? new URL(line).hostname : 'mcp']: { url: line } } };
  const [command, ...args] = (/^(npx|uvx|bunx|node|python3?|docker) .+$/.test(line) && wordsOf(line)) || [];
  if (!command) return null;
  // Docker's image comes last, after options that have values of their own.
  const program = command === 'docker' ? args.at(-1) : args.find((arg) => !arg.startsWith('-'));
  // The package's name without its owner and version.
  const name = program?.split('/').at(-1)!.split(/[@:]/).find(Boolean) ?? 'mcp';
  return { mcpServers: { [name]: { command, args } } };
}

/** What programs call their lists of servers, such as "mcpServers", "amp.mcpServers" or "context_servers". */
const LIST_NAME = /^(?:\w+\.)?mcpServers$|^(?:context_|mcp\.)?servers$/;

/**
 * The servers by name. Programs wrap their lists in different ways. Null when the text describes a single server, or
 * none.
 */
function listIn(config: unknown): Entry[] | null {
  if (Array.isArray(config)) return config.map((entry, index) => [text(entry?.name) || `mcp${index + 1}`, entry]);
  if (!isRecord(config)) return null;
  const [, wrapped] = Object.entries(config).find(([name, list]) => LIST_NAME.test(name) && isObject(list)) ?? [];
  if (wrapped) return Array.isArray(wrapped) ? listIn(wrapped) : Object.entries(wrapped);
  const holdsServers = Object.values(config).some((entry) => normalizeImportedMcp('', entry));
  return listIn(config.mcp) ?? (holdsServers && !normalizeImportedMcp('', config) ? Object.entries(config) : null);
}

const isObject = (value: unknown) => typeof value === 'object' && value !== null;

/** Reads one entry of a published list. Null when it names neither an address nor a command. */
export function normalizeImportedMcp(name: string, raw: unknown): McpServerConfig | null {
  if (!isRecord(raw)) return null;
  // Some programs put all about the command into one record.
  if (isRecord(raw.command)) return normalizeImportedMcp(name, { ...raw, ...raw.command, command: raw.command.path });
  const url = [raw.httpUrl, raw.url, raw.serverUrl, raw.baseUrl, raw.endpoint].map(text).find(Boolean) ?? '';
  // Some programs write the whole command line as one list.
  const [command, ...firstArgs] = [raw.command].flat().map(text);
  if (!url && !command) return null;
  const args = typeof raw.args === 'string' ? (wordsOf(raw.args) ?? [raw.args]) : raw.args;
  const program = {
    command: command!,
    args: [...firstArgs, ...(Array.isArray(args) ? args.map(String) : [])],
    env: texts(raw.env ?? raw.environment),
    cwd: text(raw.cwd),
  };
  const id = text(raw.id) || name || 'mcp';
  return {
    id,
    name: text(raw.name) || name || id,
    url,
    ...(url ? { command: '', args: [], env: {}, cwd: '' } : program),
    headers: texts(raw.headers ?? raw.httpHeaders),
    enabled: raw.disabled !== true && raw.enabled !== false,
  };
}
