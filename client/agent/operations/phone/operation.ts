/** The phone that the page runs on, which the persona operates in the user's stead. */
import { state } from '../../../state/app-state.ts';
import type { OperationDefinition } from '../../operation.ts';
import { readyBackends } from './backends.ts';
import { SWITCHED_OFF } from './chain.ts';
import { PHONE_IN_BRIEF } from './grammar.ts';
import { PHONE_MANUAL } from './manual.ts';
import { parsePhoneOperation, phoneStepsIn, TOUCH_AT_PLACE } from './parser.ts';
import { agentPhoneSkillText } from './prompt-text.ts';
import { rowOf, takeSteps } from './sequence.ts';

/** Words of a user who wants something done on the phone. */
const PHONE_REQUEST =
  /(?:打开|玩|操作|点|滑动|继续|接着|过|通).{0,30}(?:手机|游戏|消消乐|应用|它)|(?:手机|游戏|消消乐).{0,30}(?:打开|玩|操作|继续|打|过)/;
const REMINDER =
  '（系统内部通知：用户是让你**动手操作手机**，但你上一条只说了话，没有输出任何 [操作:…] 标签 —— 这样什么都不会发生。现在就直接输出第一步操作标签（例如 [操作:手机打开 应用名] 或 [操作:手机截图]）。如果用户其实没有要你操作手机，就什么也不要做。）';

export const PHONE: OperationDefinition = {
  name: 'phone',
  tool: 'phone_action',
  ns: 'phone',
  desc: PHONE_IN_BRIEF,
  schema: {
    type: 'object',
    properties: { raw: { type: 'string', description: '一步手机操作的原文，例如「手机点击 500 800」' } },
    required: ['raw'],
  },
  hints: ['手机', '点击', '滑动', '截图', '通知', '短信', '通讯录', '日历', '界面', '点开'],
  isSeries: true,
  available: () => state.settings.agentPhoneEnabled,
  manual: PHONE_MANUAL,
  promptText: agentPhoneSkillText,
  remindOf: (request) => (readyBackends().length > 0 && PHONE_REQUEST.test(request) ? REMINDER : ''),
  tag: '[操作:手机查看界面]\n[操作:手机截图]\n[操作:手机点击 x y]\n[操作:手机输入 文字]\n[操作:手机打开 应用名]',
  tagWords: {
    usual: '手机',
    start: new RegExp(`^(?:手机|设备|(?=${TOUCH_AT_PLACE.source}))`),
    read: (rest) =>
      state.settings.agentPhoneEnabled ? { args: { raw: inWholeWords(rest) } } : { notice: SWITCHED_OFF },
  },
  shownAs({ raw = '' }) {
    const [first = ''] = phoneStepsIn(String(raw));
    return { ...rowOf([first]), action: parsePhoneOperation(first)?.action };
  },
  execute: ({ raw = '' }, context) => takeSteps(phoneStepsIn(String(raw)), context),
};

/** The steps of a tag without its first word. Models also write "phone_action 手机截图" or "设备信息". */
function inWholeWords(rest: string): string {
  const whole = [`手机${rest}`, `手机设备${rest}`, rest];
  return whole.find(parsePhoneOperation) ?? `手机${rest}`;
}
