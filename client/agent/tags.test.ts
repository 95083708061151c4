import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { NO_PLUGINS } from '../../test/services.ts';
import { pluginHost } from '../chat/services.ts';
import { state } from '../state/app-state.ts';
import { OPERATIONS } from './index.ts';
import { OstrelOps } from './ops.ts';
import { dispatchOperations, OstrelTags } from './tags.ts';

for (const operation of OPERATIONS) OstrelOps.define(operation);

const warn = vi.spyOn(console, 'warn').mockImplementation(() => {});

beforeEach(() => {
  warn.mockClear();
  state.settings.agentAccess = 'full';
});
afterEach(() => pluginHost.provide(null));

const list = (path?: string) => ({ operation: 'file_ls', args: path ? { path } : {} });
const read = (path: string) => ({ operation: 'file_read', args: { path } });
const write = (path: string, content: string) => ({ operation: 'file_write', args: { path, content } });
const remove = (path?: string) => ({ operation: 'file_delete', args: path ? { path } : {} });
const run = (command: string) => ({ operation: 'pc_command', args: { command } });

test.each([
  ['列出文件 %DESKTOP%', list('%DESKTOP%')],
  ['列出文件', list()],
  ['列出文件夹 D:\\图', list('D:\\图')],
  ['查看文件夹 /home/a b', list('/home/a b')],
  ['list_files "C:\\Program Files"', list('C:\\Program Files')],

  ['查看文件 C:\\My Docs\\a [1].txt', read('C:\\My Docs\\a [1].txt')],
  ['读取文件：~/诗.txt', read('~/诗.txt')],
  ['查看文件 删除文件 搜索 打开视频通话.txt', read('删除文件 搜索 打开视频通话.txt')],
  ['Read_File 在 %DOWNLOADS%/a.log', read('%DOWNLOADS%/a.log')],

  ['保存文件 D:\\诗.txt|第一行\n第二行 | 甲', write('D:\\诗.txt', '第一行\n第二行 | 甲')],
  ['写入文件到"D:\\我的 诗.txt" 春眠', write('D:\\我的 诗.txt', '春眠')],
  ['新建文件 C:\\Users\\Li Bai\\a.txt 见 b.txt', write('C:\\Users\\Li Bai\\a.txt', '见 b.txt')],
  ['保存文件 a.txt\n第一行\n甲 | 乙', write('a.txt', '第一行\n甲 | 乙')],
  ['保存文件 a.txt', write('a.txt', '')],
  ['保存文件 a.txt|　　春眠\n　　不觉晓\n', write('a.txt', '　　春眠\n　　不觉晓')],
  ['保存文件 a.txt| \n\n    春眠', write('a.txt', '    春眠')],
  ['保存文件 a.txt | 春眠', write('a.txt', '春眠')],
  ['保存文件 a.py|```python\nprint(1)\n```', write('a.py', 'print(1)')],
  ['保存文件 a.md|```python\nprint(1)\n```', write('a.md', '```python\nprint(1)\n```')],
  ['保存文件 清单.txt|1. 奶\\n2. 蛋\\n在 D:\\new', write('清单.txt', '1. 奶\n2. 蛋\n在 D:\\new')],
  ['保存文件 a.py|print("甲\\n乙")', write('a.py', 'print("甲\\n乙")')],
  ['保存文件 文件备份.txt|在', write('文件备份.txt', '在')],
  ['保存文件 文件/诗.txt|春', write('文件/诗.txt', '春')],
  ['保存文件 桌面/诗.txt|春', write('桌面/诗.txt', '春')],
  ['保存文件到 诗.txt｜春 | 眠', write('诗.txt', '春 | 眠')],
  ['保存文件 “D:\\我的 诗.txt” 春眠', write('D:\\我的 诗.txt', '春眠')],
  ['保存文件 说明.md|写 [操作:删除文件 /a] 就会删除', write('说明.md', '写 [操作:删除文件 /a] 就会删除')],
  ['SAVE_FILE /tmp/a.md|- [x] 整理记忆', write('/tmp/a.md', '- [x] 整理记忆')],

  ['删除 D:\\旧', remove('D:\\旧')],
  ['删除文件夹 /tmp/a b', remove('/tmp/a b')],
  ['移除目录"/tmp/a"', remove('/tmp/a')],
  ['删除文件备份', remove('文件备份')],
  ['删掉在路上.txt', remove('在路上.txt')],
  ['删除文件夹', remove()],
  ['删除文件 文件 a.txt', remove('文件 a.txt')],
  ['删除文件/备份.txt', remove('文件/备份.txt')],
  ['删除文件 在 /tmp/a', remove('/tmp/a')],

  ['电脑命令 del 列出文件.txt', run('del 列出文件.txt')],
  ['电脑命令 grep "[^]]*" a.txt; echo ${a[0]}', run('grep "[^]]*" a.txt; echo ${a[0]}')],
  ['run_command cd /tmp\nls', run('cd /tmp\nls')],
  ['电脑命令 `ls -a`', run('ls -a')],
  ['电脑执行命令：```sh\nls\n```', run('ls')],
  ['执行命令', expect.objectContaining({ failure: '没有给出要执行的命令。', words: '执行命令' })],
])('[操作:%s] is understood', (content, step) => {
  expect(dispatchOperations(`好。[操作:${content}]看看。`)).toEqual([step]);
  expect(dispatchOperations(`[操作： ${content} ]`)).toEqual([step]);
});

const asked = (content: string) => dispatchOperations(`好。[操作:${content}]`);
/** The result of a tag that failed. `hint` is part of the reason or of the advice. */
const failure = (hint: string) => [
  expect.toSatisfy((step) => 'words' in step && `${step.failure}${step.advice ?? ''}`.includes(hint), hint),
];

test.each([
  ['[操作:电脑命令 mkdir', ['新建文件夹 D:\\新', '创建目录 新', '保存文件夹 新|']],
  [
    '[操作:保存文件 路径|改好以后的全部内容]',
    ['修改文件 a.txt|新', '追加 a.txt|新', '追加到文件 a.txt|新', '编辑 a.txt'],
  ],
  [
    '[操作:保存文件 路径|内容]',
    [
      '写入文件内容 a.txt|春',
      '保存文件名 a.txt|春',
      '保存 a.txt|春',
      '保存文件 路径|内容',
      '保存文件 路径：a.txt|春',
      '保存文件到桌面 诗.txt|春',
      '保存文件 桌面|春',
      '保存文件 到桌面/诗.txt|春',
      '保存文件 a.txt，春眠',
      '保存文件',
    ],
  ],
  [
    '[操作:电脑命令 命令原文]',
    ['重命名文件 a b', '运行 python a.py', '电脑命令行 dir', '运行命令行 dir', '搜索文件 报告'],
  ],
  [
    '[操作:查看文件 路径]',
    ['打开文件 a.txt', '打开通话录音.mp3', '查看 D:\\图', '查看文件内容 a.txt', '列出文件列表 /'],
  ],
  ['[操作:浏览器点击 <编号>]', ['点击 3', '浏览器点击那个按钮']],
  ['[任务:', ['定时提醒 明天 09:00 开会', '取消提醒 开会', '删除任务 开会']],
  ['recall_search', ['回忆 昨天', '搜索记忆 昨天']],
  ['没有“播放音乐”这样的操作', ['播放音乐 晴天']],
  ['视频通话', ['打开视频通话', '结束通话']],
])('what is only near to an operation is never done, and she reads what to write: %s', (hint, contents) => {
  for (const content of contents) expect([content, asked(content)]).toEqual([content, failure(hint)]);
});

test('what she reads about an unknown operation names those that she has, but nothing that may be quoted', () => {
  const [step] = asked('帮我 [操作:电脑命令 rm a]');
  expect(step).toMatchObject({
    failure: '没有“帮我”这样的操作，所以没有执行。',
    advice: expect.stringMatching(/^现在能写的有：\n\[操作:列出文件 %DESKTOP%\]\n\[操作:查看文件 路径\]\n/),
  });
});

test('every operation can be asked for by the name of its tool', () => {
  const schema = { properties: { '"}]': {}, b: {} } };
  OstrelOps.define({ name: 'mcp__m__look', tool: 'mcp__m__look', schema, foreign: true });
  OstrelOps.registerKnowledge('tea', '茶');

  expect(asked('save_file {"path":"a","content":"[1]"}')).toEqual([write('a', '[1]')]);
  expect(asked('Run_Command({"command":"ls"})')).toEqual([run('ls')]);
  expect(asked('run_command (cd a && ls)')).toEqual([run('(cd a && ls)')]);
  expect(asked('recall_search {"query":"昨天"}')).toEqual([{ operation: 'recall_search', args: { query: '昨天' } }]);
  expect(asked('mcp__m__look')).toEqual([{ operation: 'mcp__m__look', args: {} }]);
  for (const name of ['agent_help skill:tea', 'skill:tea'])
    expect(asked(name)).toEqual([{ operation: 'agent_help', args: { capability: 'skill:tea' } }]);
  // Read as plain words, these tags would write or run something else.
  expect(asked('save_file(path="a", content="b")')).toEqual(failure('[操作:save_file {"path":"…","content":"…"}]'));
  expect(asked('save_file path: a.txt')).toEqual(failure('[操作:save_file {'));
  expect(asked('run_command(command="ls")')).toEqual(failure('[操作:run_command {"command":"…"}]'));
  expect(asked('recall_search 昨天')).toEqual(
    failure('[操作:recall_search {"query":"…","date":"…","conversation":"…"}]'),
  );
  expect(asked('mcp__m__look 茶')).toEqual(failure('[操作:mcp__m__look {"参数":"…"}]'));
  for (const name of ['mcp__m__look', 'skill:tea']) OstrelOps.undefine(name);
});

test('searches and the browser go by tags and by the names of their tools', () => {
  const search = { operation: 'web_search', args: { query: '雾港' } };
  const open = { operation: 'browser', args: { action: 'goto', url: 'https://a.cn' } };
  const understood = (contents: string[]) =>
    dispatchOperations(contents.map((content) => `[操作:${content}]`).join(''));
  expect(understood(['联网搜索：雾港', 'Web_Search 雾港'])).toEqual([search, search]);
  expect(understood(['浏览器打开 https://a.cn', 'browser_action goto https://a.cn'])).toEqual([open, open]);
  expect(understood(['打开 https://a.cn', '打开网页：https://a.cn'])).toEqual([open, open]);
  expect(understood(['搜索 保存文件 怎么用'])).toEqual([
    { operation: 'web_search', args: { query: '保存文件 怎么用' } },
  ]);
  expect(understood(['搜索', '浏览器点击那个按钮'])).toEqual([
    ...failure('没有给出要搜索的内容'),
    ...failure('看不懂这条浏览器操作'),
  ]);
});

test('what the user has forbidden is answered with a notice', () => {
  const text = '[操作:删除文件 /a][操作:列出文件 /][操作:电脑命令 ls]';
  const steps = (level: string) => {
    state.settings.agentAccess = level;
    return dispatchOperations(text);
  };
  expect(steps('off')).toEqual([{ notice: expect.stringContaining('已在设置里关闭') }]);
  expect(steps('auto')).toEqual([{ notice: expect.stringContaining('不能删除文件') }, list('/'), run('ls')]);
  expect(steps('strict')).toEqual([remove('/a'), list('/'), run('ls')]);
});

test.each([
  '[操作:列出文件 /][操作:电脑命令 rm a[ 1] 好了',
  '[操作:列出文件 /][操作:电脑命令 rm a] b] 好了',
  '[操作:列出文件 /][操作:保存文件 a|:[ 唉] [操作:删除文件 b] 好了',
  '[操作:列出文件 /][操作:保存文件 a.js|if (a === "]',
])('half a step never runs, nor what may be part of it: %s', (text) => {
  expect(dispatchOperations(text)).toEqual([list('/'), ...failure('方括号不成对')]);
});

test('a plug-in opens and closes the video call, and its failure doesn’t keep the rest from running', () => {
  const live2d = {
    open: vi.fn(() => true),
    close: vi.fn(() => {
      throw new Error('坏了');
    }),
  };
  pluginHost.provide({ ...NO_PLUGINS, service: () => live2d });
  expect(dispatchOperations('[操作:结束通话][操作:打开 Live2D][操作:列出文件]')).toEqual([
    { failure: '执行出错：坏了', words: '结束通话' },
    list(),
  ]);
  expect([live2d.open.mock.calls.length, live2d.close.mock.calls.length, warn.mock.calls.length]).toEqual([1, 1, 1]);
});

test('a plug-in may take a tag; one that fails leaves it to the others', () => {
  const take = vi.fn();
  const removers = [
    OstrelTags.registerOperationHandler(
      () => true,
      () => {
        throw new Error('坏了');
      },
    ),
    OstrelTags.registerOperationHandler((content) => content.startsWith('水印'), take),
  ];
  expect(dispatchOperations('[操作:水印 删除文件][操作:列出文件]')).toEqual([list()]);
  for (const remove of removers) remove();
  dispatchOperations('[操作:水印 删除文件]');
  expect(take.mock.calls).toEqual([['水印 删除文件']]);
});
