import type { DatabaseSync } from 'node:sqlite';
import type { Memory } from '../memory/routes.ts';
import type { Mods } from '../plugins/mods.ts';
import type { Skills } from '../skills/skills.ts';
import type { Values } from '../store/values.ts';

/** What a backup holds, and where it lies on this computer. */
export interface BackedUp {
  dataDir: string;
  /** The database, which holds the values and the memory. */
  database: DatabaseSync;
  values: Values;
  memory: Memory;
  mods: Mods;
  skills: Skills;
}
