/** The tool by which the model reads how an operation is used. */
import { updateTurnTool } from '../chat/turn/trace.ts';
import { OstrelOps } from './ops.ts';

export function startHelpTool() {
  OstrelOps.define({
    name: 'agent_help',
    tool: 'agent_help',
    ns: 'app',
    desc: '查看某项能力的使用方法（参数怎么填、注意什么）。不确定时先调它。',
    schema: {
      type: 'object',
      properties: { capability: { type: 'string', description: '工具名（例如 save_file）' } },
      required: ['capability'],
    },
    risk: 'safe',
    indexHidden: true,
  });
  OstrelOps.setManual(
    'agent_help',
    '查看某项能力的使用方法。要用某个工具但不确定参数怎么填、不知道这台电脑上的真实位置时，先调它。\ncapability 填工具名，例如 save_file、run_command。',
  );
  OstrelOps.setExec('agent_help', async ({ capability = '' }, { row }) => {
    updateTurnTool(row, { kind: 'read', title: '查看用法', summary: String(capability) });
    const manual = OstrelOps.manualFor(String(capability));
    if (manual) return { ok: true, text: manual };
    const names = OstrelOps.indexLines().map((line) => line.split(' — ')[0]);
    return { ok: false, text: `没有这项能力：${String(capability)}。可用的是：${names.join('、')}` };
  });
}
