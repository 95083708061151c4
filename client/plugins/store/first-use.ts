/** Takes a plug-in that was just installed into use. */
import { OstrelMods } from '../host/index.ts';
import { registry } from '../host/registry.ts';
import { loadModsEntries, refreshModsList, splitPrereqMods } from './installed.ts';

/** What the user has of it now, and for `waits`, `off` and `failed` what they should know. */
interface FirstUse {
  state: 'runs' | 'waits' | 'off' | 'failed';
  advice: string;
}

export async function takeIntoUse(id: string): Promise<FirstUse> {
  const isLoaded = await OstrelMods.reload().then(
    () => true,
    () => false,
  );
  await refreshModsList();
  const { state, error, update } = registry.get(id) ?? {};
  if (state === 'error' || state === 'blocked') return { state: 'failed', advice: `但没能启动：${error}` };
  if (state === 'disabled') return { state: 'off', advice: howToUse(id) };
  // Until then, the code of the old package goes on.
  return isLoaded && state === 'ready' && !update
    ? { state: 'runs', advice: '' }
    : { state: 'waits', advice: '刷新页面后生效' };
}

function howToUse(id: string): string {
  if (registry.get(id)?.missingDeps?.some(({ fixable }) => !fixable)) return '但它需要的插件还不齐（见它的卡片）';
  const { prereqMods } = splitPrereqMods(loadModsEntries());
  return prereqMods.some((entry) => entry.id === id) ? '需要它的插件会把它一起打开' : '在「插件」栏打开开关就能用';
}
