/** Where the parts of the settings panel, also those of other subsystems, hear what becomes of the whole. */
import { port } from '../../base/port.ts';

/** In this order. A part that fails costs only its own share. */
export const settingsSections = {
  /** Before the panel is seen: show what the records say. */
  fill: port<[]>('[Settings] 填写设置时出错:'),
  /** It is in sight: start what takes time. */
  opened: port<[]>('[Settings] 打开设置时出错:'),
  /** It goes: finish what was begun. */
  closing: port<[]>('[Settings] 关闭设置时出错:'),
};

/** On a narrow page the panel's button leads back. Whoever has a step to go back takes it and says true. */
export const settingsBack = port<[], boolean>('[Settings] 返回上一步时出错:');
