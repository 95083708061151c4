/**
 * The forms in which the browser's own fields take a date, a time, a number or a colour. A field drops whatever has
 * another one.
 */
interface FieldForm {
  example: string;
  /** Brings what people write into this form. Null where its meaning isn't certain. */
  read(text: string): string | null;
}

/** By the type of the field. Others take any text. */
const FORMS: Readonly<Partial<Record<string, FieldForm>>> = {
  date: { example: '2030-01-31', read: readDate },
  time: { example: '08:30', read: readTime },
  'datetime-local': { example: '2030-01-31 08:30', read: readDateAndTime },
  month: { example: '2030-01', read: (text) => readDate(`${text.replace(/月$/, '')}-1`)?.slice(0, 7) ?? null },
  week: { example: '2030-W05', read: readWeek },
  number: { example: '12.5', read: readNumber },
  range: { example: '50', read: readNumber },
  color: { example: '#ff0000', read: (text) => (/^#[\da-f]{6}$/i.test(text) ? text.toLowerCase() : null) },
};

/** The form that a field of this type wants, as an example; undefined if it takes any text. */
export const exampleFor = (type: string) => FORMS[type]?.example;

/** The text in the form that a field of this type takes; null if it can't be brought into that. */
export function inFormOf(type: string, text: string): string | null {
  const form = FORMS[type];
  const given = text.normalize('NFKC').replace(/\s+/g, ' ').trim();
  return form && given ? form.read(given) : text;
}

const two = (digits: string | number) => String(digits).padStart(2, '0');

function readDate(text: string): string | null {
  const [, year, month = '', day = ''] =
    /^(\d{4}) ?[-/.年] ?(\d{1,2}) ?[-/.月] ?(\d{1,2}) ?[日号號]?$/.exec(text) ??
    /^(\d{4})(\d\d)(\d\d)$/.exec(text) ??
    [];
  const date = `${year}-${two(month)}-${two(day)}`;
  const time = Date.parse(date);
  // The 30th of February would pass for one in March.
  return time && new Date(time).toISOString().startsWith(date) ? date : null;
}

function readTime(text: string): string | null {
  const clock = text
    .replaceAll(' ', '')
    .replace(/[点點时時]半$/, ':30')
    .replace(/[点點时時][整钟鐘]?$/, ':00')
    .replace(/^(\d+)(?=[ap]m$)/i, '$1:00')
    .replace(/[点點时時分](?=\d)/g, ':')
    .replace(/[分秒]$/, '');
  const [, before = '', hours, minutes, seconds = '', after = ''] =
    /^(\D*)(\d{1,2}):(\d{1,2})(:\d{1,2})?([ap]m)?$/i.exec(clock) ?? [];
  const part = PARTS_OF_DAY[(before || after).toLowerCase()];
  if (!part) return null;
  const hour = part(Number(hours));
  const isTime = hour !== null && hour < 24 && Number(minutes) < 60 && Number(seconds.slice(1)) < 60;
  return isTime ? `${two(hour)}:${two(minutes!)}${seconds && `:${two(seconds.slice(1))}`}` : null;
}

const early = (hour: number) => (hour <= 12 ? hour % 12 : null);
const late = (hour: number) => (hour < 12 ? hour + 12 : hour);
const same = (hour: number) => hour;

/** The hour of the day that is meant by an hour in these parts of it. */
const PARTS_OF_DAY: Readonly<Partial<Record<string, (hour: number) => number | null>>> = {
  '': same,
  am: early,
  凌晨: early,
  早上: same,
  上午: same,
  中午: (hour) => (hour < 10 ? hour + 12 : hour),
  下午: late,
  傍晚: late,
  pm: late,
  // At 12, the next day would begin.
  晚上: (hour) => (hour === 12 ? null : late(hour)),
};

function readDateAndTime(text: string): string | null {
  const [, day = '', clock = ''] = /^(\d{4}\D+\d{1,2}\D+\d{1,2} ?[日号號]?)[T ,]*(.+)$/i.exec(text) ?? [];
  const [date, time] = [readDate(day), readTime(clock)];
  return date && time && `${date}T${time}`;
}

function readWeek(text: string): string | null {
  const [, year, week = ''] = /^(\d{4}) ?(?:-?w|年 ?第?) ?(\d{1,2}) ?[周週]?$/i.exec(text) ?? [];
  return year && Number(week) >= 1 && Number(week) <= 53 ? `${year}-W${two(week)}` : null;
}

function readNumber(text: string): string | null {
  const number = text.replace(/,(?=\d{3}(?!\d))/g, '');
  return /^-?(\d+(\.\d+)?|\.\d+)$/.test(number) ? number : null;
}
