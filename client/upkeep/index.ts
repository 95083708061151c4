/** The upkeep of the installation: its log, its backups, and what is new. */
import { startAll } from '../base/start.ts';
import { startAnnouncements } from './announcements/index.ts';
import { startLanReceive } from './data/lan-receive.ts';
import { startLanShare } from './data/lan-share.ts';
import { startDataSection } from './data/section.ts';
import { startLogTab } from './log/index.ts';
import { startUpdate } from './update/index.ts';

export const startUpkeep = () =>
  startAll([
    ['我的数据', startDataSection],
    ['公告', startAnnouncements],
    ['版本与更新', startUpdate],
    ['开启局域网共享', startLanShare],
    ['局域网接收共享', startLanReceive],
    ['日志', startLogTab],
  ]);
