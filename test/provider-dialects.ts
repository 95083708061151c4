import { float32ToWavBase64 } from '../client/providers/speech/wav.ts';
import { ADDRESSES } from '../common/services.ts';
import {
  anthropicError,
  anthropicMessages,
  chatCompletions,
  openAIError,
  openAIResponses,
  type ChatDialect,
  type ModelReply,
} from './chat-dialects.ts';
import { json, stream, type Answer, type Ending, type FakeProvider, type ReceivedRequest } from './fake-provider.ts';
import { standIns } from './stand-ins.ts';

/** What a provider answers, whatever it is asked. */
export interface Speech {
  /** The reply's text, or how it follows from the request. For a recording, what was heard. */
  text?: string | ((request: ReceivedRequest) => string);
  reasoning?: string;
  /** The field in which chat completions hold the reasoning, `reasoning_content` unless it is set. */
  reasoningField?: string;
  /**
   * The calls of tools, whose arguments are JSON text. Without ids of their own, they get "call_0", "call_1" and so on.
   */
  toolCalls?: { id?: string; name: string; arguments: string; extra_content?: object }[];
  /** How many tokens the reply takes. Where the request allows fewer, half the text comes, and of the last call only the name. */
  tokens?: number;
  /** What the model says when it declines; may be empty. It does so at once, or halfway through a text that is given. */
  declines?: string;
  /** Refuses chat requests that carry one of these fields; "image_url" stands for a picture. */
  refuses?: string[];
  /** The only key that is let in. Without it, no key is needed. */
  key?: string;
  /** The models on its list. Embeddings and rerank refuse any other. */
  models?: string[];
  /** The vector of a text. */
  embed?: (text: string) => number[];
  /** How well a document answers a query, from 0 to 1. */
  score?: (document: string, query: string) => number;
  /** How long each voice sounds. */
  soundMs?: number;
  /** The number of pieces in which each text is streamed. */
  chunks?: number;
  /** The pause after each event of a stream. */
  pauseMs?: number;
  /** How a stream ends. Any way but "end" comes halfway through. */
  ending?: Ending;
  /** What becomes of a stream's events on their way. */
  passOn?: ((events: string[]) => string[]) | undefined;
}

/**
 * Answers each request as a real provider would, by its path and body: chat in three dialects,
 * plain and streamed, with pictures or without; model lists, embeddings and rerank; speech of all vendors.
 */
export function speaks(speech: Speech = {}): Answer {
  return (request, response) => answerTo(request, speech)(request, response);
}

/** A `fetch` for tests without a server: whoever asks a vendor that the product knows by name meets this provider. */
export function fetchFrom({ url }: FakeProvider): typeof fetch {
  const standIn = standIns(Object.fromEntries(Object.keys(ADDRESSES).map((name) => [name, url])));
  const send = globalThis.fetch;
  return (address, options) => send(standIn(new URL(String(address))), options);
}

const CHAT: Record<string, ChatDialect> = {
  completions: chatCompletions,
  messages: anthropicMessages,
  responses: openAIResponses,
};

const ANTHROPIC_KEY_REFUSED = anthropicError('invalid x-api-key', 'authentication_error');
const OPENAI_KEY_REFUSED = openAIError('Incorrect API key provided', null, 'invalid_api_key');

/** How SiliconFlow says it. */
const MODEL_UNKNOWN = { code: 20012, message: 'Model does not exist. Please check it carefully.', data: null };

function answerTo(request: ReceivedRequest, speech: Speech): Answer {
  const { pathname, searchParams } = new URL(request.path, 'http://provider');
  const resource = pathname.split('/').at(-1) ?? '';
  const { headers, json: body } = request;
  // DashScope's sounds need no key, only their address.
  if (resource === TONE_NAME) return stream([tone(speech)], 'end', 'audio/wav');

  const anthropic = resource === 'messages' || 'x-api-key' in headers;
  const key = anthropic ? headers['x-api-key'] : (headers['api-key'] ?? headers.authorization?.replace('Bearer ', ''));
  if (speech.key && key !== speech.key) return json(anthropic ? ANTHROPIC_KEY_REFUSED : OPENAI_KEY_REFUSED, 401);

  if (resource === 'models') return json(anthropic ? anthropicModels(speech, searchParams) : openAIModels(speech));
  // Jina lists its models with an owner, and takes them without.
  const isUnknown = speech.models?.every((name) => name.replace(/^jina-ai\//, '') !== body?.model);
  if (isUnknown && ['embeddings', 'rerank'].includes(resource)) return json(MODEL_UNKNOWN, 400);
  if (resource === 'embeddings') return json(embeddings(speech, body));
  if (resource === 'rerank') return json(ranking(speech, body));
  if (resource === 'speech') return stream([tone(speech)], 'end', 'audio/mpeg');
  if (resource === 't2a_v2' && !(body.voice_setting.vol > 0))
    return json({ base_resp: { status_code: 2013, status_msg: 'invalid params, vol must be greater than 0' } });
  if (resource === 't2a_v2')
    return json({
      data: { audio: tone(speech).toString('hex') },
      base_resp: { status_code: 0, status_msg: 'success' },
    });
  if (resource === 'generation') return dashScope(request, speech);
  if (resource === 'completions' && body?.audio) return json(spokenCompletion(body, speech));
  const dialect = CHAT[resource];
  return dialect
    ? chat(dialect, request, speech)
    : json(openAIError(`Invalid URL (${request.method} ${pathname})`), 404);
}

function chat(dialect: ChatDialect, request: ReceivedRequest, speech: Speech): Answer {
  const { refuses = [], pauseMs = 0, ending = 'end' } = speech;
  const refused = refuses.find((field) => (field === 'image_url' ? hasPicture(request) : field in request.json));
  if (refused) return json(dialect.refusal(refused), 400);

  const reply = modelReply(request, speech);
  if (!request.json.stream) return json(dialect.plain(reply));

  const events = dialect
    .events(reply)
    .map((data) => `${data.type ? `event: ${data.type}\n` : ''}data: ${JSON.stringify(data)}\n\n`);
  if (dialect === chatCompletions) events.push('data: [DONE]\n\n');
  if (ending !== 'end') events.splice(events.length / 2);
  return stream(
    (speech.passOn?.(events) ?? events).flatMap((event) => [event, pauseMs]),
    ending,
  );
}

/** Whether a chat request of any dialect shows the model a picture. */
export function hasPicture({ body }: ReceivedRequest): boolean {
  return /"type":"(image_url|image|input_image)"/.test(body);
}

function replyText(request: ReceivedRequest, { text = '你好。' }: Speech): string {
  return typeof text === 'function' ? text(request) : text;
}

function modelReply(request: ReceivedRequest, speech: Speech): ModelReply {
  const { reasoning = '', reasoningField = 'reasoning_content', toolCalls = [], tokens = 0, chunks = 3 } = speech;
  const { max_tokens, max_completion_tokens, max_output_tokens } = request.json;
  const isCutOff = tokens > (max_tokens ?? max_completion_tokens ?? max_output_tokens ?? Infinity);
  const text = speech.declines === undefined || speech.text ? replyText(request, speech) : '';
  const calls = toolCalls.map((call, index) => ({ id: `call_${index}`, ...call }));
  if (isCutOff && calls.length > 0) calls.at(-1)!.arguments = '';
  return {
    model: request.json.model,
    text: isCutOff || speech.declines !== undefined ? text.slice(0, text.length / 2) : text,
    reasoning,
    reasoningField,
    calls,
    isCutOff,
    refusal: speech.declines,
    cut(whole) {
      const characters = [...whole];
      const start = (piece: number) => Math.floor((piece * characters.length) / chunks);
      return Array.from({ length: chunks }, (_, at) => characters.slice(start(at), start(at + 1)).join('')).filter(
        Boolean,
      );
    },
  };
}

function openAIModels({ models = [] }: Speech) {
  return {
    object: 'list',
    data: models.map((id) => ({ id, object: 'model', created: 1_767_225_600, owned_by: 'provider' })),
  };
}

/** Anthropic's list of models. It comes in pages, of 20 unless the request says otherwise. */
function anthropicModels({ models = [] }: Speech, query: URLSearchParams) {
  const start = models.indexOf(query.get('after_id') ?? '') + 1;
  const page = models.slice(start, start + Number(query.get('limit') ?? 20));
  return {
    data: page.map((id) => ({ type: 'model', id, display_name: id, created_at: '2026-01-01T00:00:00Z' })),
    first_id: page[0] ?? null,
    last_id: page.at(-1) ?? null,
    has_more: start + page.length < models.length,
  };
}

/** Embeds texts. Unless told otherwise, a text's vector counts its characters by their codes. */
function embeddings({ embed = countCharacters }: Speech, { model, input }: any) {
  const data = [input].flat().map((text, index) => ({ object: 'embedding', index, embedding: embed(text) }));
  return { object: 'list', data, model, usage: { prompt_tokens: 10, total_tokens: 10 } };
}

function countCharacters(text: string): number[] {
  const counts: number[] = Array(16).fill(0);
  for (const character of text) counts[character.codePointAt(0)! % 16]! += 1;
  return counts;
}

/** Ranks documents. Unless told otherwise, one scores by the share of the query's characters that it holds. */
function ranking({ score = sharedCharacters }: Speech, { model, query, documents, top_n = documents.length }: any) {
  const results = (documents as string[])
    .map((text, index) => ({ index, relevance_score: score(text, query) }))
    .sort((a, b) => b.relevance_score - a.relevance_score)
    .slice(0, top_n);
  return { model, results, usage: { total_tokens: 10 } };
}

function sharedCharacters(document: string, query: string): number {
  const characters = [...query];
  return characters.filter((character) => document.includes(character)).length / characters.length;
}

/** The sound of every voice. Players look into the file, so it also passes for an MP3. */
function tone({ soundMs = 100 }: Speech): Buffer {
  const samples = Float32Array.from({ length: 24 * soundMs }, (_, at) => Math.sin(at / 10) / 4);
  return Buffer.from(float32ToWavBase64(samples, 24_000), 'base64');
}
const TONE_NAME = 'tone.wav';

/** MiMo's speech, which comes as a chat reply. */
function spokenCompletion({ model }: any, speech: Speech) {
  const message = { role: 'assistant', content: '', audio: { id: 'audio_1', data: tone(speech).toString('base64') } };
  return {
    id: 'chatcmpl-1',
    object: 'chat.completion',
    model,
    choices: [{ index: 0, message, finish_reason: 'stop' }],
  };
}

/** DashScope, which speaks and listens at one address. */
function dashScope(request: ReceivedRequest, speech: Speech): Answer {
  const { input } = request.json;
  // A Chinese character counts as two.
  if (input.text?.replace(/[^\0-\x7F]/g, '**').length > 600)
    return json({ code: 'InvalidParameter', message: 'Range of input length should be [0, 600]' }, 400);
  if (input.text) return json({ output: { audio: { url: `http://${request.headers.host}/${TONE_NAME}` } } });

  const [{ audio, input_audio }] = input.messages[0].content;
  const [, recording] = (audio ?? input_audio.data).split(',');
  const isSilent = Buffer.from(recording, 'base64')
    .subarray(44)
    .every((byte) => byte === 0);
  if (isSilent) return json({ code: 'ASR_RESPONSE_HAVE_NO_WORDS', message: 'ASR_RESPONSE_HAVE_NO_WORDS' }, 400);
  const content = [{ text: replyText(request, speech) }];
  return json({ output: { choices: [{ finish_reason: 'stop', message: { role: 'assistant', content } }] } });
}
