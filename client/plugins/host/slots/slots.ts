/**
 * Slots are the places in the host's screens where plug-ins may put something. The owner of a slot says what an
 * entry must bring and puts it into the page; this keeps what plug-ins have registered, and brings it back when a
 * plug-in is switched on again.
 */
import { SAFE_ID } from '../../../../common/plugins/ids.ts';
import { guardMod, guardModAsync } from '../faults.ts';
import type { ModLog } from '../log.ts';
import type { ModRun } from '../run.ts';
import { addBox, removeBox } from './shared-places.ts';

type FieldType = 'function' | 'string' | 'number' | 'boolean' | 'array';

interface SlotShape {
  required?: readonly string[];
  types?: Readonly<Record<string, FieldType>>;
}

/** What a plug-in registers. `id`, or else `key`, tells its entries in one slot apart. */
export type SlotSpec = { id?: string; key?: string } & Record<string, any>;

export interface SlotContext {
  modId: string;
  name: string;
  /** Tells the entry apart from all others in the slot. */
  key: string;
  log: ModLog;
}

export interface Mounted {
  el: Element | null;
  dispose(): void;
  /** Called once the entry is in the page. */
  show?(): void;
}

interface PlacedSlot {
  spec?: SlotShape;
  /** Puts the entry into the page; null refuses it. */
  mount(spec: SlotSpec, context: SlotContext): Mounted | null;
}

/** A slot in every item of a list. The host asks for its content with `renderItemSlot` when it draws an item. */
interface ItemSlot {
  spec?: SlotShape;
  item: true;
  /** Removes at once what a plug-in has put into the items. */
  cleanup(modId: string): void;
  /** Draws a new entry into the items that are there already. */
  refresh?(modId: string, spec: SlotSpec): void;
}

type SlotImpl = PlacedSlot | ItemSlot;

interface SlotEntry {
  run: ModRun;
  spec: SlotSpec;
  handle: SlotHandle;
}

interface SlotHandle {
  /** What the entry has put into the page; null while the plug-in is off. */
  readonly el: Element | null;
  readonly active: boolean;
  /** Takes the entry back for good. */
  dispose(): void;
}

const slotImpls = new Map<string, SlotImpl>();
const slotEntries = new Map<string, Map<string, SlotEntry>>();

export const slotNames = (): string[] => [...slotImpls.keys()];

/** Adds a place for plug-ins. Returns a function that removes it. */
export function defineSlot(name: string, impl: SlotImpl): () => void {
  if (!name) throw new Error('插槽名不能为空');
  if (!impl) throw new Error(`插槽 ${name} 缺少实现`);
  if ('item' in impl && impl.item) {
    if (typeof impl.cleanup !== 'function')
      throw new Error(`每项级插槽 ${name} 必须提供 cleanup(modId)，否则停用后界面上的残留摘不掉`);
  } else if (typeof (impl as PlacedSlot).mount !== 'function') {
    throw new Error(`插槽 ${name} 必须提供 mount(spec)`);
  }
  slotImpls.set(name, impl);
  return () => void (slotImpls.get(name) === impl && slotImpls.delete(name));
}

/** Puts a plug-in's entry into a slot. Null when the slot or the entry is no good; the log says why. */
export function registerSlot(run: ModRun, name: string, spec: SlotSpec, log: ModLog): SlotHandle | null {
  // A new entry of a run that has ended might take the place of the plug-in's next run.
  if (run.signal.aborted) return null;
  const impl = slotImpls.get(name);
  const refusal = refusalOf(name, spec, impl);
  if (!impl || refusal) {
    log('error', refusal);
    return null;
  }
  const entries = slotEntries.get(name) ?? new Map<string, SlotEntry>();
  slotEntries.set(name, entries);
  const modId = run.manifest.id;
  const key = `${modId}:${spec.id || spec.key || 'default'}`;
  const known = entries.get(key);
  if (known) {
    log('warn', `插槽 ${name} 上已有同名条目（${key}），本次注册被忽略`);
    return known.handle;
  }

  let mounted: Mounted | null = null;
  const place = () => {
    if (isItemSlot(impl)) return impl.refresh?.(modId, spec);
    if (mounted) return;
    const mount = () => impl.mount(spec, { modId, name, key, log });
    mounted = guardMod(modId, `插槽 ${name} 挂载`, mount, null, { count: false });
    // The plug-in's own code may have switched it off meanwhile.
    if (!entry.handle.active) return remove();
    guardMod(modId, `插槽 ${name} 显示`, () => mounted?.show?.(), undefined, { count: false });
  };
  const remove = () => {
    if (isItemSlot(impl)) return impl.cleanup(modId);
    const gone = mounted;
    mounted = null;
    gone?.dispose();
  };
  const entry: SlotEntry = {
    run,
    spec,
    handle: {
      get el() {
        return mounted?.el ?? null;
      },
      get active() {
        return run.isActive && entries.get(key) === entry;
      },
      dispose() {
        withdraw();
        // `cleanup` has removed the plug-in's other entries as well.
        if (isItemSlot(impl) && run.isActive)
          for (const other of entries.values()) if (other.run === run) impl.refresh?.(modId, other.spec);
      },
    },
  };
  entries.set(key, entry);
  const withdraw = run.add({
    activate: place,
    deactivate: remove,
    dispose() {
      entries.delete(key);
      remove();
    },
  });
  return entry.handle;
}

const isItemSlot = (impl: SlotImpl): impl is ItemSlot => 'item' in impl && impl.item;

/** Lets the plug-ins draw into an item of a list, or only the one with the entry `only`. Returns how many did. */
export function renderItemSlot(name: string, container: Element, item: unknown, only?: SlotSpec): number {
  let count = 0;
  for (const { run, spec } of slotEntries.get(name)?.values() ?? []) {
    if (!run.isActive || (only && spec !== only) || typeof spec.render !== 'function') continue;
    const draw = (box: Element) => spec.render(box, item);
    const { box, hasFailed } = renderShared(container, run.manifest.id, name, draw);
    // If the plug-in has failed, half a row of buttons would stay for good. And its own code may have switched it off.
    if (hasFailed || !run.isActive) removeBox(container, box);
    else count += 1;
  }
  return count;
}

/** Lets a plug-in draw into a place that it shares with others. */
export function renderShared(
  place: Element,
  modId: string,
  slot: string,
  render: (box: HTMLElement) => unknown,
): { box: HTMLElement; hasFailed: boolean } {
  const box = addBox(place, modId);
  const failed = Symbol('failed');
  const result = guardMod(modId, `插槽 ${slot} 渲染`, () => render(box), failed);
  // Some plug-ins ask the server first, and fail later.
  void guardModAsync(modId, `插槽 ${slot} 异步渲染`, () => result);
  for (const { dataset } of box.children as Iterable<Partial<HTMLElement>>) if (dataset) dataset.mod ??= modId;
  return { box, hasFailed: result === failed };
}

/** Why a plug-in can't register this entry; empty when it can. */
function refusalOf(name: string, spec: SlotSpec, impl: SlotImpl | undefined): string {
  if (!impl) {
    const known = slotNames().join('、') || '（宿主当前没有提供任何插槽）';
    return `宿主没有名为「${name}」的插槽，本次注册被忽略。可用插槽：${known}`;
  }
  if (typeof spec !== 'object' || spec === null) return `host.slot(${name}, spec) 的 spec 必须是对象`;
  const fault = faultInSpec(name, spec, impl.spec);
  return fault ? `往插槽「${name}」注册失败：${fault}` : '';
}

function faultInSpec(name: string, spec: SlotSpec, { required = [], types = {} }: SlotShape = {}): string | null {
  const lacking = required.find((field) => spec[field] === undefined || spec[field] === null || spec[field] === '');
  if (lacking !== undefined) return `缺少必填字段「${lacking}」（${name} 需要：${required.join('、')}）`;
  for (const [field, type] of Object.entries(types)) {
    const value = spec[field];
    const given = Array.isArray(value) ? 'array' : typeof value;
    if (value !== undefined && value !== null && given !== type) return `字段「${field}」应是 ${type}，实际是 ${given}`;
  }
  if (spec.id && !SAFE_ID.test(String(spec.id)))
    return `id「${spec.id}」不合法（字母数字开头，只含字母数字 . _ -，最长 64）`;
  return null;
}
