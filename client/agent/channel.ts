/** Which way a model can ask for operations: by calling tools, or by writing tags into its reply. */
import type { AgentToolOptions } from '../chat/services.ts';
import { toolsAllowedFor } from '../providers/chat/refusals.ts';
import { type ChatTarget, freshReplyInfo } from '../providers/types.ts';
import { OstrelOps } from './ops.ts';

/** The tools that can be called now, with a record for the reply's calls. Null when there are none. */
export function agentToolOptions(): AgentToolOptions | null {
  const tools = OstrelOps.toolsForAccess();
  return tools.length > 0 ? { tools, replyInfo: freshReplyInfo() } : null;
}

/** Offering tools proves nothing: some gateways drop them without a word. */
let toolsWork = false;

/** A tool that the model called has returned. */
export function noteToolsWork() {
  toolsWork = true;
}

/** False once the model's gateway has refused them. */
export const mayCallTools = ({ baseUrl, model }: ChatTarget) => toolsAllowedFor(baseUrl, model);

/** Until tools are known to work, the prompt for this model also teaches the tags. */
export const shouldTeachTags = (target: ChatTarget) => !toolsWork || !mayCallTools(target);
