/** The upkeep of the installation: its log, its backups, and what is new. */
import { startAll } from '../base/start.ts';
import { startDataSection } from './data/section.ts';

export const startServices = () => startAll([['我的数据', startDataSection]]);
