/**
 * The models in which plug-ins draw the persona: a folder each in the phone app. Some come with the page and are copied
 * there, so that all are loaded in one way.
 */
import { filesInZip, staysInside } from '../../../common/plugins/package.ts';
import { PackageError } from '../../../common/plugins/zip.ts';
import { withoutEnd } from '../../base/text.ts';
import { HAS_EMBEDDED_SERVER } from '../edition.ts';
import { type AppData, openAppData } from './app-data.ts';
import { completeModel, readShipped, SHIPPED, WORKPLACE } from './models-shipped.ts';

declare global {
  /** In the phone app, fulfilled once the models that come with the page are in the models' folder. */
  var __nativeSeedPromise: Promise<void> | undefined;
  /** The address of the models' folder, for plug-ins. */
  var __nativeModelBase: string | undefined;
}

interface Live2dModelEntry {
  /** The name of the model's folder, to which all paths are relative. */
  name: string;
  modelJson: string;
  exps: string[];
  motions: string[];
  vtube: string | null;
  /** Present on a model that so far only the page has. */
  bundled?: true;
}

/** The models' folder. The app's server may name another one. */
let root = 'live2d/models';
let isRootReady = false;

let emptied: Promise<unknown> | undefined;

async function openModels(): Promise<AppData> {
  const data = await openAppData();
  await (emptied ??= data.discard(WORKPLACE));
  return data;
}

/** Prepares the models' folder once the server is up, or can't be. */
export const prepareModels = () => initNativeLive2dStorage().then(seedBundledLive2dModels);

/** Finds out which folder the models are in, and publishes its address. Never rejects. */
export async function initNativeLive2dStorage(): Promise<void> {
  if (!HAS_EMBEDDED_SERVER) return;
  try {
    const data = await openModels();
    await globalThis.__nodeReadyPromise;
    const named = globalThis.__nodeModStatic?.find(({ url }) => url === SHIPPED)?.relPath;
    if (named) {
      const path = withoutEnd(named.replaceAll('\\', '/').replace(/^\/+/, ''), /\//);
      if (path.split('/').some((part) => ['', '.', '..'].includes(part))) {
        console.warn('[Native] modStatic 的模型目录路径不合法，跳过模型初始化:', named);
        return;
      }
      root = path;
    }
    globalThis.__nativeModelBase = await data.publish(root);
    isRootReady = true;
    console.log('[Native] Live2D 模型目录:', globalThis.__nativeModelBase);
  } catch (error) {
    console.warn('[Native] 初始化模型存储失败', error);
  }
}

/** Copies the models that come with the page into the models' folder, as far as they aren't there. Never rejects. */
export async function seedBundledLive2dModels(): Promise<void> {
  if (!isRootReady) return;
  try {
    const data = await openModels();
    for (const model of await readShipped()) await completeModel(data, `${root}/${model.name}`, model);
  } catch (error) {
    console.warn('[Native] 读取内置模型清单失败', error);
  }
}

/** Answers a plug-in's request about models. Never rejects. */
export async function nativeLive2dFetch(target: string, options: RequestInit = {}): Promise<Response> {
  try {
    return await answer(target, options);
  } catch (error) {
    const status = error instanceof PackageError ? 400 : 500;
    return Response.json({ ok: false, message: (error as Error).message }, { status });
  }
}

async function answer(target: string, { method = 'GET', body }: RequestInit): Promise<Response> {
  if (method === 'GET' && target === '/api/live2d/models') {
    return Response.json({ ok: true, models: await listModels() });
  }
  if (method === 'POST' && target === '/api/live2d/upload') {
    if (!body) throw new PackageError('无文件');
    return Response.json(await addModel(new Uint8Array(await new Response(body).arrayBuffer())));
  }
  const [, encoded] = /^\/api\/live2d\/models\/([^/]+)$/.exec(target) ?? [];
  const name = encoded && decodeURIComponent(encoded);
  if (method === 'DELETE' && name && !/[/\\]|^\.\.?$/.test(name)) {
    await removeModel(name);
    return Response.json({ ok: true, deleted: name });
  }
  return Response.json({ ok: false, message: 'Not found' }, { status: 404 });
}

async function listModels(): Promise<Live2dModelEntry[]> {
  const own = await ownModels().catch(() => []);
  const shipped = (await bundledManifestModels()).filter(({ name }) => !own.some((model) => model.name === name));
  if (shipped.length > 0) console.log('[Native] 补入打包内置模型', shipped.length, '个（数据目录里没有）');
  return [...own, ...shipped];
}

async function ownModels(): Promise<Live2dModelEntry[]> {
  const data = await openModels();
  const models = (await data.folders(root)).map(async (name) => {
    const files = await data.filesIn(`${root}/${name}`);
    return describeModel(
      name,
      files.map(({ path }) => path),
    );
  });
  return (await Promise.all(models)).filter((model) => model !== null);
}

async function bundledManifestModels(): Promise<Live2dModelEntry[]> {
  const shipped = await readShipped().catch(() => []);
  return shipped.flatMap(({ name, files, modelJson }) => {
    const model = describeModel(name, files, modelJson);
    return model ? [{ ...model, bundled: true as const }] : [];
  });
}

/** Finds out from a model's files what it has. Null if they are no model. */
function describeModel(name: string, paths: string[], known?: string): Live2dModelEntry | null {
  const all = (ending: string) => paths.filter((path) => path.toLowerCase().endsWith(ending));
  const main = (ending: string) => all(ending).find((path) => !path.includes('/')) ?? all(ending)[0] ?? null;
  const modelJson = known || main('.model3.json');
  if (!modelJson) return null;
  const [exps, motions] = [all('.exp3.json').sort(), all('.motion3.json').sort()];
  return { name, modelJson, exps, motions, vtube: main('.vtube.json') };
}

/** Adds a model from an archive. It appears only when all of it is there. */
async function addModel(zip: Uint8Array<ArrayBuffer>) {
  const files = filesInZip(zip).filter(({ path }) => staysInside(path));
  const modelFile = files.find(({ path }) => /\.model3\.json$/i.test(path));
  if (!modelFile) throw new PackageError('zip 内没有 .model3.json（需 Cubism3 模型）');
  const data = await openModels();
  const modelName = `model_${Date.now().toString(36)}`;
  const draft = `${WORKPLACE}/${modelName}`;
  try {
    for (const { path, unpack } of files) await data.write(`${draft}/${path}`, await unpack());
    await data.mkdir(root);
    await data.rename(draft, `${root}/${modelName}`);
  } finally {
    await data.discard(draft);
  }
  const displayName = modelFile.path.replace(/^.*\/|\.model3\.json$/gi, '') || modelName;
  return { ok: true, modelName, displayName, files: files.length };
}

async function removeModel(name: string) {
  const data = await openModels();
  const scrap = `${WORKPLACE}/${crypto.randomUUID()}`;
  await data.mkdir(WORKPLACE);
  await data.rename(`${root}/${name}`, scrap);
  await data.discard(scrap);
}
