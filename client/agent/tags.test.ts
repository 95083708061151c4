import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { pluginHost } from '../platform/runtime.ts';
import { state } from '../state/app-state.ts';
import { OstrelOps } from './ops.ts';
import { dispatchOperations, OstrelTags } from './tags.ts';
import { NO_PLUGINS } from '../../test/services.ts';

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
  ['保存文件 文件备份.txt|在', write('文件备份.txt', '在')],
  ['保存文件 说明.md|写 [操作:删除文件 /a] 就会删除', write('说明.md', '写 [操作:删除文件 /a] 就会删除')],
  ['SAVE_FILE /tmp/a.md|- [x] 整理记忆', write('/tmp/a.md', '- [x] 整理记忆')],

  ['删除 D:\\旧', remove('D:\\旧')],
  ['删除文件夹 /tmp/a b', remove('/tmp/a b')],
  ['移除目录"/tmp/a"', remove('/tmp/a')],
  ['删除文件备份', remove('文件备份')],
  ['删掉在路上.txt', remove('在路上.txt')],
  ['删除文件夹', remove()],

  ['电脑命令 del 列出文件.txt', run('del 列出文件.txt')],
  ['电脑命令 grep "[^]]*" a.txt; echo ${a[0]}', run('grep "[^]]*" a.txt; echo ${a[0]}')],
  ['run_command cd /tmp\nls', run('cd /tmp\nls')],
  ['执行命令', { failure: expect.stringContaining('没有给出要执行的命令') }],
])('[操作:%s] is understood', (content, step) => {
  expect(dispatchOperations(`好。[操作:${content}]看看。`)).toEqual([step]);
  expect(dispatchOperations(`[操作： ${content} ]`)).toEqual([step]);
});

test('what nothing can carry out is only logged, and its words aren’t taken for something else', () => {
  const later = ['浏览器打开 https://a.cn/删除', '搜索 保存文件 怎么用', '手机读文件 a.txt', '整理记忆'];
  const unknown = ['recall_search 昨天', '帮我删除文件 a'];
  const text = [...later, ...unknown].map((content) => `[操作:${content}]`).join('');
  expect(dispatchOperations(text)).toEqual([]);
  expect(warn).toHaveBeenCalledTimes(6);

  OstrelOps.define({ name: 'web_search', tool: 'web_search' });
  expect(dispatchOperations(text)).toEqual([{ operation: 'web_search', args: { query: '保存文件 怎么用' } }]);
  OstrelOps.undefine('web_search');
});

test('searches and the browser go by tags and by the names of their tools', () => {
  for (const name of ['web_search', 'browser']) OstrelOps.define({ name, tool: name });
  const search = { operation: 'web_search', args: { query: '雾港' } };
  const open = { operation: 'browser', args: { action: 'goto', url: 'https://a.cn' } };
  const understood = (contents: string[]) =>
    dispatchOperations(contents.map((content) => `[操作:${content}]`).join(''));
  expect(understood(['联网搜索：雾港', 'Web_Search 雾港'])).toEqual([search, search]);
  expect(understood(['浏览器打开 https://a.cn', 'browser_action goto https://a.cn'])).toEqual([open, open]);
  expect(understood(['搜索', '浏览器点击那个按钮'])).toEqual([
    { failure: expect.stringContaining('没有给出要搜索的内容') },
    { failure: expect.stringContaining('看不懂这条浏览器操作') },
  ]);
  for (const name of ['web_search', 'browser']) OstrelOps.undefine(name);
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
  expect(dispatchOperations(text)).toEqual([list('/'), { failure: expect.stringContaining('方括号不成对') }]);
});

test('a plug-in opens and closes the video call, and its failure doesn’t keep the rest from running', () => {
  const live2d = {
    open: vi.fn(() => true),
    close: vi.fn(() => {
      throw new Error('坏了');
    }),
  };
  pluginHost.provide({ ...NO_PLUGINS, service: () => live2d });
  expect(dispatchOperations('[操作:结束通话][操作:打开 Live2D][操作:列出文件]')).toEqual([list()]);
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
