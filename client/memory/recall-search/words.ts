/** Finds out for which words a query looks, however a model has put them. */
import { isTelling, searchable, termsOf } from '../../../common/search-terms.ts';

/** Words that say what a model wants to know, and hardly ever stand in what was said about it. */
const ASKING = /^(?:用户|原因|理由|原话|说过|提到|提过|聊过|关于|内容|细节|聊天|对话|[聊说讲做])$/;

/** Whether a query has a subject. "聊了什么" has none. */
export const hasSubject = (query: string): boolean => termsOf(query).some((word) => !ASKING.test(word));

/**
 * The `searchable` words of a query: as they are written, and the parts of each, since models glue several together, as
 * in "离开上海公司 原因".
 */
export function wordsOf(query: string): string[] {
  const written = searchable(query).match(/\S+/g) ?? [];
  const words = new Set([...written.filter(isTelling), ...termsOf(query)]);
  const telling = [...words].filter((word) => !ASKING.test(word));
  return [telling, [...words], written].find(({ length }) => length > 0) ?? [];
}
