import { valueKeyOf } from '../../common/parts.ts';
import { port } from '../base/port.ts';
import { noteConnection } from './server/contact.ts';
import { parts, serverReached, Store } from './store/index.ts';

const changedElsewhere = port<[keys: ReadonlySet<string>]>('[Store] 应用远端改动时出错（不影响本地）');

parts.changed.add((changed) => changedElsewhere.call(new Set(changed.map(valueKeyOf))));

// Of all that the page does, the live stream notices first that the server has gone.
serverReached.add(noteConnection);

/** Calls `react` when another device has changed one of these values. */
export function whenChangedElsewhere(keys: readonly string[] | ((key: string) => boolean), react: () => void) {
  const isOneOf = typeof keys === 'function' ? keys : (key: string) => keys.includes(key);
  changedElsewhere.add((changed) => [...changed].some(isOneOf) && react());
}

/** Begins to receive what the user changes on other devices. */
export const startMultiDeviceSync = () => void Store.subscribeRemote();
