/*
 * Starts the persona's features one by one, from computer operations to the run bar, and then
 * hands the chat the functions by which it reaches them. The chat gets these through
 * `agent.provide`. Two slower tasks, finding the roots and syncing the skills, are set going last
 * and not awaited.
 */
import { agentToolOptions } from '../agent/channel.ts';
import { maybeAutoExpression } from '../agent/expressions.ts';
import { startHelpTool } from '../agent/help.ts';
import { carryOut, makeWay } from '../agent/loop.ts';
import { OstrelOps } from '../agent/ops.ts';
import { startRunBar } from '../agent/run-bar.ts';
import { syncSkillKnowledge } from '../agent/skills.ts';
import { agent } from '../chat/services.ts';
import { startBrowserOperation } from './browser/operation.ts';
import { startBrowserSection } from './browser/section.ts';
import { startComputerManuals } from './computer/manuals.ts';
import { startComputerOperations } from './computer/operations.ts';
import { detectAgentRoots } from './computer/roots.ts';
import { startMcp } from './mcp/index.ts';
import { startMemoryOrganising, startRecallSearch } from './memory.ts';
import { agentPromptTexts } from './prompt-texts.ts';
import { startSkillPanel } from './skills/panel.ts';
import { startWebSearch } from './web-search/operation.ts';

/** Gives the persona her operations, and tells the chat of them. */
export function startAgent() {
  startComputerOperations();
  startComputerManuals();
  startMemoryOrganising();
  startBrowserOperation();
  startBrowserSection();
  startWebSearch();
  startRecallSearch();
  startHelpTool();
  startSkillPanel();
  startMcp();
  startRunBar();
  agent.provide({
    agentToolOptions,
    promptTexts: agentPromptTexts,
    // Looked up at the time of the question, so operations that are defined later, such as the
    // tools of an MCP server, are found as well.
    hasOperation: (name) => OstrelOps.get(name) !== null,
    detectAgentRoots,
    resetAgentContinueBudget: makeWay,
    maybeAutoExpression,
    carryOut,
  });
  // Windows takes a second or two to answer, for which the first message needn't wait.
  void detectAgentRoots();
  // `startAgent` returns before this is done, so code that runs right after it can't count on the
  // skills being synced.
  void syncSkillKnowledge();
}
