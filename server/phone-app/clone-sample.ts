import { mkdirSync, readFileSync, rmSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { parseJson, textOf } from '../../common/json.ts';
import { CLONE_SAMPLE, CLONE_SAMPLE_FILE, CLONE_SAMPLE_TYPES } from '../../common/protocol/server.ts';
import { writePrivately } from '../access/private-file.ts';
import type { Log } from '../log/log.ts';
import type { Values } from '../store/values.ts';

const ENDINGS = Object.keys(CLONE_SAMPLE_TYPES) as (keyof typeof CLONE_SAMPLE_TYPES)[];

/**
 * Keeps the recording whose voice is imitated also as a file. The page has its own copy of the settings for a quick start,
 * which would be several times as long with the recording in it.
 */
export function keepCloneSample(dataDir: string, values: Pick<Values, 'part' | 'watch'>, log: Log) {
  const fileWith = (ending: string) => join(dataDir, CLONE_SAMPLE_FILE + ending);

  function update() {
    try {
      const sample = readSample(textOf(parseJson(values.part(CLONE_SAMPLE) ?? '')));
      if (sample && !isIn(fileWith(sample.ending), sample.bytes)) {
        mkdirSync(dirname(fileWith('')), { recursive: true });
        writePrivately(fileWith(sample.ending), sample.bytes);
      }
      for (const ending of ENDINGS) if (ending !== sample?.ending) rmSync(fileWith(ending), { force: true });
    } catch (error) {
      // The setting itself is saved all the same.
      log.warn('Speech', `参考录音没能另存成文件：${(error as Error).message}`);
    }
  }

  values.watch(CLONE_SAMPLE, update);
  update();
}

/** Reads a data URL. Null without a recording. */
function readSample(url: string): { ending: (typeof ENDINGS)[number]; bytes: Buffer } | null {
  const [, type = '', base64 = ''] = /^data:([^;,]*)(?:;[^,]*)?;base64,(.+)$/s.exec(url) ?? [];
  if (!base64) return null;
  const ending = /wav/i.test(type) ? '.wav' : /mpeg|mp3/i.test(type) ? '.mp3' : '.bin';
  return { ending, bytes: Buffer.from(base64, 'base64') };
}

function isIn(file: string, bytes: Buffer): boolean {
  try {
    return readFileSync(file).equals(bytes);
  } catch {
    return false;
  }
}
