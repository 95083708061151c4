/** The memory as three tiers: the last messages word for word, the memories that have room, and all others. */
import { tierText } from '../../../common/memory-tiers.ts';
import type { MemoryKind } from '../../../common/memory.ts';
import { state } from '../../state/app-state.ts';
import { conversationBotName } from '../../state/cards/binding.ts';
import type { Conversation } from '../../state/records.ts';
import { view } from '../../state/view.ts';
import { painted } from '../../ui/motion.ts';
import { html, icon, nothing, repeat, type TemplateResult } from '../../ui/template.ts';
import {
  type EffectiveTiers,
  loadMemoryTierConfig,
  memoryTierEffective,
  memoryTierFormatTokens,
} from '../tiers/config.ts';
import { countHot, type HotItem, hotWindow } from '../tiers/hot-windows.ts';
import {
  buildMemoryTiers,
  type MemoryTierEntry,
  type MemoryTierGroup,
  type MemoryTierSlice,
  type MemoryTierView,
} from '../tiers/memory-tiers.ts';
import { cardList, drawAround } from './card-list.ts';
import { openDiaryDetail } from './diary.ts';

const MEMORY_TIER_LAYERS = [
  { key: 'hot', label: '热区', sub: '完整原文', icon: '🔥' },
  { key: 'warm', label: '温区', sub: '压缩记忆', icon: '🌤️' },
  { key: 'cold', label: '冷区', sub: '长期归档', icon: '❄️' },
] as const;

type Layer = (typeof MEMORY_TIER_LAYERS)[number];
type Slice = MemoryTierSlice<HotItem | MemoryTierEntry>;

const MEMORY_KIND_LABELS: Readonly<Record<MemoryKind, string>> = {
  diary: '日记',
  promise: '约定',
  preference: '偏好',
  motivation: '在意的事',
  pivotal_memory: '关键时刻',
  plan: '计划',
};

/** The open tiers. Each opens and closes in all groups at once. */
const expanded = new Set<Layer['key']>();
let chosen: Conversation | null = null;
let tiers: EffectiveTiers;
let memories: MemoryTierView;
/** The chosen conversation's messages; null until they are counted. */
let hot: MemoryTierSlice<HotItem> | null = null;
/** The number of messages in all conversations; null until they are counted. */
let hotCount: number | null = null;
/** Those of each conversation, counted once while the page is open: only the chosen one is followed. */
let counted: { capacity: number; counts: ReturnType<typeof countHot> } | null = null;
let lastCount = 0;

/** Counts the messages again. `redraw` is called when that is done. */
function refresh(conversation: Conversation | null, redraw: () => void) {
  if (conversation !== chosen) hot = null;
  chosen = conversation;
  tiers = memoryTierEffective(loadMemoryTierConfig());
  memories = buildMemoryTiers(state.memoryCore, tiers.warm_tokens, chosen);
  void countMessages(redraw);
}

async function countMessages(redraw: () => void) {
  const count = (lastCount += 1);
  const isOutdated = () => count !== lastCount || view.page !== 'memory';
  // The memories are on the screen before any history is read.
  await painted();
  if (isOutdated()) return;
  const capacity = tiers.hot_tokens;
  const slice = chosen && (await hotWindow(chosen, capacity));
  if (isOutdated()) return;
  hot = slice;
  redraw();
  if (counted?.capacity !== capacity) counted = { capacity, counts: countHot(state.conversations, capacity) };
  const counts = await counted.counts;
  if (!counts) counted = null;
  if (isOutdated()) return;
  const others = state.conversations.filter((conversation) => conversation !== chosen);
  hotCount = counts && others.reduce((sum, { id }) => sum + (counts[id] ?? 0), slice?.items.length ?? 0);
  redraw();
}

function toggleMemoryTierExpand(key: Layer['key'], head: HTMLElement) {
  if (!expanded.delete(key)) expanded.add(key);
  // Drawn around the heading, or cards that open or close above would push it away from under the pointer.
  drawAround(head);
}

/** What a group has in a tier; null while its messages are being counted. */
function sliceOf(group: MemoryTierGroup, key: Layer['key']): Slice | null {
  if (key !== 'hot') return group[key];
  return group.id === chosen?.id ? hot : { items: [], tokens: 0 };
}

function buildGroup(group: MemoryTierGroup): TemplateResult | typeof nothing {
  const layers = MEMORY_TIER_LAYERS.map((layer) => ({ layer, slice: sliceOf(group, layer.key) })).filter(
    ({ slice }) => slice?.items.length !== 0,
  );
  if (layers.length === 0) return nothing;
  return html`<section class="memory-group">
    <div class="memory-group-head">
      <h3 class="t-title truncate">${group.title}</h3>
      ${layers.map(
        ({ layer, slice }) =>
          html`<span class="chip tier-${layer.key}">${layerIcon(layer)}${layer.label} ${slice?.items.length}</span>`,
      )}
    </div>
    ${repeat(
      layers,
      ({ layer }) => layer.key,
      ({ layer, slice }) => buildMemoryTierBlock(group.id, layer, slice),
    )}
  </section>`;
}

function buildMemoryTierBlock(group: string, layer: Layer, slice: Slice | null): TemplateResult {
  const { key, label, sub } = layer;
  const isOpen = expanded.has(key);
  const toggle = ({ currentTarget }: Event) => toggleMemoryTierExpand(key, currentTarget as HTMLElement);
  return html`<div class="fold tier-${key} ${isOpen ? '' : 'is-collapsed'}">
    <button type="button" class="fold-head" title="点一下收起 / 展开" aria-expanded=${isOpen} @click=${toggle}>
      ${layerIcon(layer)}<span>${label} · ${sub}</span><span class="fold-stat">${slice && statistic(key, slice)}</span
      >${icon('chev-d')}
    </button>
    ${isOpen && slice ? cardList(`${group}/${key}`, slice.items, idOf, buildMemoryTierCard) : nothing}
  </div>`;
}

function statistic(key: Layer['key'], { items, tokens }: Slice): string {
  const used = `${items.length} 条 · ${memoryTierFormatTokens(tokens)}`;
  if (key === 'cold') return `${used} tokens（向量库归档）`;
  return `${used} / ${memoryTierFormatTokens(tiers[`${key}_tokens`])} tokens`;
}

function buildMemoryTierCard(item: HotItem | MemoryTierEntry): TemplateResult {
  if ('message' in item) {
    const speaker = item.message.role === 'user' ? '用户' : conversationBotName(chosen);
    const scope = html`<span class="chip">对话原文</span>`;
    return html`<article class="card">${cardContent(speaker, scope, item.tokens, item.message.text)}</article>`;
  }
  const { kind, date, diary, essences, tokens, text } = item;
  // The text of a plan begins with its date.
  const content = html`${cardContent(MEMORY_KIND_LABELS[kind], diary ? date : nothing, tokens, text)}
  ${
    essences.length > 0
      ? html`<span class="card-foot">${essences.map((essence) => html`<span class="chip">${essence}</span>`)}</span>`
      : nothing
  }`;
  if (!diary) return html`<article class="card">${content}</article>`;
  // The tiers show no time of day, nor does the entry that is opened from there.
  const open = () => openDiaryDetail({ ...diary, timestamp: '', toldUntil: 0 });
  return html`<button type="button" class="card" title="点击查看全文" @click=${open}>${content}</button>`;
}

function content() {
  const { warm, cold } = memories.counts;
  const total = hotCount === null ? null : hotCount + warm + cold;
  const counts = { hot: hotCount ?? '…', warm, cold };
  const slices = memories.groups.flatMap((group) => MEMORY_TIER_LAYERS.map(({ key }) => sliceOf(group, key)));
  const shown = slices.includes(null) ? null : slices.reduce((sum, slice) => sum + slice!.items.length, 0);
  return {
    count: chosen
      ? `${shown ?? '…'} / ${total ?? '…'} 条记忆`
      : html`${total ?? '…'} 条记忆 ·${MEMORY_TIER_LAYERS.map((layer) => html` ${layerIcon(layer)}${counts[layer.key]}`)}`,
    emptyIcon: html`<span class="glyph glyph-memory">🧠</span>`,
    emptyText: chosen ? '这段对话还没有分层记忆。' : '还没有可分层的记忆，先和欧丝翠聊一段旅途吧。',
    isEmpty: shown === 0,
    groups: repeat(memories.groups, ({ id }) => id, buildGroup),
  };
}

const idOf = (item: HotItem | MemoryTierEntry) => ('message' in item ? item.message.id : item.id);

const layerIcon = (layer: Layer) => html`<span class="glyph glyph-${layer.key} tier-mark">${layer.icon}</span>`;

const cardContent = (badge: string, note: unknown, tokens: number, text: string) =>
  html`<span class="card-head"
      ><strong class="memory-kind">${badge}</strong>${note}<span class="memory-tokens">${tokens} tok</span></span
    ><span class="memory-text">${tierText(text)}</span>`;

/** To be called whenever the user comes to the page. */
function reset() {
  expanded.clear();
  counted = null;
}

export const tierView = { refresh, content, reset };
