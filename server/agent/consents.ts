import { randomBytes } from 'node:crypto';

const GOOD_FOR_MS = 30 * 60 * 1000;

/** One question that the server has put to the user. */
interface Question {
  /** The login of the page that asks. */
  login: string;
  /** What the persona wants to do, such as "overwrite". */
  kind: string;
  /** The path or the command in question, to the letter. */
  subject: string;
}

/** The questions that the user was asked. A page can answer only a question that the server has put, and only once. */
export interface Consents {
  /** Notes that the question has been put, and returns its token. */
  ask(question: Question): string;
  /** Whether the question was put before. This uses it up. With `token`, only the one of that very question counts. */
  redeem(question: Question, token?: string): boolean;
}

export function openConsents(now = Date.now): Consents {
  /** By token: two conversations may want the same at once, and the user answers each of them. */
  const asked = new Map<string, { key: string; until: number }>();
  const keyOf = ({ login, kind, subject }: Question) => JSON.stringify([login, kind, subject]);
  const forgetOld = () => asked.forEach(({ until }, token) => until <= now() && asked.delete(token));

  return {
    ask(question) {
      forgetOld();
      const token = randomBytes(24).toString('base64url');
      asked.set(token, { key: keyOf(question), until: now() + GOOD_FOR_MS });
      return token;
    },
    redeem(question, token) {
      forgetOld();
      const key = keyOf(question);
      const known = token ?? [...asked.keys()].find((each) => asked.get(each)!.key === key);
      return known !== undefined && asked.get(known)?.key === key && asked.delete(known);
    },
  };
}
