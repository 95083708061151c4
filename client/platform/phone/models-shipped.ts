/** The models that come with the page, and their copies in the phone app's folder. */
import { staysInside } from '../../../common/plugins/package.ts';
import { isRecord } from '../../base/json.ts';
import type { AppData } from './app-data.ts';

/** The folder of the page with these models, and their list. */
export const SHIPPED = '/live2d/models';

/** Where files are written in the app before they take their place among the models. */
export const WORKPLACE = 'live2d-drafts';

interface ShippedModel {
  /** The name of the model's folder. */
  name: string;
  /** The paths of its files in there. */
  files: string[];
  /** The files' sizes in bytes, as far as they are known. */
  sizes?: Record<string, unknown>;
  modelJson?: string;
}

const fetchShipped = (path: string) =>
  fetch(`${SHIPPED}/${path}`, { cache: 'no-store', signal: AbortSignal.timeout(30_000) });

export async function readShipped(): Promise<ShippedModel[]> {
  const reply = await fetchShipped('manifest.json');
  if (!reply.ok) return [];
  const { models }: { models: ShippedModel[] } = await reply.json();
  return models
    .filter((model) => isRecord(model) && model.name && Array.isArray(model.files) && model.files.length > 0)
    .map((model) => ({ ...model, files: model.files.map(String) }));
}

/** Copies the files of a model that are missing in `folder`, or have another size there. */
export async function completeModel(data: AppData, folder: string, { name, files, sizes }: ShippedModel) {
  const present = new Map((await data.filesIn(folder)).map(({ path, size }) => [path, size]));
  const pending = files
    .map((file) => ({ path: file.replaceAll('\\', '/').replace(/^(\.\/|\/)/, ''), size: sizes?.[file] }))
    .filter(({ path }) => staysInside(path))
    .filter(({ path, size }) => !present.has(path) || (typeof size === 'number' && size !== present.get(path)))
    .map(({ path }) => path);
  if (pending.length === 0) return;
  let written = 0;
  for (const path of pending) {
    try {
      const reply = await fetchShipped([name, ...path.split('/')].map(encodeURIComponent).join('/'));
      if (!reply.ok) continue;
      await replaceFile(data, `${folder}/${path}`, await reply.blob());
      written += 1;
    } catch (error) {
      console.warn('[Native] 内置模型文件写入失败:', path, error);
    }
  }
  const counts = `${written}/${pending.length} 个文件（清单共 ${files.length} 个）`;
  console.log(`[Native] 内置模型「${name}」补齐: ${counts}`);
}

/** Writes a file beside its place first: half of one would pass for the whole where its size isn't known. */
async function replaceFile(data: AppData, file: string, content: Blob) {
  const draft = `${WORKPLACE}/${crypto.randomUUID()}`;
  await data.write(draft, content);
  await data.mkdir(file.slice(0, file.lastIndexOf('/')));
  await data.deleteFile(file).catch(() => {});
  await data.rename(draft, file);
}
