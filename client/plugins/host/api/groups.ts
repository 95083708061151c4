/** The parts of the host API that a plug-in gets only if its manifest asks for them. */
import { callback, container, options, reading, readingIn } from '../../../base/arguments.ts';
import { isRecord } from '../../../base/json.ts';
import { bindFlatDragSort } from '../../../ui/drag-sort/drag-sort.ts';
import { OstrelHost, themeHost, type ThemeSpec } from '../host.ts';
import type { ModLog } from '../log.ts';
import { openFolder } from '../requests.ts';
import type { ModRun } from '../run.ts';

/** The parts of the host API. Every plug-in gets "core", and the others only if its manifest names them. */
const HOST_API_GROUPS = ['core', 'theme', 'achievements', 'dragSort', 'openFolder', 'desktopWindow', 'appUi'] as const;

export type HostApiGroup = (typeof HOST_API_GROUPS)[number];

/** The groups that a plug-in gets. `asked` is its manifest's list. */
export function declaredApiGroups(asked: unknown, log: ModLog): ReadonlySet<HostApiGroup> {
  const granted = new Set<HostApiGroup>(['core']);
  if (asked === undefined || asked === null) return granted;
  const known = HOST_API_GROUPS.join('、');
  if (!Array.isArray(asked)) {
    log('error', `manifest 的 capabilities 必须是字符串数组（可用：${known}），本次按「只给 core」处理`);
    return granted;
  }
  for (const item of asked) {
    const name = String(item ?? '').trim();
    const group = HOST_API_GROUPS.find((each) => each === name);
    if (group) granted.add(group);
    else if (name) log('warn', `manifest 的 capabilities 里有未知组「${name}」（可用：${known}），已忽略`);
  }
  return granted;
}

/** The plug-in that an API is made for. */
export interface HostApiContext {
  run: ModRun;
  /** The name that the plug-in has registered under. */
  name: string;
  log: ModLog;
  groups: ReadonlySet<HostApiGroup>;
}

interface WindowSpec {
  id: string;
  /** The window's page, which must lie on this server. */
  url: string;
  width?: number;
  height?: number;
}

const WINDOW_WIDTH = 300;
const WINDOW_HEIGHT = 400;

/** By group, the members that it adds to the API. */
const GROUPS = {
  openFolder: ({ run }: HostApiContext) => ({
    /** Opens the plug-in's folder, or one inside it, in the computer's file manager. */
    openFolder: (sub?: string) => openFolder(run.manifest.id, sub),
  }),

  dragSort: () => ({
    /** Lets the user order the items of a list, as in the host's own lists. Returns a function that ends it. */
    dragSort: reading(
      (list: HTMLElement, onDone: (ids: string[], list: HTMLElement) => void) => bindFlatDragSort(list, onDone),
      container,
      callback,
    ),
  }),

  theme: ({ run, log }: HostApiContext) => ({
    /** Adds a palette to the theme picker for as long as the plug-in is on. */
    theme(spec: ThemeSpec) {
      if (!spec?.id) {
        log('warn', 'host.theme 需要 id');
        return { ok: false, id: '' };
      }
      const template = { ...spec };
      // Another plug-in's theme may have the same id.
      let isOurs = false;
      run.add({
        activate: () => void (isOurs = themeHost.current?.registerTemplate(template) === true),
        deactivate: () => void (isOurs && themeHost.current?.unregisterTemplate(template.id)),
      });
      return {
        ok: true,
        id: String(spec.id),
        /** Shows the palette until `restore`, or until the user chooses another. */
        use: () => themeHost.current?.useTemplate(template.id) ?? null,
        restore: () => themeHost.current?.restoreTemplate() ?? null,
      };
    },
  }),

  achievements: () => ({
    /** Whether one of the host's achievements was unlocked by this call. */
    unlock: (id: string, detail?: string): boolean => OstrelHost.achievements?.unlock(id, detail) === true,
  }),

  desktopWindow: () => ({
    /**
     * Lets the plug-in open windows that stay on top, where the page runs in the desktop shell. Elsewhere nothing
     * happens.
     */
    desktopWindow: readingIn(
      {
        available: (): boolean => OstrelHost.shellBridge !== null,
        open: ({ id, url, width, height }: WindowSpec): boolean =>
          Boolean(id && url) &&
          tellShell({
            type: 'mod-window-open',
            id: String(id),
            url: String(url),
            width: Number(width) || WINDOW_WIDTH,
            height: Number(height) || WINDOW_HEIGHT,
          }),
        close: (id: string): boolean => Boolean(id) && tellShell({ type: 'mod-window-close', id: String(id) }),
        focusMain: (): boolean => tellShell({ type: 'mod-window-focus-main' }),
        /** Calls `closed` when a window was closed. Returns a function that ends the subscription. */
        onClosed: (closed: (id: string) => void): (() => void) =>
          OstrelHost.shellBridge?.onMessage((message) => {
            if (isRecord(message) && message.type === 'mod-window-closed' && message.id) closed(String(message.id));
          }) ?? (() => {}),
      },
      { open: [options], onClosed: [callback] },
    ),
  }),

  appUi: () => ({
    appUi: {
      openAppSettings(): boolean {
        OstrelHost.openAppSettings();
        return true;
      },
    },
  }),
} satisfies Partial<Record<HostApiGroup, (context: HostApiContext) => object>>;

const tellShell = (message: object): boolean => OstrelHost.shellBridge?.post(message) ?? false;

type MembersOf<Group extends keyof typeof GROUPS> = ReturnType<(typeof GROUPS)[Group]>;

/** The optional members of the API: a plug-in has those of the groups that it was granted. */
export type OptionalHostApi = Partial<
  MembersOf<'openFolder'> &
    MembersOf<'dragSort'> &
    MembersOf<'theme'> &
    MembersOf<'achievements'> &
    MembersOf<'desktopWindow'> &
    MembersOf<'appUi'>
>;

/** The members of all groups that the plug-in was granted. */
export function optionalHostApi(context: HostApiContext): object {
  const builders = Object.entries(GROUPS).filter(([group]) => context.groups.has(group as HostApiGroup));
  return Object.assign({}, ...builders.map(([, build]) => build(context)));
}
