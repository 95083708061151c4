/** Which file a step on the phone means, and whether it may: phones replace and delete whatever they are told to. */
import { formatOf, isNeverText } from '../../../../common/file-formats.ts';
import { state } from '../../../state/app-state.ts';
import type { OperationResult } from '../../operation.ts';
import type { AgentRun } from '../../run.ts';
import { execPhoneOperation, NO_ANSWER } from './calls.ts';
import { kindOf, type PhoneAction, type PhoneOperation } from './grammar.ts';

/**
 * The arguments of a step with a file's path as it is meant. Paths begin inside the folder that the user has granted, but
 * models also write its name first, and nobody would find such a file.
 */
export async function withMeantPath(run: AgentRun, { action, args }: PhoneOperation): Promise<string> {
  const { agentFolderUri, agentFolderName } = state.settings;
  const name = agentFolderName.trim();
  if (!agentFolderUri.trim() || !name || kindOf(action) !== 'file') return args;
  const path = args.replace(/^saf:/, '');
  const isInside = path.startsWith(`${name}/`) || (action === '手机列出文件' && path === name);
  // There may be a folder of the same name in it, also when the phone fails to list that.
  if (!isInside || (await resultOf(run, '手机列出文件', name)) !== null) return args;
  const around = await resultOf(run, '手机列出文件', '');
  if (around === null || around.includes(name)) return args;
  return path.slice(name.length + 1);
}

/**
 * The refusal of a step that would spoil a file, delete more than one, or read what is no text; null when nothing speaks
 * against it.
 */
export async function refusalOfFileStep(
  run: AgentRun,
  { action, args }: PhoneOperation,
): Promise<OperationResult | null> {
  if (action === '手机删除文件') return notDeletedWhole(run, args);
  const path = args.split('|', 1)[0]!.trim();
  if (!isNeverText(path)) return null;
  if (action === '手机写文件') return notMadeOfText(path);
  return action === '手机读文件' ? notReadAsText(path) : null;
}

const notReadAsText = (path: string): OperationResult => ({
  ok: false,
  leadsOn: true,
  text: `没有读：${path} 这种文件不是文本，读出来只有乱码。`,
  advice: '\n可以打开手机上能看它的应用，在屏幕上看；看不了，就如实告诉用户。',
});

function notMadeOfText(path: string): OperationResult {
  const dot = path.lastIndexOf('.');
  const ending = formatOf(path)?.from === '.csv' ? '.csv' : '.txt';
  return {
    ok: false,
    leadsOn: true,
    text: `没有写：${path} 这种文件不是文本，写进文字就打不开了。`,
    advice: `\n可以把内容写进旁边的 ${path.slice(0, dot)}${ending}，并告诉用户手机上做不了 ${path.slice(dot)} 文件。`,
  };
}

/** How phones say that a folder is empty. Any other words may be the name of what is inside. */
const EMPTY =
  /^(?:[（(]?(?:空|空的|空文件夹|空目录|empty)[）)]?|.*(?:是空的|为空|没有(?:任何)?(?:文件|内容|东西)))?[。.]?$/i;

/** Phones delete a folder with all that is in it, so only what is surely a file or empty is deleted. */
async function notDeletedWhole(run: AgentRun, path: string): Promise<OperationResult | null> {
  // Some phones also list a file, as itself. Only a file can be read, but a film would take the phone's memory.
  if (isNeverText(path) || (await resultOf(run, '手机读文件', path)) !== null) return null;
  const list = await resultOf(run, '手机列出文件', path);
  if (list !== null && EMPTY.test(list.trim())) return null;
  const name = path || 'Agent 工作区';
  return {
    ok: false,
    leadsOn: true,
    ...(list === null
      ? {
          text: `没有删除：${name} 读不出来，也列不出来，不知道是文件，还是装着东西的文件夹。`,
          advice: '\n先用 手机列出文件 看它所在的文件夹里有没有它、名字对不对。还是不行，就如实告诉用户。',
        }
      : {
          text: `没有删除：${name} 是文件夹，里面还有东西。`,
          advice:
            '\n文件只能一个一个删：先用 手机列出文件 看里面有什么，再删用户说的那几个。要整个删掉，就请用户自己来。',
        }),
  };
}

/** What the phone says to a step; null when it can't take it. */
async function resultOf(run: AgentRun, action: PhoneAction, args: string): Promise<string | null> {
  try {
    const { text, message = '' } = await execPhoneOperation(run, { action, args });
    return text || message;
  } catch (error) {
    // A folder with thousands of pictures may take too long to list.
    if ((error as Error).message === NO_ANSWER) throw error;
    return null;
  }
}
