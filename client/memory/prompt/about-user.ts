/** Finds in the memory's texts who the user is, what harms them, and what they don't want to hear of. */
import { state } from '../../state/app-state.ts';
import { conversationBotName } from '../../state/cards/binding.ts';

const END = '(?=$|[\\s\\p{P}])';
/** The user's name: as summaries write it, or in the shorter way that older ones had. */
const NAMED = new RegExp(
  `^用户(?:(?:的?名字[是叫]|的?姓名是|改名叫|名叫)\\s*[“「"]?(?<name>[\\p{L}·]{2,12})|叫(?<short>\\p{L}{2,4}))${END}`,
  'u',
);
/** Whom or what the user calls, as in 用户叫她小翠. */
const CALLED = /^[我你他她它人]|女儿|儿子|同事|外卖|[爸妈哥姐弟妹友]/;

/** Says who the user is, or how they want to be called. */
const WHO =
  /^用户(?:的?(?:名字|姓名|[本真全]名)|改名|名?叫|姓|今年|(?:现在|目前)?住|是[^，]{2,4}，\d+岁)|希望.{0,6}(?:叫|称呼)/;
/** Illnesses, whose characters stand together, medicine, what somebody can't or doesn't eat or drink, and other dangers. */
const HARMS = new RegExp(
  [
    '(?<!心)(?!痛快|[疗疯疲痕痴瘦癖])[疒-癲]|[化放]疗|炎(?!热)|(?<![山芍])药|胃(?!口)|晕(?!染)|[孕肿肝胰]',
    '过敏|哮喘|血[压糖脂]|贫血|尿酸|心脏|[腰颈]椎|甲[亢减]|拉肚子|休克|手术|骨折|[旧受]伤|透析|失[明聪]|助听|残[疾障]',
    '不耐|忌|不(?![爱喜想]).{0,3}[吃喝碰服]|[吃喝碰]不[了得]|服用|吃素|素食|清真|穆斯林|戒.{0,2}[酒烟毒赌]',
    '哺乳|月子|流产|[抑躁]郁|恐[惧高飞]|自[残杀伤]|轻生|家暴',
  ].join('|'),
  'u',
);
/** To speak of something, and not 提醒, 提前 or 谈恋爱. */
export const SPEAK_OF = '(?:聊|谈(?!恋)|提(?![醒前供高交升拔]))';
/** As summaries write it: 用户不想再提周凯. */
const UNWANTED = new RegExp(`(?:(?<![特分告])别|[不别][想愿希要再][^\\p{P}]{0,8})${SPEAK_OF}`, 'u');

/** The user's name as they have told it last; empty if the memory doesn't know it. */
export function rememberedUserName(): string {
  const { preference, diary } = state.memoryCore;
  // "用户叫欧丝翠小翠" tells what the user calls her.
  const personas = [conversationBotName(), ...diary.flatMap(({ persona }) => persona || [])];
  const isPersona = (name: string) => personas.some((persona) => name.startsWith(persona));
  return preference.map(nameIn).findLast((name) => name && !isPersona(name)) ?? '';
}

/** Who the user is, and what harms them. */
export const isAboutUser = (fact: string): boolean => WHO.test(fact) || HARMS.test(fact);

/** What she has to know of the user whatever they talk about. */
export const isVital = (fact: string): boolean => isAboutUser(fact) || UNWANTED.test(fact);

function nameIn(fact: string): string {
  const { name, short = '' } = NAMED.exec(fact.trim())?.groups ?? {};
  return name ?? (CALLED.test(short) ? '' : short);
}
