/** Finds in the memory's texts who the user is, and what harms them. */
import { state } from '../../state/app-state.ts';
import { conversationBotName } from '../../state/cards/binding.ts';

/** "用户叫林舟，在杭州画绘本". Summaries begin each fact about the user with 用户; 用户名是 is the name of an account. */
const NAMED =
  /^用户(?:现在|已经?)?(?:的?(?:名字|姓名|[本真全]名)[是叫为]|改名[叫为]|名?叫[做作]?)\s*[“「『"]?(?<name>[\p{L}\p{N}·]{2,12})[”」』"]?(?![^，。；、,;.（(\s])/u;
/** Whom or what the user calls, as in "用户叫她小翠" or "用户叫外卖不要餐具". */
const CALLED =
  /^(?:[我你您他她它这那车]|自己|家人|朋友|外卖|快递|[男女]友|老[公婆师板]|([爸妈爷奶哥姐弟妹])\1)|[的了着过]/;

/** Allergies, illnesses, medicine, and what somebody can't or doesn't eat or drink. */
const HARMS =
  /过敏|不耐|忌|不.{0,3}[吃喝碰服]|[吃喝碰]不[了得]|吃素|素食|清真|孕|哮喘|癫痫|痛风|血[压糖脂]|心脏|[病症炎癌药]/;

/** The user's name as they have told it last; empty if the memory doesn't know it. */
export function rememberedUserName(): string {
  const { preference, diary } = state.memoryCore;
  const names = preference.toReversed().flatMap((fact) => nameIn(fact) || []);
  // "用户叫欧丝翠小翠" tells what the user calls her.
  const personas = [conversationBotName(), ...diary.flatMap(({ persona }) => persona || [])];
  return names.find((name) => !personas.some((persona) => name.startsWith(persona))) ?? '';
}

/** What she has to know of the user whatever they talk about. */
export const isVital = (fact: string): boolean => nameIn(fact) !== '' || HARMS.test(fact);

function nameIn(fact: string): string {
  const name = NAMED.exec(fact.trim())?.groups!.name ?? '';
  return CALLED.test(name) ? '' : name;
}
