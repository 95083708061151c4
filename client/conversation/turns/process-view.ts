/** What the persona did for a turn: one line that opens into rows, which open into their details. */
import { safeAttrId } from '../../base/html.ts';
import { build, icon } from '../../ui/build.ts';
import { setChildren } from '../../ui/children.ts';
import { processEntries, processStateLabel, processSummary, type ProcessArg, type ProcessDetail, type ProcessEntry } from './process-entries.ts';
import type { TurnTrace } from './turn-trace.ts';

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
};

const BLOCK_VALUE_LENGTH = 80;

/** Whether there is anything to look into. */
export const hasProcess = (trace: TurnTrace, withReasoning: boolean) => processSummary(trace, withReasoning).length > 0;

export function createProcessView(messageId: string) {
  const element = build('div', 'turn-process');
  element.id = `turn-process-${safeAttrId(messageId)}`;
  const summary = foldButton('turn-summary', element, 'is-expanded', drawRows);
  const toggle = build('span', 'turn-summary-toggle', icon('chev-r'));
  const rows = new Map<string, ReturnType<typeof createProcessRow>>();
  let shown: { trace: TurnTrace; withReasoning: boolean };
  let said = '';
  element.append(summary);

  /** Rows that are there already stay, with all that is open, scrolled or selected in them. */
  function drawRows() {
    const drawn = processEntries(shown.trace, shown.withReasoning).map((entry) => {
      const row = rows.get(entry.key) ?? createProcessRow(entry.key);
      rows.set(entry.key, row);
      row.draw(entry);
      return row.element;
    });
    setChildren(element, [summary, ...drawn]);
  }

  return {
    element,
    /** Most are never opened, and until then have no rows. */
    draw(trace: TurnTrace, withReasoning: boolean) {
      shown = { trace, withReasoning };
      const bits = processSummary(trace, withReasoning);
      if (bits.join('·') !== said) {
        said = bits.join('·');
        summary.replaceChildren(...bits.flatMap((bit, index) => (index ? [build('span', 'turn-summary-sep', '·'), bit] : [bit])), toggle);
      }
      if (element.classList.contains('is-expanded')) drawRows();
    },
  };
}

/** A button that opens and closes the element around it. */
function foldButton(className: string, element: HTMLElement, openClass: string, onOpen?: () => void): HTMLButtonElement {
  const button = build('button', className);
  button.type = 'button';
  button.ariaExpanded = 'false';
  button.addEventListener('click', () => {
    const isOpen = element.classList.toggle(openClass);
    button.ariaExpanded = String(isOpen);
    if (isOpen) onOpen?.();
  });
  return button;
}

function createProcessRow(key: string) {
  const element = build('div', 'process-row');
  const head = foldButton('process-row-head', element, 'is-open');
  const body = build('div', 'process-row-body');
  const thoughts = document.createTextNode('');
  element.dataset.key = key;
  element.append(head, body);
  let version = '';

  return {
    element,
    draw(entry: ProcessEntry) {
      if (entry.version === version) return;
      const { kind, state, reasoning } = entry;
      const isSameState = element.dataset.state === state;
      version = entry.version;
      if (reasoning !== undefined) {
        growText(thoughts, reasoning);
        if (!thoughts.parentNode) body.append(build('div', 'process-reasoning', thoughts));
        // The rest of the row stays as it is while thoughts stream in.
        if (isSameState) return;
      } else {
        body.replaceChildren(...entry.details().flatMap(drawDetail));
      }
      element.dataset.kind = kind;
      element.dataset.state = state;
      head.replaceChildren(...headContent(entry));
    },
  };
}

function headContent({ kind, state, title, summary, duration }: ProcessEntry): HTMLElement[] {
  return [
    build('span', 'process-row-icon', icon(ICONS[kind] ?? 'clock')),
    build('span', 'process-state'),
    build('span', 'process-row-title', title),
    build('span', 'process-row-summary', summary),
    ...(duration ? [build('span', 'process-row-duration', duration)] : []),
    build('span', 'process-row-status', processStateLabel(state)),
    build('span', 'process-row-chevron', icon('chev-r')),
  ];
}

function drawDetail({ label, text = '', args }: ProcessDetail): HTMLElement[] {
  const content = args ? build('div', 'process-args', ...args.map(drawArg)) : build('pre', 'process-phase-text', text);
  return [build('div', 'process-row-label', label), content];
}

function drawArg({ key, value }: ProcessArg): HTMLElement {
  const isBlock = value.includes('\n') || value.length > BLOCK_VALUE_LENGTH;
  const name = key ? [build('span', 'process-arg-key', key)] : [];
  return build('div', isBlock ? 'process-arg process-arg-block' : 'process-arg', ...name, build(isBlock ? 'pre' : 'code', 'process-arg-value', value));
}

/** Adds what is new, so that the reader's place and selection stay. */
function growText(words: Text, text: string) {
  if (text.startsWith(words.data)) words.appendData(text.slice(words.length));
  else words.data = text;
}
