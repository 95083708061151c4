/**
 * What the store's packages really hold. When one is older than the store says, its update would be offered again after
 * each installation.
 */
import { isRecord } from '../../../base/json.ts';
import { readStored, writeStored } from '../../../state/stored.ts';
import type { MarketEntry } from './entry.ts';

const KEY = 'ostrel_market_packed';

/** By plug-in: what the store has named, and the version that was in there. */
const readPacked = (): Record<string, unknown> => readStored(KEY, isRecord, { absent: {}, unreadable: {} });

/** A package that is put right may keep its version. */
const nameOf = ({ version, sha256 }: MarketEntry) => `${version} ${sha256}`;

export function notePacked(entry: MarketEntry, packed: string) {
  console.warn(`[Market] 商店里的 ${entry.id} 写的是 v${entry.version}，安装包里是 v${packed}`);
  writeStored(KEY, { ...readPacked(), [entry.id]: [nameOf(entry), packed] });
}

export function isPackedAs(entry: MarketEntry, version: string): boolean {
  const known = readPacked()[entry.id];
  return Array.isArray(known) && known[0] === nameOf(entry) && known[1] === version;
}
