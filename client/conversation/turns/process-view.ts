/** What the persona did for a turn: one line that opens into steps, which open into their details. */
import { guard } from 'lit-html/directives/guard.js';
import { safeAttrId } from '../../base/html.ts';
import { turnTrace } from '../../chat/turn/trace.ts';
import { state } from '../../state/app-state.ts';
import type { ChatMessage } from '../../state/records.ts';
import { growingText } from '../../ui/grow-text.ts';
import { html, icon, nothing, repeat, type TemplateResult } from '../../ui/template.ts';
import {
  processEntries,
  processStateLabel,
  processSummary,
  type ProcessArg,
  type ProcessDetail,
  type ProcessEntry,
} from './process-entries.ts';

/** Remembers by key what the user has opened. */
export interface Folds {
  /**
   * Keys come in two forms: a turn's safe id for the whole list, and `id/entry key` for a single
   * step in it.
   */
  isOpen(key: string): boolean;
  toggle(key: string): void;
}

/**
 * Looked up by an entry's kind. A kind that isn't listed here gets the 'clock' icon in
 * `processRow`, so a new kind works without an entry.
 */
const ICONS: Readonly<Record<string, string>> = {
  read: 'book',
  write: 'pencil',
  search: 'search',
  command: 'terminal',
  phone: 'phone',
  file: 'file',
  think: 'bulb',
  phase: 'page',
  browser: 'browser',
  mcp: 'link',
};

/** The kinds of steps whose summary is a path. */
const FILE_KINDS = ['search', 'read', 'write', 'file'];

/**
 * In characters. An argument of exactly 80 still stands inline; from 81 on, or with a line break
 * at any length, it gets a block of its own.
 */
const BLOCK_VALUE_LENGTH = 80;

/** The steps of a turn; `nothing` if there are none to show. */
export function turnProcess(message: ChatMessage, folds: Folds): TemplateResult | typeof nothing {
  const trace = turnTrace(message);
  // The same flag goes to `processSummary` and `processEntries`, so that the closed line and the
  // opened list agree on whether reasoning counts.
  const withReasoning = state.settings.thinkingMode;
  const summary = trace ? processSummary(trace, withReasoning) : [];
  if (!trace || summary.length === 0) return nothing;

  // Serves both as part of the element's id and as the fold key. Step keys are prefixed with it,
  // so equal entry keys in two turns open and close separately.
  const id = safeAttrId(message.id);
  const isOpen = folds.isOpen(id);
  // The first bit has index 0, which is falsy, so separators stand only between bits.
  const bits = summary.map((bit, at) => (at ? html`<span class="turn-summary-sep">·</span>${bit}` : bit));
  const row = (entry: ProcessEntry) => {
    const key = `${id}/${entry.key}`;
    const isRowOpen = folds.isOpen(key);
    // `guard` leaves a row as it was drawn while the version and the open state stay the same. A
    // step whose content changes must therefore come with another version, or the row keeps
    // showing the old content.
    return guard([entry.version, isRowOpen], () => processRow(entry, isRowOpen, () => folds.toggle(key)));
  };
  return html`<div id="turn-process-${id}" class="turn-process ${isOpen ? 'is-expanded' : ''}">
    <button type="button" class="turn-summary" aria-expanded=${isOpen} @click=${keepVisible(() => folds.toggle(id))}>
      ${bits}<span class="turn-summary-toggle">${icon('chev-r')}</span>
    </button>
    ${isOpen ? repeat(processEntries(trace, withReasoning), ({ key }) => key, row) : nothing}
  </div>`;
}

/** Opens or closes something, and scrolls to it: it may reach below the lower edge. */
const keepVisible = (toggle: () => void) => (event: Event) => {
  // The parent is the whole block: the button together with what it opens. With 'nearest', a block
  // that is already fully in view doesn't move.
  const { parentElement } = event.currentTarget as Element;
  toggle();
  parentElement!.scrollIntoView({ block: 'nearest' });
};

/**
 * The details are built only for an open row, so closed steps cost no more than their head.
 * `state` in here is the entry's own and shadows the imported app state.
 */
function processRow(entry: ProcessEntry, isOpen: boolean, toggle: () => void): TemplateResult {
  const { key, kind, state, title, summary, duration } = entry;
  return html`<div class="process-row ${isOpen ? 'is-open' : ''}" data-key=${key} data-kind=${kind} data-state=${state}>
    <button type="button" class="process-row-head" aria-expanded=${isOpen} @click=${keepVisible(toggle)}>
      <span class="process-row-icon">${icon(ICONS[kind] ?? 'clock')}</span>
      <span class="process-state"></span>
      <span class="process-row-title">${title}</span>
      <span class="process-row-summary">${summaryPieces(summary, kind)}</span>
      <span class="process-row-duration" ?hidden=${!duration}>${duration}</span>
      <span class="process-row-status">${processStateLabel(state)}</span>
      <span class="process-row-chevron">${icon('chev-r')}</span>
    </button>
    <div class="process-row-body">${isOpen ? body(entry) : nothing}</div>
  </div>`;
}

/**
 * A summary in two pieces, so that style sheets can cut it. Of a long path the folders are cut, of any other text the
 * end.
 */
function summaryPieces(text: string, kind: string) {
  // The search starts at the last character but one, so that a slash at the end doesn't count:
  // 'src/ui/' is searched from index 5, the slash is found at 3, and the pieces are 'src/' and
  // 'ui/'. Without any separator the result is -1, which makes the first piece empty.
  const lastSlash = Math.max(...['/', '\\'].map((slash) => text.lastIndexOf(slash, text.length - 2)));
  const nameAt = FILE_KINDS.includes(kind) ? lastSlash + 1 : 0;
  return html`<span>${text.slice(0, nameAt)}</span><span>${text.slice(nameAt)}</span>`;
}

/**
 * Only `undefined` means that a step has no reasoning; an empty string still draws the reasoning
 * box. `details` is a function, and it is called only here, when the row is open.
 */
const body = ({ kind, reasoning, details }: ProcessEntry) =>
  reasoning === undefined
    ? details().map((each) => detail(each, kind))
    : html`<div class="process-reasoning" tabindex="0">${growingText(reasoning)}</div>`;

/**
 * Arguments take precedence over text. With neither, an empty block is drawn.
 */
const detail = ({ label, text, args }: ProcessDetail, kind: string) =>
  html`<div class="process-row-label">${label}</div>
    ${
      args
        ? html`<div class="process-args">${args.map(argument)}</div>`
        : html`<pre tabindex="0" class=${kind === 'phase' ? 'process-phase-text' : ''}>${growingText(text ?? '')}</pre>`
    }`;

function argument({ key, value }: ProcessArg): TemplateResult {
  const name = key ? html`<span class="process-arg-key">${key}</span>` : nothing;
  return value.includes('\n') || value.length > BLOCK_VALUE_LENGTH
    ? html`<div class="process-arg process-arg-block">${name}<pre class="process-arg-value" tabindex="0">${value}</pre></div>`
    : html`<div class="process-arg">${name}<code class="process-arg-value">${value}</code></div>`;
}
