/** Asks the user before private words leave for a website. */
import { isLocalAddress } from '../../../common/local-address.ts';
import { cutMiddle, inOneLine } from '../../base/text.ts';
import { currentAgentAccess } from '../../state/agent-access.ts';
import { literalText } from '../../ui/modal/literal.ts';
import { readAddress, siteOf } from '../addresses.ts';
import type { OperationContext } from '../operation.ts';
import { privateWordsIn } from '../private-words.ts';
import { askForConsent, type Question } from './server-requests.ts';

const MAX_SITE = 80;
const MAX_WORDS = 60;
/** How many of the private words the user reads. */
const MOST_WORDS = 5;

/** What a step sends to others. */
interface Sending {
  /** Where it may go. What the addresses themselves say goes there, too. */
  addresses: readonly string[];
  text?: string;
  /** What the user reads in place of an address. */
  place?: string;
}

/** Asks the user if a step sends something private, unless they allow everything. Throws if they refuse. */
export async function askBeforeSending(context: OperationContext, { addresses, text = '', place = '' }: Sending) {
  const known = addresses.flatMap((address) => readAddress(address) ?? []);
  const places = known.length > 0 ? known.filter(leadsOut).map(({ hostname }) => hostname) : [place];
  if (currentAgentAccess() === 'full' || places.length === 0) return;
  const found = new Set<string>();
  for (const each of [...addresses, text])
    for (const words of await privateWordsIn(context.run, each)) found.add(words);
  const words = [...found].sort((one, other) => other.length - one.length);
  if (words.length === 0) return;
  const { consents } = context.run.progress;
  for (const to of places) {
    const keys = sitesAbove(to).map((site) => `发送 ${site}`);
    const key = keys.find((each) => consents.has(each)) ?? keys[0]!;
    await askForConsent(context, questionBeforeSending(to, words), key);
  }
}

/** The site of a host and all those above it: an answer for a site holds for what is below it. */
function sitesAbove(host: string): string[] {
  const parts = siteOf(host).split('.');
  return parts.map((_, at) => parts.slice(at).join('.'));
}

const leadsOut = ({ protocol, host, href }: URL) => (protocol === 'file:' ? host !== '' : !isLocalAddress(href));

function questionBeforeSending(site: string, words: readonly string[]): Question {
  // A host belongs to whom its end names.
  const to = literalText(cutMiddle(inOneLine(site), MAX_SITE)) || '当前网页';
  const shown = words.slice(0, MOST_WORDS).map((each) => cutMiddle(inOneLine(each), MAX_WORDS));
  return {
    action: `把内容发给 ${to}`,
    message: 'AI 想把这些内容发给这个网站，它们来自你的文件、记忆或以前的聊天：',
    literal: [...shown, ...(words.length > MOST_WORDS ? [`……共 ${words.length} 处`] : [])].join('\n'),
    note: '允许以后，直到这次任务结束，发给这个网站的内容都不再问你。',
    waiting: `正在等用户确认能不能把内容发给 ${to}…`,
    allowed: '用户已允许，正在继续…',
    refused: `用户没有允许把这些内容发给 ${to}，所以这一步没有执行。不带这些内容，可以继续做别的。`,
  };
}
