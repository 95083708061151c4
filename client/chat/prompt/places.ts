import { port } from '../../base/port.ts';
import type { Conversation } from '../../state/records.ts';

/** The turn that a prompt is built for. */
export interface PromptTurn {
  /** The user's words. */
  text: string;
  conversation: Conversation | null;
}

const place = (what: string) => port<[PromptTurn], string | string[]>(`[Prompt] 提示词里的${what}没能写上:`);

/**
 * Where other subsystems write into the prompt. The layouts decide on order and tier, and
 * whether a place is asked at all; its owner gives the text, or an empty one.
 */
export const promptPlaces = {
  phone: place('手机操作'),
  computerOff: place('电脑操作关闭说明'),
  computerAbsent: place('本设备没有电脑说明'),
  capabilities: place('能力清单'),
  conduct: place('工具守则'),
  manuals: place('用法说明'),
  command: place('电脑命令'),
  pluginHints: place('插件提示'),
};

export type PromptPlace = keyof typeof promptPlaces;

export function askPlace(place: PromptPlace, turn: PromptTurn): string[] {
  return promptPlaces[place]
    .call(turn)
    .flat()
    .map((text) => text.trim())
    .filter(Boolean);
}
