/** OpenAI-compatible speech: what fits the service at an address, and what users have to know of it. */
import { chatUrl, SERVICES, serviceAt, type SpeechOffer } from '../../../common/services.ts';
import type { ProtocolPreset } from '../../state/config/presets.ts';

/** Where new providers are asked once OpenAI's own speech has ended. */
const SUCCESSOR = SERVICES.siliconflow;
const SUCCESSOR_URL = chatUrl('siliconflow');

function offerAt(address: string): SpeechOffer {
  const id = serviceAt(address);
  return (id && SERVICES[id].speech) || {};
}

/** Whether the service at an address has ended its speech. */
export function hasSpeechEnded(address: string): boolean {
  const { ends } = offerAt(address);
  return ends !== undefined && Date.now() >= Date.parse(ends);
}

/**
 * A template with the model and the voice that fit a provider's address. Without an address, it is for a new provider,
 * which isn't led to a service that has ended.
 */
export function fittedTemplate(template: ProtocolPreset, address = ''): ProtocolPreset {
  if (template.id !== 'openai-tts') return template;
  const baseUrl = hasSpeechEnded(template.baseUrl) ? SUCCESSOR_URL : template.baseUrl;
  const { model = template.model, voice = template.voice } = offerAt(address || baseUrl);
  return { ...template, baseUrl, model, voice };
}

/** A voice as the service at an address calls it: SiliconFlow's have the model's name before their own. */
export const voiceAt = (address: string, model: string, voice: string) =>
  serviceAt(address) === 'siliconflow' && !voice.includes(':') ? `${model}:${voice}` : voice;

/** Tells the user that the speech of the service at an address ends or has ended, and what to do; else empty. */
export function speechEndNote(address: string): string {
  const id = serviceAt(address);
  const { ends } = offerAt(address);
  if (!id || !ends) return '';
  const { name } = SERVICES[id];
  const day = new Date(ends).toLocaleDateString('zh-CN', { dateStyle: 'long', timeZone: 'UTC' });
  const end = hasSpeechEnded(address)
    ? `${name} 已停用语音接口。`
    : `${name} 的语音接口 ${day}停用，之后没有替代的模型。`;
  return `${end}请换成别家的接口地址和 Key，例如${SUCCESSOR.name} ${SUCCESSOR_URL}，或者自己的语音服务。`;
}
