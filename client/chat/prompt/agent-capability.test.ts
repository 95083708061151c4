import { expect, test } from 'vitest';
import { agentCapabilityText } from './agent-capability.ts';

const indexLines = ['look — looks', 'skill:tea — how to make tea'];

/** The marks that occur in the text, in their order. */
function found(text: string, marks: string[]): string[] {
  return marks.filter((mark) => text.includes(mark)).sort((a, b) => text.indexOf(a) - text.indexOf(b));
}

const MARKS = [
  '完全访问',
  '逐条确认',
  '· look — looks',
  '· skill:tea',
  'agent_help',
  '[操作:列出文件 %DESKTOP%]',
  '# roots',
];

test.each([
  [{ access: 'full', teachTags: true }, ['完全访问', '· look — looks', '[操作:列出文件 %DESKTOP%]', '# roots']],
  [{ access: 'strict', teachTags: false }, ['逐条确认', '· look — looks', '· skill:tea', 'agent_help', '# roots']],
] as const)('the description of the operations: %o', (how, expected) => {
  expect(found(agentCapabilityText({ ...how, indexLines, rootsText: '\n# roots' }), MARKS)).toEqual(expected);
});
