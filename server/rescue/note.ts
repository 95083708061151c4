/*
 * Keeps the outcome of a rescue as one JSON file in the data folder, where it outlasts a restart,
 * and serves it over HTTP until a DELETE removes it.
 */
import { readFileSync, rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { Hono } from 'hono';
import { type Rescue, RESCUE_ROUTE, type RescueReply } from '../../common/rescue.ts';

const noteIn = (dataDir: string) => join(dataDir, 'rescue.json');

export const writeNote = (dataDir: string, rescue: Rescue) => writeFileSync(noteIn(dataDir), JSON.stringify(rescue));

function readNote(dataDir: string): Rescue | null {
  try {
    return JSON.parse(readFileSync(noteIn(dataDir), 'utf8'));
  } catch {
    // A missing file and one that can't be parsed both count as no note, so GET then answers with
    // null as the rescue.
    return null;
  }
}

/** Keeps what happened to the data until the person has read it. */
export function rescueRoutes(dataDir: string) {
  const routes = new Hono();
  routes.get(RESCUE_ROUTE, (c) => c.json({ ok: true, rescue: readNote(dataDir) } satisfies RescueReply));
  routes.delete(RESCUE_ROUTE, (c) => {
    rmSync(noteIn(dataDir), { force: true });
    return c.json({ ok: true });
  });
  return routes;
}
