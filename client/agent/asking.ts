/** Asks the persona's model while she does something: for her next step, or for words on how it went. */
import { pauseBeforeRetry, toClientApiError } from '../base/errors/client-api-error.ts';
import { unlessStopped } from '../base/unless-stopped.ts';
import { withDescription } from '../chat/prompt/pictures.ts';
import { isWithheld } from '../chat/withheld.ts';
import { patienceForReply, withChatDeadline } from '../chat/roleplay/ask-model.ts';
import { callAI } from '../chat/roleplay/call-ai.ts';
import type { AgentToolOptions } from '../chat/services.ts';
import { readReply, type Reply } from '../chat/turn/deliver.ts';
import { serviceOf } from '../providers/base-url.ts';
import { chatSettingsOf, fallbackChatChainSettings } from '../providers/models/pairs.ts';
import { type ChatTarget, freshReplyInfo } from '../providers/types.ts';
import { findConversation } from '../state/app-state.ts';
import { sentPicture } from '../state/sent-pictures.ts';
import { noteGoingOn } from './interruptions.ts';
import { WAIT_FOR_USER } from './notices.ts';
import { OstrelOps } from './ops.ts';
import { type AgentRun, messageOf, requestOf } from './run.ts';
import { confirmTask } from './under-way.ts';

/** The output limit of a step. Reasoning counts as output, and a step is useless without its operation. */
const AGENT_CONTINUE_OUTPUT_TOKEN_LIMIT = 4096;
/** How long a step may be decided without any sign of the reply. */
const AGENT_CONTINUE_CALL_DEADLINE_MS = 180_000;
const RETRY_PAUSE_MS = 800;

/**
 * The tools that the model can call now, with a record for the reply's calls, and the screenshot that the run has for
 * this request. Null when there is nothing.
 */
export function agentToolOptions(run?: AgentRun): AgentToolOptions | null {
  const tools = OstrelOps.toolsForAccess();
  const imageDataUrl = run?.takePicture();
  if (tools.length === 0 && !imageDataUrl) return null;
  return {
    ...(tools.length > 0 && { tools, replyInfo: freshReplyInfo() }),
    ...(imageDataUrl && { imageDataUrls: [imageDataUrl], directImage: true }),
  };
}

/** Asks for the persona's reply to a notice of the system. */
export async function askPersona(
  run: AgentRun,
  notice: string,
  offered = agentToolOptions(run),
  model = modelFor(run),
): Promise<Reply> {
  const { progress } = run;
  const conversation = findConversation(run.conversationId);
  const target = model ?? chatSettingsOf(conversation);
  const options = {
    ...offered,
    replyInfo: freshReplyInfo(),
    conversation,
    request: withDescription(requestOf(run), sentPicture(run.taskId)?.description),
    seesEarlierPictures: true,
    isRead: (words: string) => progress.isWorthReading(words),
    maxTokens: AGENT_CONTINUE_OUTPUT_TOKEN_LIMIT,
  };
  // Nobody hears what she says again once she is done.
  if (!progress.looksDone) noteGoingOn(run);
  const start = performance.now();
  // `unlessStopped` also ends the preparation of the request, which no signal reaches.
  const text = await unlessStopped(run.over, async () => {
    const answer = await withChatDeadline(
      (signal, onProgress) =>
        callAI(progress.hasAsked ? `${notice}\n${WAIT_FOR_USER}` : notice, { ...options, signal, onProgress }, target),
      patienceForReply(target, AGENT_CONTINUE_CALL_DEADLINE_MS),
      run.over,
      (minutes) => `这一步超过 ${minutes} 分钟没有任何结果，已停止等待。`,
    );
    await confirmTask(run);
    return answer;
  });
  console.log(`[Agent] 第 ${run.step} 步决定用时 ${((performance.now() - start) / 1000).toFixed(1)} 秒`);
  return readReply(text, { ...options, followsSteps: true });
}

/** Asks once more after a failure; that attempt goes to a fallback model if there is one. */
export async function askPersonaTwice(run: AgentRun, notice: string): Promise<Reply> {
  // The second attempt shows the same screenshot.
  const offered = agentToolOptions(run);
  try {
    return await askPersona(run, notice, offered);
  } catch (error) {
    const { code } = toClientApiError(error);
    // The same model would decline again, or be out of room again.
    const isFinal = code === 'MODEL_DECLINED' || code === 'CONTEXT_TOO_LONG';
    const fallback = fallbackModel(run);
    if (run.over.aborted || (isFinal && !fallback)) throw error;
    console.warn(`[Agent] 续跑失败（${code}），重试一次`);
    const waitMs = fallback ? RETRY_PAUSE_MS : pauseBeforeRetry(error, RETRY_PAUSE_MS);
    await run.wait(waitMs, waitMs > RETRY_PAUSE_MS ? `服务商要求等 ${Math.ceil(waitMs / 1000)} 秒再继续` : undefined);
    return askPersona(run, notice, offered, fallback);
  }
}

const fallbackModel = ({ conversationId }: AgentRun): ChatTarget | null =>
  fallbackChatChainSettings(findConversation(conversationId))[0] ?? null;

/** The conversation's own model, unless its service refuses the user's request, which each step repeats. */
function modelFor(run: AgentRun): ChatTarget | null {
  const service = serviceOf(chatSettingsOf(findConversation(run.conversationId) ?? null));
  const request = messageOf(run);
  return request && isWithheld(request, service) ? fallbackModel(run) : null;
}
