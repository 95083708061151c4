import type { Log } from '../log/log.ts';
import type { Values } from '../store/values.ts';
import type { Consents } from './consents.ts';
import type { KnownFolders } from './files/known-folders.ts';

/** What every operation of the persona on this computer goes by. */
export interface AgentSetting {
  /** The stored values, which hold the user's access level. */
  values: Pick<Values, 'part'>;
  consents: Consents;
  log: Log;
  /** The user's data, which are out of the persona's reach. */
  dataDir: string;
  /** The program itself: readable, but not to be changed. */
  programDir: string;
  /** The folder where she works when none is named. Created when it is needed. */
  workspace: string;
  home: string;
  /** Finds the folders where the user keeps their documents. */
  knownFolders(): Promise<KnownFolders>;
}
