/** What a stand-in for a real service is, and what most of them share. */
import type { ChatApiFormat } from '../../client/state/config/formats.ts';
import type { Refusal } from '../refusals.ts';

/** One model of a service, with all that it refuses: its users meet that together. */
export interface RealService {
  /** The address that users enter. */
  baseUrl: string;
  format: ChatApiFormat;
  model: string;
  refusals: readonly Refusal[];
  /** What is refused in other formats at the same address. A format that isn't here has no address there. */
  also?: Partial<Record<ChatApiFormat, readonly Refusal[]>>;
  /** Whether the model takes words alone. */
  isBlind?: boolean;
  /** Whether it refuses all tools. */
  hasNoTools?: boolean;
  /** Whether the model thinks before it answers this request. */
  thinks?(body: any): boolean;
  /** Where its thoughts stand in a reply of chat completions; by default in `reasoning_content`. */
  thoughtsIn?: 'reasoning' | 'text' | 'nowhere';
  /** How many tokens its thoughts take of the limit, if that is unusual. */
  thoughtTokens?: number;
  /** The service's own kind of id for a tool call, of which the conversation has had `before`. */
  callId?(name: string, before: number): string;
  /** What comes with a tool call, and has to come back with it. */
  callExtra?: object;
  /** What becomes of a stream's events on their way. */
  passOn?(events: string[], body: any): string[];
}

/** Services by name. The names are kept as a type, so that a wrong one doesn't compile. */
export const table = <Name extends string>(services: Readonly<Record<Name, RealService>>) => services;

export const randomText = (length: number) => crypto.randomUUID().replaceAll('-', '').slice(0, length);

// When models think

export const always = () => true;
export const thinksUnlessTold = ({ thinking }: any): boolean => thinking?.type !== 'disabled';

/** The level of thinking that a request asks for, in whichever format. */
export const effortIn = ({ reasoning_effort, reasoning, output_config }: any): string | undefined =>
  reasoning_effort ?? reasoning?.effort ?? output_config?.effort;
export const thinksUnlessEffortIsNone = (body: any): boolean => effortIn(body) !== 'none';

/** The switch in the prompt template of most open models. */
export const thinksByTemplate = ({ chat_template_kwargs: template }: any): boolean =>
  template?.enable_thinking !== false;
