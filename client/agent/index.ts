import { agent } from '../chat/services.ts';
import { agentToolOptions } from './channel.ts';
import { maybeAutoExpression } from './expressions.ts';
import { startHelpTool } from './help.ts';
import { carryOut, makeWay } from './loop.ts';
import { startBrowserOperation } from './operations/browser/operation.ts';
import { startBrowserSection } from './operations/browser/section.ts';
import { startComputerManuals } from './operations/computer/manuals.ts';
import { startComputerOperations } from './operations/computer/operations.ts';
import { detectAgentRoots } from './operations/computer/roots.ts';
import { startMcp } from './operations/mcp/index.ts';
import { startMemoryOrganising, startRecallSearch } from './operations/memory.ts';
import { agentPromptTexts } from './operations/prompt-texts.ts';
import { startSkillPanel } from './operations/skills/panel.ts';
import { startWebSearch } from './operations/web-search/operation.ts';
import { OstrelOps } from './ops.ts';
import { startRunBar } from './run-bar.ts';
import { syncSkillKnowledge } from './skills.ts';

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
    hasOperation: (name) => OstrelOps.get(name) !== null,
    detectAgentRoots,
    resetAgentContinueBudget: makeWay,
    maybeAutoExpression,
    carryOut,
  });
  // Windows takes a second or two to answer, for which the first message needn't wait.
  void detectAgentRoots();
  void syncSkillKnowledge();
}
