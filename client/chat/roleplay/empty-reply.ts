import { AGENT_RESULT_HEADING } from '../../../common/agent-results.ts';
import { live2dService } from '../services.ts';
import { splitVoiceReply } from '../spoken-text.ts';
import { ACTING_TAGS, findReplyTags, withoutTagsAndScenes } from './reply-tags.ts';

/** Anything but blanks, quotation marks and markup. A mere "……" is an answer. */
const WORDS = /[^\s\p{Cf}"'“”‘’「」『』*_`#>]/u;

/** Whether a reply without tool calls gives the user nothing: no words, and no tag that anybody takes. */
export function isEmptyReply(reply: string, includeVoiceJp = false): boolean {
  const text = includeVoiceJp ? splitVoiceReply(reply).displayText : reply;
  if (WORDS.test(withoutTagsAndScenes(text.replaceAll(AGENT_RESULT_HEADING, '')))) return false;
  const isShown = Boolean(live2dService()?.drivePresentation);
  return !findReplyTags(text).some(({ name, content }) => content && (isShown || ACTING_TAGS.includes(name)));
}
