/** A narrow page names what is seen beside its way back. */
import { changes } from '../../state/changes.ts';
import { elements } from '../../ui/elements.ts';
import { isNarrow } from '../../ui/layout.ts';
import { findProvider } from '../models/kinds.ts';
import { modelsPage, modelsPageMoved, type ModelView } from '../models/page.ts';

const MODEL_TITLES: Readonly<Record<ModelView, string>> = {
  overview: '模型',
  providers: '我的模型',
  prefs: '使用偏好',
  add: '添加模型',
};

/**
 * Tries three sources in turn: the open model page, the active tab's own label, then '设置'. The
 * last one also covers a label that is blank and a page where no tab is active yet.
 */
export function settingsTitleText(): string {
  const button = document.querySelector<HTMLElement>('#settingsTabNav .settings-tab-btn.active');
  if (button?.dataset.settingsTab === 'tab-model') return modelsTitle();
  return (button?.querySelector('.settings-nav-copy > strong') ?? button)?.textContent.trim() || '设置';
}

function modelsTitle(): string {
  const { view, kind, openId } = modelsPage;
  // `open` is falsy on the other views and also when no provider has the id, so a stale `openId`
  // under 'providers' gives '我的模型' rather than '提供商'.
  const open = view === 'providers' && findProvider(kind, openId);
  return open ? open.name || '提供商' : MODEL_TITLES[view];
}

export function syncSettingsTitle() {
  document.getElementById('mobileSettingsTitle')!.textContent = settingsTitleText();
  const way = isNarrow() ? '返回' : '关闭设置';
  Object.assign(elements.closeSettings!, { title: way, ariaLabel: way });
}

export function startSettingsTitle() {
  // These sets only report later changes, so the title is also written once below.
  for (const change of [modelsPageMoved, changes.settings, changes.view]) change.add(syncSettingsTitle);
  syncSettingsTitle();
}
