/** The phone's dialog that asks where a file is saved. */
import type { FilePlace, OstrelExportPlugin, OstrelFilesPlugin } from '../client/platform/phone/shell.ts';
import type { Question } from './contract.ts';

const CANCELLED = { ok: false, reason: 'cancelled' };

export function saveDialog(files: OstrelFilesPlugin): OstrelExportPlugin {
  /** The files that are being saved, by their handles. */
  const saving = new Map<string, FilePlace>();

  function placeOf(handle: string): FilePlace {
    const place = saving.get(handle);
    if (!place) throw new Error('No file is being saved with this handle');
    return place;
  }

  return {
    async saveText({ data, fileName }) {
      const place = await choosePlace(fileName);
      if (!place) return CANCELLED;
      await files.writeFile({ ...place, data, encoding: 'utf8', recursive: true });
      return { ok: true };
    },
    async beginBinary({ fileName }) {
      const place = await choosePlace(fileName);
      if (!place) return CANCELLED;
      await files.writeFile({ ...place, data: '', recursive: true });
      const handle = crypto.randomUUID();
      saving.set(handle, place);
      return { ok: true, handle };
    },
    async appendBinary({ handle, data }) {
      await files.appendFile({ ...placeOf(handle), data });
      return { ok: true };
    },
    async finishBinary({ handle }) {
      placeOf(handle);
      saving.delete(handle);
      return { ok: true };
    },
    async abortBinary({ handle }) {
      await files.deleteFile(placeOf(handle));
      saving.delete(handle);
    },
  };
}

/** Where the user wants a file, or null if they cancel. */
async function choosePlace(fileName: string): Promise<FilePlace | null> {
  const answer = await ask({ title: '保存到哪里？', text: fileName, answers: ['文档', '下载'] });
  if (answer === '文档') return { directory: 'DOCUMENTS', path: fileName };
  return answer === '下载' ? { directory: 'EXTERNAL_STORAGE', path: `Download/${fileName}` } : null;
}

/** Asks the user on the phone, or in the browser when the page was opened alone. */
async function ask({ title, text, answers }: Question): Promise<string | null> {
  if (window.parent.phone) return window.parent.phone.ask({ title, text, answers });
  const answer = prompt(`${title}\n${text}\n${answers.join('／')}`, answers[0]);
  return answers.find((each) => each === answer) ?? null;
}
