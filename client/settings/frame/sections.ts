/**
 * How a subsystem adds a section to the settings:
 *
 * 1. Its markup goes into a file in `client/page/settings/`, included by the tab that shows it.
 * 2. Its `start…()` function draws the section, registers each control with `autoSave`
 *    (`settings/save.ts`), and adds what it has to do when the panel opens and closes to these events.
 *
 * A setting that is a single control needs only the markup, and a row in `settings/plain.ts`.
 *
 * A section that fails costs no other one its turn.
 */
import { port } from '../../base/port.ts';

export const settingsSections = {
  /** The panel is about to open: show what the records say. */
  fill: port<[]>('[Settings] 填写设置时出错:'),
  /** The panel is visible: start what takes time, such as asking the server. */
  opened: port<[]>('[Settings] 打开设置时出错:'),
  /** The user has chosen a tab, perhaps the one that was shown already. */
  tabChosen: port<[]>('[Settings] 切换设置分类时出错:'),
  /** The panel is about to close: finish or stop what is going on. */
  closing: port<[]>('[Settings] 关闭设置时出错:'),
};

/**
 * Calls `refresh` when the settings open, and again whenever the user comes back to this part: the server's answer may
 * have changed.
 */
export function keepUpToDate(part: Element, refresh: () => unknown) {
  settingsSections.opened.add(refresh);
  settingsSections.tabChosen.add(() => void (part.checkVisibility() && refresh()));
}
