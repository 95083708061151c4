import { startAll } from '../base/start.ts';
import { elements } from '../ui/elements.ts';
import { initSettingsDropdowns } from '../ui/option-list.ts';
import { startAccessSection } from './access/section.ts';
import { startExtBranch } from './frame/extensions.ts';
import { startSettingsSubpage } from './frame/subpage.ts';
import { startSettingsTabs } from './frame/tabs.ts';
import { startModelsPage } from './models/models-page.ts';
import { startSettingsPanel } from './panel.ts';
import { startPersonaForm } from './persona-form.ts';
import { startPlainSettings } from './plain/index.ts';
import { startAutoSave } from './save.ts';
import { startWebSearchForm } from './web-search/form.ts';

/** Starts the sections of the settings, then the panel that holds them. */
export const startSettings = () =>
  startAll([
    ['人设设置', startPersonaForm],
    ['模型设置', startModelsPage],
    ['常规设置', startPlainSettings],
    ['联网搜索设置', startWebSearchForm],
    ['访问密码设置', startAccessSection],
    ['自动保存', () => startAutoSave(elements.settingsPanel!)],
    ['设置下拉列表', initSettingsDropdowns],
    ['设置分类', startSettingsTabs],
    ['扩展分类', startExtBranch],
    ['设置子页', startSettingsSubpage],
    ['设置面板开关', startSettingsPanel],
  ]);
