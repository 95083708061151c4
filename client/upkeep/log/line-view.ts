import { LEVEL_SHORT, localTime } from '../../../common/log-lines.ts';
import type { LogEntry } from '../../../common/protocol/log.ts';
import { lookupTable } from '../../base/json.ts';
import { html } from '../../ui/template.ts';

const TAG_COLORS = [
  '#87afff',
  '#af87ff',
  '#87d787',
  '#d7af87',
  '#87d7d7',
  '#d787d7',
  '#afd7af',
  '#afafff',
  '#ff8787',
  '#87d7ff',
  '#afaf87',
  '#d7afd7',
];

const TAG_FIXED = lookupTable({
  Core: 0,
  Relay: 1,
  Chat: 2,
  Agent: 3,
  Store: 4,
  HTTP: 5,
  Mod: 6,
  Auth: 7,
  Cert: 8,
  MCP: 9,
  Skill: 10,
  TTS: 11,
  ASR: 11,
  Vision: 9,
  Page: 4,
  Live2D: 2,
});

/** The colour of a module, always the same, also for one that this version doesn't know. */
function tagColor(tag: string): string {
  let hash = 0;
  for (let at = 0; at < tag.length; at++) hash = (hash * 31 + tag.charCodeAt(at)) % 2 ** 32;
  return TAG_COLORS[TAG_FIXED[tag] ?? hash % TAG_COLORS.length]!;
}

/** A line of the log. Its markup has no line breaks, since its blanks are shown. */
export const lineView = ({ ts, tag, level, loc, message }: LogEntry) =>
  html`<div class="log-line" data-level=${level}><span class="log-time">[${localTime(ts).slice(11)}]</span> <span style="color: ${tagColor(tag)}">[${tag}]</span> <b>[${LEVEL_SHORT[level]}]</b> ${loc && `[${loc}]: `}<span>${message}</span></div>`;
