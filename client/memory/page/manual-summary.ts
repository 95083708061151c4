/** A summary that the user or the persona has asked for, and what becomes of it. */
import { memoryCoreIsEmpty } from '../../../common/memory.ts';
import { cutText } from '../../base/text.ts';
import { closeComposerToolsMenu } from '../../conversation/composer/tools-menu.ts';
import { state } from '../../state/app-state.ts';
import { controls } from '../../ui/controls.ts';
import { showCustomAlert, showToast } from '../../ui/dialogs.ts';
import { elements } from '../../ui/elements.ts';
import { showClientApiError } from '../../ui/error-alert.ts';
import { formatMemoryForPrompt } from '../prompt/index.ts';
import { requestMemorySummary, type SummaryResult } from '../summary/index.ts';

const PREVIEW_LENGTH = 400;

/** What the user and the model read when nothing came of it. */
const FAILURES = {
  busy: ['记忆整理正在进行中，请稍候。', '记忆整理正在进行中'],
  empty: ['当前会话还没有可整理的内容，先和欧丝翠聊几句吧。', '当前会话还没有可整理的内容'],
  'parse-fail': ['模型返回的整理结果格式异常，请稍后再试。', '模型返回的整理结果格式异常'],
} as const;

let isRunning = false;

export function startSummaryButtons() {
  controls.summariseMemory.provide((conversationId) => {
    const outcome = runManualMemorySummary(conversationId);
    // A summary can take a minute, and on a narrow page no mark is in sight.
    if (isRunning) void outcome.finally(showToast('正在整理记忆，好了会告诉你'));
    return outcome;
  });
}

/** Shows the outcome, and returns it for the model. Never rejects. */
export async function runManualMemorySummary(
  conversationId = state.currentConversationId ?? '',
): Promise<{ ok: boolean; text: string }> {
  let result: SummaryResult;
  try {
    result = await summariseInSight(conversationId);
  } catch (error) {
    console.warn('[记忆] 手动整理失败:', error);
    showClientApiError(error);
    return { ok: false, text: `记忆整理失败：${(error as Error).message}` };
  }
  if (!result.ok) {
    const [message, text] = FAILURES[result.reason];
    void showCustomAlert(message, '记忆整理', { plain: true });
    return { ok: false, text };
  }
  if (memoryCoreIsEmpty(result.noted)) {
    const rest = result.isChanged ? '已有的记忆重新整理过了' : '记忆没有变化';
    void showCustomAlert(`这段对话里没有新的内容要记，${rest}。`, '记忆整理', { plain: true });
    return { ok: true, text: `当前对话没有新的内容要记，${rest}。` };
  }
  const preview = cutText(readable(formatMemoryForPrompt(1, result.noted)) || '（记忆内容已保存）', PREVIEW_LENGTH);
  const told = '当前对话已整理完毕，经历已汇入欧丝翠的通用记忆本，所有对话都会记得。';
  void showCustomAlert(`${told}\n\n${preview}`, '记忆整理完成', { plain: true });
  return { ok: true, text: '当前对话已整理完毕，经历已汇入长期记忆。' };
}

/**
 * The headings of the prompt speak to the persona: "## 约定（你与用户的约定）". A plan without a date begins with the colon
 * that would follow the date.
 */
const readable = (memory: string) =>
  memory
    .replace(/^## ([^（\n]+).*$/gm, '\n【$1】')
    .replace(/^: /gm, '')
    .trim();

/** Summarises a conversation, and meanwhile marks the buttons as busy. Automatic summaries don't. */
async function summariseInSight(conversationId: string): Promise<SummaryResult> {
  if (state.memorySummaryRunning) return { ok: false, reason: 'busy' };
  try {
    const summary = requestMemorySummary(conversationId);
    setManualMemoryUi(state.memorySummaryRunning);
    return await summary;
  } finally {
    setManualMemoryUi(false);
    // An open menu would cover the outcome.
    closeComposerToolsMenu();
  }
}

function setManualMemoryUi(running: boolean) {
  isRunning = running;
  const { memoryBtn, memoryNowBtn, initialComposerMemoryBtn, composerMemoryBtn } = elements;
  for (const button of [memoryBtn, memoryNowBtn, initialComposerMemoryBtn, composerMemoryBtn]) {
    // A disabled button would lose the focus.
    button!.ariaDisabled = running ? 'true' : null;
    button!.classList.toggle('is-running', running);
  }
  const { memoryStatusDot, initialComposerMemoryStatus, composerMemoryStatus } = elements;
  for (const mark of [memoryStatusDot, initialComposerMemoryStatus, composerMemoryStatus])
    mark!.classList.toggle('hidden', !running);
}
