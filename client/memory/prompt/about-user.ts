/** Finds in the memory's texts who the user is, and what harms them. */
import { NUMBER } from '../../base/chinese-numbers.ts';
import { state } from '../../state/app-state.ts';
import { conversationBotName } from '../../state/cards/binding.ts';

const AGE = `(?:今年|现年)?\\s*${NUMBER}\\s*岁`;
/**
 * Words before the user's name. Summaries begin each fact about the user with 用户. Without it, 叫年糕 may be the cat, while
 * only people have a surname. 用户名是 is the name of an account.
 */
const BEFORE_NAME = [
  `用户[，,（(]?(?:现在|已经?|${AGE}|是[^的只，,]{1,8}[，,])?[）)，,]?(?:的?名字[是叫为]|改名[叫为]?|名?叫[做作]?)`,
  '(?:用户)?的?(?:姓名|[本真全]名)[是叫为：:]*',
  '(?:用户)?(?:的?名字不[是叫]|不叫)\\p{L}+[，,]而?[是叫]+',
  '(?:用户)?姓(?<surname>[^名叫，,]{1,2})[，,]?(?:名字?|叫)[是叫为]*',
].join('|');
const NAMED = new RegExp(
  `^(?:${BEFORE_NAME})\\s*[“「『"]?(?<name>[\\p{L}\\p{N}·]{2,12}|(?<=姓.+)\\p{L})[”」』"]?(?![^，。；、,;.（(\\s])`,
  'u',
);
/** Whom or what the user calls, as in "用户叫她小翠" or "用户叫外卖不要餐具", and what is said of a name. */
const NO_NAME =
  /^(?:[我你您他她它这那男女儿同闺室邻客学领前医猫狗没很太有和]|自己|家人|朋友|外卖|快递|孙女|保密|未知|老[公婆师板]|([爸妈爷奶哥姐弟妹])\1)|[的了着过不就帮去给送吃带别车]/;

/** Who the user is, beside their name: their age, and how they want to be called. */
const PERSON = new RegExp(
  `^用户(?:是\\p{L}{2,4}[，,])?是?${AGE}(?=$|[\\s\\p{P}的])|(?:希望|喜欢|[让要请]).{0,6}(?:叫|称呼)(?:[他她]|自己)`,
  'u',
);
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
/** "用户叫山田太郎" tells a name, and "用户叫表弟阿强" doesn't. */
const DOUBTFUL = /^\s*用户叫\p{Script=Han}{4}/u;

/** The user's name as they have told it last; empty if the memory doesn't know it. */
export function rememberedUserName(): string {
  const { preference, diary } = state.memoryCore;
  const clear = preference.filter((fact) => !DOUBTFUL.test(fact));
  // Of the doubtful ones, the first is the likeliest: people begin with their name.
  const facts = [...clear.toReversed(), ...preference.filter((fact) => DOUBTFUL.test(fact))];
  // "用户叫欧丝翠小翠" tells what the user calls her.
  const personas = [conversationBotName(), ...diary.flatMap(({ persona }) => persona || [])];
  const isPersona = (name: string) => personas.some((persona) => name.startsWith(persona));
  return facts.map(nameIn).find((name) => name && !isPersona(name)) ?? '';
}

/** What she has to know of the user whatever they talk about. */
export const isVital = (fact: string): boolean => nameIn(fact) !== '' || PERSON.test(fact) || HARMS.test(fact);

function nameIn(fact: string): string {
  const { surname = '', name = '' } = NAMED.exec(fact.trim())?.groups ?? {};
  if (NO_NAME.test(name)) return '';
  return name.startsWith(surname) ? name : surname + name;
}
