/** Puts what came of an operation into the conversation that asked for it, whatever is on the screen. */
import { generateId } from '../base/ids.ts';
import { AGENT_RESULT_HEADING, isAgentResult } from '../chat/turn/tool-replies.ts';
import { findConversation } from '../state/app-state.ts';
import { saveConversations } from '../state/conversations.ts';
import type { ChatMessage } from '../state/records.ts';
import { OstrelOps, type OperationResult } from './ops.ts';
import type { AgentRun } from './run.ts';

/** The answer to a tool call. The model sees it, the user doesn't. */
export function insertToolResult(run: AgentRun, toolCallId: string, { ok, text }: OperationResult) {
  const said = text.trim() || (ok ? '（这一步已完成，没有输出）' : '（这一步没有成功）');
  insert(run, { role: 'tool', toolCallId, text: said, hidden: true });
}

/** What came of an operation that was asked for by a tag, or a notice of the system. `asContext`: for the model alone. */
export function insertAgentResult(run: AgentRun, text: string, { asContext = false } = {}) {
  insert(run, { role: 'ai', text: `${AGENT_RESULT_HEADING}\n${text}`, ...(asContext && { hidden: true }) });
}

/** So many messages back, she may quote what she has read. */
const RECENT = 50;

/** What operations have returned lately, and others may have written: files, output and the like, but no manuals. */
export function recentResults({ conversationId }: AgentRun): string {
  const messages = findConversation(conversationId)?.messages.slice(-RECENT) ?? [];
  const manuals = new Set(OstrelOps.list().map(({ name }) => OstrelOps.manualFor(name)));
  const results = messages.filter(
    (message) => isAgentResult(message) || (message.role === 'tool' && !manuals.has(message.text)),
  );
  return results.map(({ text }) => text).join('\n');
}

function insert({ conversationId }: AgentRun, message: Pick<ChatMessage, 'role' | 'text'> & Partial<ChatMessage>) {
  const conversation = findConversation(conversationId);
  if (!conversation) return;
  conversation.messages.push({ id: generateId(), timestamp: new Date().toLocaleTimeString(), ...message });
  saveConversations();
}
