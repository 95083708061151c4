import { valueKeyOf } from '../../common/parts.ts';
import { port } from '../base/port.ts';
import { parts, Store } from './store/index.ts';

const changedElsewhere = port<[keys: ReadonlySet<string>]>('[Store] 应用远端改动时出错（不影响本地）');

parts.changed.add((changed) => changedElsewhere.call(new Set(changed.map(valueKeyOf))));

/** Calls `react` when another device has changed one of these values. */
export function whenChangedElsewhere(keys: readonly string[], react: () => void) {
  changedElsewhere.add((changed) => keys.some((key) => changed.has(key)) && react());
}

/** Begins to receive what the user changes on other devices. */
export const startMultiDeviceSync = () => void Store.subscribeRemote();
