/** What the persona did for a turn: one line that opens into rows, which open into their details. */
import { safeAttrId } from '../../base/html.ts';
import { build, icon } from '../../ui/build.ts';
import { setChildren } from '../../ui/children.ts';
import { processEntries, processSummary } from './process-entries.ts';
import { createProcessRow, foldButton } from './process-row.ts';
import type { TurnTrace } from '../../chat/turn/trace.ts';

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
        summary.replaceChildren(
          ...bits.flatMap((bit, index) => (index ? [build('span', 'turn-summary-sep', '·'), bit] : [bit])),
          toggle,
        );
      }
      if (element.classList.contains('is-expanded')) drawRows();
    },
  };
}
