/** The look that the user has chosen: light or dark, and one of the templates, which plug-ins add to. */
import { CUSTOM_STYLE_ID } from '../../base/boot-theme.ts';
import { port } from '../../base/port.ts';
import { whenChangedElsewhere } from '../../platform/multi-device-sync.ts';
import { Store } from '../../platform/store/index.ts';

const MODE_KEY = 'ostrel_theme';
const TEMPLATE_KEY = 'ostrel_theme_template';

const DARK_MODES = ['light', 'dark', 'system'] as const;
type DarkMode = (typeof DARK_MODES)[number];

const asMode = (value: unknown): DarkMode => DARK_MODES.find((mode) => mode === value) ?? 'light';

/** Another look was chosen, here or on another device. */
export const choiceChanged = port<[here: boolean]>('[Theme] 外观没有跟上选择');

export const darkMode = (): DarkMode => asMode(Store.getItem(MODE_KEY));

/** Stores the mode, which plug-ins may also give as a plain yes or no. */
export function chooseDarkMode(choice: unknown) {
  Store.setItem(MODE_KEY, typeof choice === 'string' ? asMode(choice) : choice ? 'dark' : 'light');
  choiceChanged.call(true);
}

/** A template that a plug-in shows for a while. Never stored: after a reload it would count as the user's choice. */
let temporaryTemplate = '';

export const chosenTemplate = (): string => knownTemplate(temporaryTemplate || Store.getItem(TEMPLATE_KEY));

/** Stores the template with this id; an unknown id means the default. */
export function chooseTemplate(id: string) {
  temporaryTemplate = '';
  Store.setItem(TEMPLATE_KEY, knownTemplate(id));
  choiceChanged.call(true);
}

export function useTemplate(id: string): string {
  temporaryTemplate = knownTemplate(id);
  choiceChanged.call(true);
  return temporaryTemplate;
}

/** Shows the user's own choice again, in place of a plug-in's temporary template. */
export function restoreTemplate(): string {
  temporaryTemplate = '';
  choiceChanged.call(true);
  return chosenTemplate();
}

export interface ThemeTemplate {
  id: string;
  name: string;
  /** The picker's three preview colours. */
  dots: string[] | null;
  desc?: string;
  /** Whether a plug-in has brought the template. */
  mod?: true;
}

/** The template of users who never chose one. It sets no attribute on the root. */
export const DEFAULT_TEMPLATE = 'majo';

/** The built-in palettes, in the picker's order. */
export const TEMPLATES: readonly ThemeTemplate[] = [
  { id: 'majo', name: '暗夜魔女书房', dots: ['#f4eee1', '#8a6a1f', '#fbf7ee'], desc: '羊皮纸 · 金线 · 夜航星点' },
  { id: 'olive', name: '暖米绿', dots: ['#a8b974', '#738746', '#f8f5f2'], desc: '橄榄绿画布 · 奶油纸面 · 原版本色' },
  { id: 'mist', name: '雾蓝日系', dots: ['#eef5fa', '#4d8fb4', '#ffffff'], desc: '雾面 · 柔蓝 · 轻小说' },
  { id: 'glass', name: '石墨玻璃', dots: ['#0b0d12', '#a4b8ff', '#151d27'], desc: '深灰 · 玻璃 · 冷光' },
];

/** Ids that no plug-in may use, since they mean something else, now or in older versions. */
const RESERVED = ['', 'ostrel', 'custom'];

const modTemplates = new Map<string, { template: ThemeTemplate; style: HTMLStyleElement }>();

/** A plug-in's template that the first frame shows. It stays until its plug-in has had time to load. */
let rememberedTemplate = '';

function rememberTemplate() {
  const style = document.getElementById(CUSTOM_STYLE_ID) as HTMLStyleElement | null;
  const id = document.documentElement.getAttribute('data-theme-template');
  if (!style || !id || RESERVED.includes(id)) return style?.remove();
  rememberedTemplate = id;
  modTemplates.set(id, { template: { id, name: id, dots: null, mod: true }, style });
}

/** Every template there is. */
export function templates(): ThemeTemplate[] {
  return [...TEMPLATES, ...[...modTemplates.values()].map(({ template }) => template)];
}

/** The id if a template has it, else the default one. */
export function knownTemplate(id: string | null | undefined): string {
  return id && templates().some((template) => template.id === id) ? id : DEFAULT_TEMPLATE;
}

/** A template of a plug-in. `vars` colours the light page; in the dark it looks like the default one. */
interface TemplateSpec {
  id: string;
  name?: string;
  dots?: string[];
  vars?: Record<string, string>;
}

/** Adds a plug-in's template. Returns false for an id that is taken and for an invalid template. */
export function registerTemplate(spec: TemplateSpec): boolean {
  try {
    return addTemplate(spec);
  } catch (error) {
    console.warn('[Theme] 插件主题没有登记成功:', error);
    return false;
  }
}

function addTemplate({ id: given, name, dots, vars }: TemplateSpec): boolean {
  const id = String(given ?? '').trim();
  if (id === rememberedTemplate) dropRemembered();
  if (RESERVED.includes(id) || templates().some((template) => template.id === id)) return false;
  const lines = Object.entries(vars ?? {}).map(([variable, value]) => `  ${variable}: ${value};`);
  const style = document.createElement('style');
  style.id = `ostrelModTheme-${id}`;
  style.textContent = `:root[data-theme-template="${CSS.escape(id)}"]:not([data-theme="dark"]) {\n${lines.join('\n')}\n}`;
  document.head.append(style);
  modTemplates.set(id, {
    template: { id, name: name || id, dots: Array.isArray(dots) ? dots : null, mod: true },
    style,
  });
  // The user may have chosen this template earlier, before its plug-in was there.
  choiceChanged.call(false);
  return true;
}

function dropRemembered() {
  modTemplates.get(rememberedTemplate)?.style.remove();
  modTemplates.delete(rememberedTemplate);
  rememberedTemplate = '';
}

/** Call this when all plug-ins have loaded: a remembered template that none of them has brought is gone. */
export function forgetRemembered() {
  if (!rememberedTemplate) return;
  dropRemembered();
  choiceChanged.call(false);
}

/** The style sheet of a plug-in's template, for the first frame. */
export const styleOfTemplate = (id: string): string => modTemplates.get(id)?.style.textContent ?? '';

/**
 * Removes a plug-in's template. Returns false for a built-in one and for one that isn't there. If the user had chosen
 * it, the default becomes the choice.
 */
export function unregisterTemplate(id: string): boolean {
  const known = modTemplates.get(id);
  if (!known) return false;
  if (temporaryTemplate === id) temporaryTemplate = '';
  if (Store.getItem(TEMPLATE_KEY) === id) Store.setItem(TEMPLATE_KEY, DEFAULT_TEMPLATE);
  modTemplates.delete(id);
  known.style.remove();
  choiceChanged.call(false);
  return true;
}

whenChangedElsewhere([MODE_KEY, TEMPLATE_KEY, 'ostrel_theme_custom'], () => choiceChanged.call(false));
rememberTemplate();
