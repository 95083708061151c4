/** Model servers on the user's own computer. Most ignore what they don't know. */
import { field, eachCall, eachMessage, first, llamaCpp, openAI, vllm } from '../refusals.ts';
import { randomText, table, thinksByTemplate, thinksUnlessEffortIsNone } from './service.ts';

/**
 * Shared ending of two messages below, whose openings differ by server.
 */
const ALTERNATE = 'roles must alternate user/assistant/user/assistant/...';

/**
 * Both Ollama entries use it. For the model that can't think, a second refusal follows: "high" is
 * a valid level here and fails there, "minimal" fails both, and "none" passes both.
 */
const ollamaLevels = field(
  'reasoning_effort',
  (value) => openAI(`invalid reasoning value: '${value}' (must be "high", "medium", "low", or "none")`),
  (value: string) => !['high', 'medium', 'low', 'none'].includes(value),
);

/**
 * The two entries that want alternating roles compare "is a user message" with "is at an even
 * position", so position 0 must be the user's and position 1 must not. Gemma counts every message
 * and turns down a leading system message separately. Mistral filters first: system messages, tool
 * results and assistant messages with calls drop out, and positions are counted in what remains.
 * User, call, result, assistant thus becomes user, assistant, and passes.
 */
export const localServers = table({
  ollama: {
    baseUrl: 'http://localhost:11434/v1',
    format: 'openai-compatible',
    model: 'qwen3.5:9b',
    thinks: thinksUnlessEffortIsNone,
    thoughtsIn: 'reasoning',
    refusals: [ollamaLevels],
  },
  'ollama without thinking': {
    baseUrl: 'http://localhost:11434/v1',
    format: 'openai-compatible',
    model: 'gemma3:4b',
    hasNoTools: true,
    refusals: [
      ollamaLevels,
      field('tools', () => openAI('registry.ollama.ai/library/gemma3:4b does not support tools')),
      field(
        'reasoning_effort',
        () => openAI('"gemma3:4b" does not support thinking'),
        (value) => value !== 'none',
      ),
    ],
  },
  'llama.cpp': {
    baseUrl: 'http://localhost:8080/v1',
    format: 'openai-compatible',
    model: 'qwen3.5-9b',
    // Either switch is enough to stop it: both the template and the effort must leave thinking on.
    thinks: (body) => thinksByTemplate(body) && thinksUnlessEffortIsNone(body),
    refusals: [],
  },
  vllm: {
    baseUrl: 'http://localhost:8000/v1',
    format: 'openai-compatible',
    model: 'Qwen/Qwen3.6-27B',
    thinks: thinksByTemplate,
    thoughtsIn: 'reasoning',
    refusals: [],
  },
  'gemma behind vllm': {
    baseUrl: 'http://localhost:8000/v1',
    format: 'openai-compatible',
    model: 'google/gemma-2-27b-it',
    hasNoTools: true,
    isBlind: true,
    refusals: [
      field(
        'reasoning_effort',
        (value) =>
          vllm(
            `[{'type': 'literal_error', 'loc': ('body', 'reasoning_effort'), 'msg': "Input should be 'low', 'medium' or 'high'", 'input': '${value}', 'ctx': {'expected': "'low', 'medium' or 'high'"}}]`,
          ),
        (value: string) => !['low', 'medium', 'high'].includes(value),
      ),
      field('tools', () =>
        vllm('"auto" tool choice requires --enable-auto-tool-choice and --tool-call-parser to be set'),
      ),
      ({ messages }) => (messages[0].role === 'system' ? vllm('System role not supported') : null),
      eachMessage(({ role }, at) => (role === 'user') !== (at % 2 === 0) && vllm(`Conversation ${ALTERNATE}`)),
    ],
  },
  'mistral in llama.cpp': {
    baseUrl: 'http://localhost:8080/v1',
    format: 'openai-compatible',
    model: 'mistral-nemo',
    isBlind: true,
    // Has to match the refusal below, which compares the length with 9, or ids made here would be
    // refused when they come back.
    callId: () => randomText(9),
    refusals: [
      // Calls and their results don't count.
      ({ messages }) =>
        first(
          messages.filter(({ role, tool_calls }: any) => role === 'user' || (role === 'assistant' && !tool_calls)),
          ({ role }: any, at) =>
            (role === 'user') !== (at % 2 === 0) &&
            llamaCpp(`After the optional system message, conversation ${ALTERNATE}`),
        ),
      eachCall(({ id }) => id.length !== 9 && llamaCpp('Tool call IDs should be alphanumeric strings with length 9!')),
    ],
  },
});
