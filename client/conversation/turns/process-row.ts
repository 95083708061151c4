/** One step of a turn. It changes in place, so that whoever reads or presses it loses nothing. */
import { build, icon } from '../../ui/build.ts';
import { setChildren } from '../../ui/children.ts';
import { growText } from '../../ui/grow-text.ts';
import { processStateLabel, type ProcessArg, type ProcessDetail, type ProcessEntry } from './process-entries.ts';

/**
 * Icons by kind of step; a kind missing here is drawn as a clock.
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
};

/**
 * A value of 80 characters still stands beside its name; one of 81 gets a block of its own.
 */
const BLOCK_VALUE_LENGTH = 80;

/** A button that opens and closes the element around it. */
export function foldButton(
  className: string,
  element: HTMLElement,
  openClass: string,
  onOpen?: () => void,
): HTMLButtonElement {
  const button = build('button', className);
  // Without this the button would submit a form that it stands in.
  button.type = 'button';
  button.ariaExpanded = 'false';
  button.addEventListener('click', () => {
    // The class is the only record of whether the element is open; toggle returns the new state,
    // which the aria attribute then repeats.
    const isOpen = element.classList.toggle(openClass);
    button.ariaExpanded = String(isOpen);
    if (isOpen) onOpen?.();
  });
  return button;
}

/**
 * Builds the elements once and returns a draw method that fills them again for each new version.
 * Elements, the open state and detail blocks therefore survive a redraw.
 */
export function createProcessRow(key: string) {
  const element = build('div', 'process-row');
  const head = foldButton('process-row-head', element, 'is-open');
  const body = build('div', 'process-row-body');
  const drawing = build('span', 'process-row-icon');
  const title = build('span', 'process-row-title');
  const summary = build('span', 'process-row-summary');
  const duration = build('span', 'process-row-duration');
  const status = build('span', 'process-row-status');
  head.append(
    drawing,
    build('span', 'process-state'),
    title,
    summary,
    duration,
    status,
    build('span', 'process-row-chevron', icon('chev-r')),
  );
  element.append(head, body);
  element.dataset.key = key;

  const thoughts = growingText('div', 'process-reasoning');
  const details = new Map<string, ReturnType<typeof createDetail>>();
  // Every version built for an entry contains a #, so the first one differs from this and is
  // drawn.
  let version = '';

  function drawDetail(detail: ProcessDetail): HTMLElement[] {
    // Blocks are kept by label and reused, so the labels within one entry must differ, or two
    // details would share the same elements.
    const drawn = details.get(detail.label) ?? createDetail(detail);
    details.set(detail.label, drawn);
    drawn.draw(detail);
    return drawn.elements;
  }

  return {
    element,
    draw(entry: ProcessEntry) {
      if (entry.version === version) return;
      version = entry.version;
      const { kind, state, reasoning } = entry;
      if (reasoning !== undefined) thoughts.grow(reasoning);
      // A row shows either thoughts or details. Even empty reasoning counts as thoughts, since the
      // test is for undefined.
      setChildren(body, reasoning === undefined ? entry.details().flatMap(drawDetail) : [thoughts.element]);
      // Must come before the new kind is stored in the next line, or the two would be equal and
      // the icon would not be drawn.
      if (element.dataset.kind !== kind) drawing.replaceChildren(icon(ICONS[kind] ?? 'clock'));
      element.dataset.kind = kind;
      element.dataset.state = state;
      title.textContent = entry.title;
      summary.textContent = entry.summary;
      status.textContent = processStateLabel(state);
      duration.textContent = entry.duration;
      duration.classList.toggle('hidden', !entry.duration);
    },
  };
}

function createDetail({ label, args }: ProcessDetail) {
  // Whether the block holds text or arguments is settled by its first detail and stays so for the
  // life of the row.
  const content = args ? null : growingText('pre', 'process-phase-text');
  const list = content?.element ?? build('div', 'process-args');
  // Differs from the JSON of an empty list, so even that is drawn the first time.
  let drawnArgs = '';
  return {
    elements: [build('div', 'process-row-label', label), list],
    draw(detail: ProcessDetail) {
      content?.grow(detail.text ?? '');
      const next = JSON.stringify(detail.args ?? []);
      // Unchanged arguments keep their elements, so that a redraw caused by a new result or state
      // doesn't replace what someone may be selecting.
      if (!detail.args || next === drawnArgs) return;
      drawnArgs = next;
      list.replaceChildren(...detail.args.map(drawArg));
    },
  };
}

function drawArg({ key, value }: ProcessArg): HTMLElement {
  // Long or multi-line values go into a pre element, which keeps their line breaks.
  const isBlock = value.includes('\n') || value.length > BLOCK_VALUE_LENGTH;
  // Arguments that could not be split into members have an empty key and show without a name.
  const name = key ? [build('span', 'process-arg-key', key)] : [];
  return build(
    'div',
    isBlock ? 'process-arg process-arg-block' : 'process-arg',
    ...name,
    build(isBlock ? 'pre' : 'code', 'process-arg-value', value),
  );
}

function growingText(tag: 'div' | 'pre', className: string) {
  // This one text node stays in the element; each call hands it to growText together with the
  // whole text, not just the new part.
  const words = document.createTextNode('');
  return { element: build(tag, className, words), grow: (text: string) => growText(words, text) };
}
