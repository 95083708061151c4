/** Whatever a model, a service or a file says, it is read in the time that its length asks for. */
import { expect, test } from 'vitest';
import { asksUser } from './agent/asks-user.ts';
import { readPasted } from './agent/operations/mcp/import.ts';
import { parsePhoneOperation, phoneStepsIn } from './agent/operations/phone/parser.ts';
import { parseUiNodes } from './agent/operations/phone/screen/nodes.ts';
import { dispatchOperations } from './agent/tags.ts';
import { parseTaskTag } from './agent/tasks/timing.ts';
import { toClientApiError } from './base/errors/client-api-error.ts';
import { retryDelayIn } from './base/errors/reply-errors.ts';
import { OstrelReadme } from './base/markdown/index.ts';
import { inUsualBrackets } from './chat/roleplay/reply-tags.ts';
import { closeVoiceScript, sanitizeTtsText, splitVoiceReply } from './chat/spoken-text.ts';
import { renderMessageText } from './conversation/history/message-text.ts';
import { autoNameConversation } from './conversation/lifecycle/auto-title.ts';
import { sanitizeStreamingPreviewText } from './conversation/turns/live-turns.ts';
import { readSummary } from './memory/summary/answer.ts';
import { keyOf } from './memory/summary/wording.ts';
import { mendedArguments } from './providers/chat/arguments.ts';
import { normalizeChatReply } from './providers/chat/reply.ts';
import { type FunctionTool, freshReplyInfo } from './providers/types.ts';
import { tidyAddress, tidyKey } from './settings/pasted.ts';

/**
 * In characters. A pattern whose work grows with the square of the length would need some 40
 * billion steps for this, far beyond the limit below, while linear work stays well under it.
 */
const LENGTH = 200_000;
const TOOL: FunctionTool = { type: 'function', function: { name: 'save_file', description: '', parameters: {} } };

/**
 * What a reader returns is thrown away, so an array merely runs several of them on the same text.
 * Some put the text behind a beginning such as "[操作:", without which it would not get as far as
 * their inner patterns.
 */
const READERS: Record<string, (text: string) => unknown> = {
  'a reply that arrives': sanitizeStreamingPreviewText,
  'a whole reply': (text) => normalizeChatReply(text, { ...freshReplyInfo(), finishReason: 'length' }, [TOOL]),
  'a message': renderMessageText,
  'a manual': OstrelReadme.render,
  'a voice script': (text) => [splitVoiceReply(text), closeVoiceScript(text), sanitizeTtsText(text)],
  'a question': asksUser,
  'tags for plug-ins': inUsualBrackets,
  'the tag of an operation': (text) => dispatchOperations(`[操作:${text}]`),
  'a reminder': parseTaskTag,
  'a step on the phone': (text) => phoneStepsIn(`[操作:${text}`).map(parsePhoneOperation),
  'a place on the phone': (text) => parsePhoneOperation(`手机点击 ${text} 处`),
  'a screen of the phone': (text) => parseUiNodes(`#1 ${text}可点[1,1]`),
  'the arguments of a tool': (text) => mendedArguments(text, {}),
  'a summary': (text) => [readSummary(text, '欧丝翠'), keyOf(text)],
  'a failure': (text) => [toClientApiError(new Error(text)), retryDelayIn(text)],
  'a pasted tool server': readPasted,
  'a title': (text) => autoNameConversation([{ id: '', role: 'user', text, timestamp: '' }]),
  'an address': (text) => tidyAddress(text),
  'a key': tidyKey,
};

/** What patterns stumble over, many times in a row: beginnings without an end, and what two of their parts could take. */
const PIECES = [
  ...[
    ' ',
    '\r',
    'a',
    '：',
    '。',
    '/',
    '"',
    '\\"',
    '“',
    '[',
    '](',
    '`',
    '$',
    '*',
    '|\n',
    '# ',
    '咦',
    '过3 天3 天',
    'retry',
    '/*',
    'sk-1 ',
    'AIza',
    '•• ',
    '(1,1)id=',
  ],
  ...['[操作:', '【任务:', '〔以下说于', '<think>', '</voice_jp><voice_jp>', '<scene>', '{"a":', '{}', '[TOOL_CALLS]'],
  ...['<tool_call>', '<function=a', '<parameter=a>', '<|tool_call_begin|> ', '<|channel|> ', '<|im_end|> '],
];

test.each(Object.entries(READERS))('%s takes no longer than its length asks for', (_, read) => {
  // Keeps the texts that took too long. Each piece gives three: a bare run, a run that ends in
  // another character, so that a match up to the end fails late, and one piece before a long
  // stretch of blanks.
  const slow = PIECES.flatMap((piece) => {
    // repeat drops the fraction: a piece of 7 characters is repeated 28571 times, which gives
    // 199,997 characters.
    const many = piece.repeat(LENGTH / piece.length);
    return [many, `${many}你`, `${piece}${' '.repeat(LENGTH)}x`];
  }).filter((text) => {
    // CPU time, since a busy machine doesn't change it much.
    const start = process.cpuUsage();
    try {
      read(text);
    } catch (error) {
      // A reader may reject nonsense with an error, since only its time counts here. A RangeError
      // is what the engine throws when the stack overflows, as recursion might on 40,000 nested
      // "{"a":", so that one fails the test.
      if (error instanceof RangeError) throw error;
    }
    // cpuUsage counts in microseconds and, given the start, returns the difference: 2,500,000
    // becomes 2500 ms, which is over the limit of 2000.
    return process.cpuUsage(start).user / 1000 > 2000;
  });
  // Comparing beginnings with an empty list makes a failure show which piece was slow, without
  // printing 200,000 characters for each.
  expect(slow.map((text) => text.slice(0, 40))).toEqual([]);
});
