import { agent } from '../chat/services.ts';
import { OPERATES_PHONE } from '../platform/edition.ts';
import { agentToolOptions } from './asking.ts';
import { maybeAutoExpression } from './expressions.ts';
import { interruptForNewMessage } from './interruptions.ts';
import { carryOut } from './loop.ts';
import { BROWSER } from './operations/browser/operation.ts';
import { startBrowserSection } from './operations/browser/section.ts';
import { COMPUTER_OPERATIONS } from './operations/computer/operations.ts';
import { detectAgentRoots } from './operations/computer/roots.ts';
import { HELP } from './operations/help.ts';
import { startMcp } from './operations/mcp/index.ts';
import { askForMissingTools } from './operations/mcp/registration.ts';
import { FORGET, ORGANISE_MEMORY, RECALL } from './operations/memory.ts';
import { askSilentPhone, startBackendChecks } from './operations/phone/backends.ts';
import { PHONE } from './operations/phone/operation.ts';
import { startOverlay } from './operations/phone/overlay.ts';
import { startPhoneSettings } from './operations/phone/settings/index.ts';
import { WEB_SEARCH } from './operations/web-search.ts';
import { OstrelOps } from './ops.ts';
import { agentPromptTexts } from './prompt-texts.ts';
import { startRunBar } from './run-bar.ts';
import { workingRuns } from './run.ts';
import { startSkillPanel } from './skills/panel.ts';
import { installedSkills, syncSkillKnowledge } from './skills/skills.ts';
import { noteTasks } from './under-way.ts';

/** The persona's own operations, in the order in which the model reads of them. */
export const OPERATIONS = [
  ...COMPUTER_OPERATIONS,
  ...(OPERATES_PHONE ? [PHONE] : []),
  ORGANISE_MEMORY,
  FORGET,
  BROWSER,
  WEB_SEARCH,
  RECALL,
  HELP,
];

/** Gives the persona her operations, and tells the chat of them. */
export function startAgent() {
  for (const operation of OPERATIONS) OstrelOps.define(operation);
  startBrowserSection();
  startPhoneSettings();
  startSkillPanel();
  startMcp();
  noteTasks();
  startRunBar();
  if (OPERATES_PHONE) startOverlay();
  agent.provide({
    agentToolOptions,
    promptTexts: agentPromptTexts,
    hasOperation: (name) => OstrelOps.get(name) !== null,
    learnAboutDevice,
    resetAgentContinueBudget: interruptForNewMessage,
    maybeAutoExpression,
    isWorking: () => workingRuns().length > 0,
    carryOut,
  });
  // Windows takes a second or two to answer, for which the first message needn't wait.
  void detectAgentRoots();
  if (OPERATES_PHONE) startBackendChecks();
  void syncSkillKnowledge();
}

/** Asks again for what hasn't been answered yet. A message waits only for what its prompt can't do without. */
async function learnAboutDevice() {
  if (!installedSkills()) void syncSkillKnowledge();
  askForMissingTools();
  await Promise.all([detectAgentRoots(), OPERATES_PHONE && askSilentPhone()]);
}
