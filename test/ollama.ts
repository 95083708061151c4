import { json, stream, type Answer } from './fake-provider.ts';

/** What the persona says, and what is left of her without her instructions. */
export const HERSELF = '你来了。';
export const A_STRANGER = '我是人工智能助手，有什么可以帮你？';

/** How many bytes of a prompt a model gets out of a token, on average. */
const BYTES_PER_TOKEN = 4.2;

/**
 * A server of the user's own that behaves like Ollama: it needs no key, and cuts a prompt that is longer than its context
 * from the front without a word. A stream tells the prompt's size only if the request asks for it.
 */
export const ollama =
  (context: number, models: readonly string[] | null = ['qwen3:8b']): Answer =>
  (request, response) => {
    if (request.path.endsWith('/models')) {
      const data = models?.map((id) => ({ id, object: 'model', created: 1_767_225_600, owned_by: 'library' })) ?? null;
      return json({ object: 'list', data })(request, response);
    }
    const { messages, model, stream: isStreamed, stream_options } = request.json;
    const prompt = messages.map(({ role, content }: any) => `<|im_start|>${role}\n${content}<|im_end|>\n`).join('');
    const length = Math.ceil(Buffer.byteLength(prompt) / BYTES_PER_TOKEN);
    const content = length > context ? A_STRANGER : HERSELF;
    const usage = { prompt_tokens: Math.min(length, context), completion_tokens: 9 };
    if (!isStreamed) {
      const message = { role: 'assistant', content };
      return json({ model, choices: [{ index: 0, message, finish_reason: 'stop' }], usage })(request, response);
    }
    const events = [
      { choices: [{ index: 0, delta: { role: 'assistant', content }, finish_reason: null }] },
      { choices: [{ index: 0, delta: { content: '' }, finish_reason: 'stop' }] },
      ...(stream_options?.include_usage ? [{ choices: [], usage }] : []),
    ];
    const lines = events.map((event) => `data: ${JSON.stringify({ model, ...event })}\n\n`);
    return stream([...lines, 'data: [DONE]\n\n'])(request, response);
  };
