/** The notice for new users, which says that the product needs their own keys. Once closed, it never comes back. */
import { renderInline } from '../base/markdown/inline.ts';
import { pluginHost } from '../chat/services.ts';
import { focusComposer } from '../conversation/composer/composer.ts';
import { state } from '../state/app-state.ts';
import { persistSettings } from '../state/settings/index.ts';
import { elements } from '../ui/elements.ts';
import { closablePanel, type ClosablePanel } from '../ui/overlay.ts';

const NOTICE = {
  title: '欢迎使用独立开源版',
  content:
    '本版本不连接作者服务器，对话、语音等能力需要先在「设置」中配置对应服务商的 API 密钥（DeepSeek / 千问 / 阿里百炼 / 小米 MiMo / MiniMax 等）。',
  version: 'open-source-local',
};

/**
 * Tells plug-ins that the notice or an announcement is coming, or is closed: those that open something of their own
 * wait until then.
 */
export const tellPlugins = (event: 'announcement-pending' | 'announcement-closed') =>
  pluginHost.current?.emit(event, {});

let panel: ClosablePanel;

export const hasAgreedAnnouncement = () => state.settings.announcementAgreed === true;

/** Opens the notice once the page has started, unless the user has closed it before. */
export function openAnnouncementDeferred() {
  if (hasAgreedAnnouncement()) return;
  panel = closablePanel(elements.announcementOverlay!, elements.announcementConfirmBtn!, closeAnnouncement);
  tellPlugins('announcement-pending');
  state.announcement = { ...NOTICE };
  // The remaining steps of the start come first.
  queueMicrotask(openAnnouncement);
}

function openAnnouncement() {
  const { title, content } = state.announcement ?? NOTICE;
  elements.announcementTitle!.textContent = title;
  elements.announcementContent!.innerHTML = renderInline(content);
  panel.open(false);
}

function closeAnnouncement() {
  panel.close();
  focusComposer();
  state.settings.announcementAgreed = true;
  persistSettings();
  tellPlugins('announcement-closed');
}
