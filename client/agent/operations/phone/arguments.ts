/** Reads the arguments of a step as models write them, and returns them as the phone takes them. */

const NUMBER = /(?<![\d.a-z])-?\d+(?:\.\d+)?/gi;
/** What may stand around the numbers of places without saying more. A time, such as 4:30, is no place. */
const AROUND_NUMBERS = /^(?:[\s,，、;；()（）[\]{}>→~-]|"?[xy][12]?"?\s*[=:：]|坐标|从|到|至|毫秒|ms)*$/i;
/** The end of an entry in a list of what is on the screen, such as "发送 (980,2200) id=send". */
const LISTED_PLACE = /[([（]\s*(-?\d+)[\s,，]+(-?\d+)\s*[)\]）](?:\s*id=\S*)?(?:\s*可输入)?$/;

/** The numbers of a text that says nothing else. Any other text stays as it is. */
export const numbersIn = (text: string): string =>
  AROUND_NUMBERS.test(text.replace(NUMBER, ' ')) ? (text.match(NUMBER) ?? []).join(' ') : text;

/** One place, perhaps behind the name of what lies there. */
export function placeIn(text: string): string {
  const [, ...place] = LISTED_PLACE.exec(text) ?? [];
  return place.length > 0 ? place.join(' ') : numbersIn(text);
}

const DURATION = /^(\d+(?:\.\d+)?)\s*(毫秒|ms|秒钟?|s|分钟?)?$/i;
/** No screen needs less than this many milliseconds, so a smaller number means seconds. */
const SHORTEST_WAIT = 100;

export function millisecondsIn(text: string): string {
  const [, digits, unit = ''] = DURATION.exec(text) ?? [];
  if (!digits) return text;
  const isInMs = unit ? /^(?:毫秒|ms)$/i.test(unit) : Number(digits) >= SHORTEST_WAIT;
  const factor = isInMs ? 1 : unit.startsWith('分') ? 60_000 : 1000;
  return String(Math.round(Number(digits) * factor));
}

/** The name of an app without what models write around it, as in "应用「微信」". */
export const appNameIn = (text: string): string =>
  text
    .replace(/^(?:应用|app)(?=[\s「『“"《【])/i, '')
    .replace(/[「」『』“”"《》【】]/g, '')
    .trim();

/** A count without its unit, as in "5 条". */
export const countIn = (text: string): string => text.replace(/^(\d+)\s*[条天]$/, '$1');
