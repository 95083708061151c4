export interface ThemeTemplate {
  id: string;
  name: string;
  /** The picker's three preview colours. */
  dots: string[] | null;
  desc?: string;
  /** True for a plug-in's template. */
  mod?: true;
}

/** The template of everybody who never chose one; it sets no attribute on the root. */
export const DEFAULT_TEMPLATE = 'majo';

/** The built-in palettes, in the picker's order. */
export const TEMPLATES: readonly ThemeTemplate[] = [
  { id: 'majo', name: '暗夜魔女书房', dots: ['#f4eee1', '#8a6a1f', '#fbf7ee'], desc: '羊皮纸 · 金线 · 夜航星点' },
  { id: 'olive', name: '暖米绿', dots: ['#a8b974', '#738746', '#f8f5f2'], desc: '橄榄绿画布 · 奶油纸面 · 原版本色' },
  { id: 'mist', name: '雾蓝日系', dots: ['#eef5fa', '#4d8fb4', '#ffffff'], desc: '雾面 · 柔蓝 · 轻小说' },
  { id: 'glass', name: '石墨玻璃', dots: ['#0b0d12', '#a4b8ff', '#151d27'], desc: '深灰 · 玻璃 · 冷光' },
];

/** Every template there is. */
export function templates(): ThemeTemplate[] {
  return [...TEMPLATES];
}

/** The id itself when a template has it, else the default one. */
export function knownTemplate(id: string | null | undefined): string {
  return id && templates().some((template) => template.id === id) ? id : DEFAULT_TEMPLATE;
}
