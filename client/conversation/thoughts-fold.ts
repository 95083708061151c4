/*
 * Builds a collapsed line that shows a turn's phases and, if wanted, its reasoning. The caller
 * places `element` and calls `draw` again as the trace grows; unchanged traces are skipped, and
 * new text is added to a single text node that lives as long as the fold.
 */
import { build, icon } from '../ui/build.ts';
import type { TurnTrace } from './turn-trace.ts';

/** What the persona thought before its reply: one quiet line that opens. */
export function createThoughtsFold(messageId: string) {
  const words = document.createTextNode('');
  const body = build('div', 'process-row', build('div', 'process-reasoning px-2 py-2', words));
  const summary = build('button', 'turn-summary', '想了一会儿', icon('chev-r', 'icon turn-summary-toggle'));
  const element = build('div', 'turn-process', summary, body);
  element.id = `turn-process-${messageId}`;
  body.dataset.kind = 'think';
  summary.type = 'button';
  summary.ariaExpanded = 'false';
  summary.addEventListener('click', () => {
    // `toggle` returns whether the class is now set, which keeps the attribute in step with it.
    summary.ariaExpanded = String(element.classList.toggle('is-expanded'));
  });

  let drawn = '';
  return {
    element,
    draw(trace: TurnTrace, withReasoning: boolean) {
      // Lengths stand in for the texts: reasoning that grows from 40 to 42 characters gives
      // another version.
      const version = [withReasoning, trace.startedAt, trace.reasoning.length, trace.phases.length].join();
      if (version === drawn) return;
      drawn = version;
      growText(words, thoughtsText(trace, withReasoning));
    },
  };
}

/** Whether there is anything to read. */
export function hasThoughts(trace: TurnTrace, withReasoning: boolean): boolean {
  // Reasoning that is only white space counts as nothing.
  return trace.phases.length > 0 || (withReasoning && /\S/.test(trace.reasoning));
}

function thoughtsText({ timeline }: TurnTrace, withReasoning: boolean): string {
  return timeline
    .flatMap((entry) => {
      if (entry.kind === 'phase') return `${entry.ref.title}\n${entry.ref.text.trim()}`;
      // flatMap drops an empty array, so hidden reasoning leaves no blank gap between phases.
      return withReasoning ? entry.text : [];
    })
    .join('\n\n');
}

/** Adds what is new, so that the reader's place and selection stay. */
function growText(words: Text, text: string) {
  // From "abc" to "abcde" only "de" is appended; a text that begins differently replaces the
  // whole.
  if (text.startsWith(words.data)) words.appendData(text.slice(words.length));
  else words.data = text;
}
