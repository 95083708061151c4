/*
 * Looks up the writer of the agent's text for a place of the prompt and calls it with the turn, so
 * the list returned holds one string, even where that is empty.
 */
import type { AgentPromptPlace, PromptTurn } from '../../chat/services.ts';
import { agentCapabilityText, agentIntentManualText, agentToolConductText } from '../prompt-texts.ts';
import {
  agentCommandSkillText,
  agentComputerUnavailableSkillText,
  agentDisabledSkillText,
} from './computer/prompt-texts.ts';
import { agentRootsText } from './computer/roots.ts';

const TEXTS: Record<AgentPromptPlace, (turn: PromptTurn) => string> = {
  // The record's type demands an entry for each place, so one without text returns ''.
  phone: () => '',
  computerOff: agentDisabledSkillText,
  computerAbsent: agentComputerUnavailableSkillText,
  // The roots are read at each call, not when the module loads.
  capabilities: (turn) => agentCapabilityText(turn, agentRootsText()),
  conduct: agentToolConductText,
  manuals: (turn) => agentIntentManualText(turn, agentRootsText()),
  command: agentCommandSkillText,
};

/** The agent's texts for one place of the prompt; an empty one is left out there. */
export const agentPromptTexts = (place: AgentPromptPlace, turn: PromptTurn): string[] => [TEXTS[place](turn)];
