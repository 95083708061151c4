/** Finds the operation tags of a reply and what they ask for, such as "[操作:保存文件 %DESKTOP%\诗.txt|春眠不觉晓]". */
import { quoteTalk } from '../../common/log-quotations.ts';
import { thrownMessage } from '../base/errors/thrown.ts';
import { uniqueBy } from '../base/unique.ts';
import { findReplyTags, stripReplyTags, TAG_NAMES } from '../chat/roleplay/reply-tags.ts';
import { agent } from '../chat/services.ts';
import { getCurrentConversation, state } from '../state/app-state.ts';
import { adviceForHalf } from './notices.ts';
import { inUsualWords, readOperation, type TagStep } from './tag-grammar.ts';

const BROKEN_TAG = {
  failure: '操作标签没有写完整，或者里面的方括号不成对，看不出它到哪里结束，所以没有执行。',
  advice: '里面的方括号要成对，单独的方括号要放在引号里。',
};

interface OperationHandler {
  test(content: string): unknown;
  run(content: string): unknown;
}

const handlers = new Set<OperationHandler>();

/** Offers a tag to the plug-ins before the built-in operations. If one plug-in fails, the others are asked. */
function isTakenByPlugin(content: string): boolean {
  return [...handlers].some(({ test, run }) => {
    try {
      if (!test(content)) return false;
      run(content);
      return true;
    } catch (error) {
      console.warn('[Tags] 扩展操作处理器出错:', error);
      return false;
    }
  });
}

function readTag(content: string): TagStep | void {
  if (isTakenByPlugin(content)) return;
  const words = inUsualWords(content);
  return words ? readTag(words) : readOperation(content);
}

const operationTags = (text: string) => findReplyTags(text).filter(({ name, content }) => name === '操作' && content);

/** The steps that a reply's tags ask for, in their order. Plug-ins carry out their own tags at once. */
export function dispatchOperations(text: string): TagStep[] {
  const steps = operationTags(text).flatMap(({ content, isWhole }): TagStep | [] => {
    if (!isWhole) return { ...BROKEN_TAG, advice: adviceForHalf(content) || BROKEN_TAG.advice, words: content };
    try {
      const step = readTag(content);
      if (!step) return [];
      return 'failure' in step ? { ...step, words: content } : step;
    } catch (error) {
      console.warn(`[Tags] 执行${quoteTalk(content)}失败:`, error);
      return { failure: `执行出错：${thrownMessage(error)}`, words: content };
    }
  });
  // The same operation may run twice, but the user reads the same notice or failure only once.
  return uniqueBy(steps, (step) => ('operation' in step ? step : 'failure' in step ? step.failure : step.notice));
}

/** Carries out tags for a plug-in. The results go to the open conversation or, if none is open, to the first. */
function carryOutForPlugin(taggedText: string) {
  const { id: conversationId = '' } = getCurrentConversation() ?? state.conversations[0] ?? {};
  if (taggedText) agent.current?.carryOut({ conversationId, messageId: '' }, { taggedText, toolCalls: [] });
}

export const OstrelTags = {
  TAG_NAMES,

  strip: (text?: string | null): string => stripReplyTags(text ?? ''),

  /** Does all that a text asks for, as if the persona had said it now. */
  drive: (text: string) => carryOutForPlugin(text),

  /** Carries out only the operation tags of a text. */
  dispatchOperations: (text: string) =>
    carryOutForPlugin(
      operationTags(text)
        .filter(({ isWhole }) => isWhole)
        .map(({ start, end }) => text.slice(start, end))
        .join(''),
    ),

  /** The contents of a reply's operation tags, including those that can't be carried out. */
  extractOperations: (text: string): string[] => operationTags(text).map(({ content }) => content),

  /** Adds a handler for operations that only a plug-in can carry out. Returns a function that removes it. */
  registerOperationHandler(test: OperationHandler['test'], run: OperationHandler['run']): () => void {
    const handler = { test, run };
    handlers.add(handler);
    return () => void handlers.delete(handler);
  },
};
