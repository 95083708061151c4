/** The upkeep of the installation: its log, its backups, and what is new. */
import { startAll } from '../base/start.ts';

export const startServices = () => startAll([]);
