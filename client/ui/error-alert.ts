import { ClientApiError } from '../base/errors/client-api-error.ts';
import { getClientErrorPresentation } from '../base/errors/presentation.ts';
import { gapAction, type Gap, type ProviderRef } from '../base/gap.ts';
import { port } from '../base/port.ts';
import { showCustomAlert } from './dialogs.ts';
import { openAddress } from './open-address.ts';

/** The user wants to fill in what a provider lacks, or else to change the field that was refused. */
export const gapField = port<[ProviderRef, refused?: Gap]>('[Settings] 打开要填写的设置时出错:');

/** The user wants to choose the model that looks at pictures. */
export const visionField = port<[]>('[Settings] 打开图片转述的设置时出错:');

export type PlaybackSetting = 'ttsLang' | 'ttsVolume';

/** The user wants to change how replies are read out. */
export const playbackField = port<[PlaybackSetting]>('[Settings] 打开朗读播放的设置时出错:');

const LOGIN = '/login';
export const goToLogin = () => openAddress(LOGIN);

/**
 * Shows an error to the user. After an expired login to the local server, the login page opens; where a
 * field is empty or was refused, such as a key, the alert has a button that leads there. `provider` is the
 * one that was asked, for errors that don't say so. With `retry`, the alert offers to try again.
 */
export function showClientApiError(
  error: unknown,
  provider = error instanceof ClientApiError ? error.provider : undefined,
  retry?: () => void,
): void {
  const { title, message } = getClientErrorPresentation(error, provider);
  const { field, code } = error instanceof ClientApiError ? error : {};
  const hasLoginLapsed = code === 'LOCAL_SERVER_UNAUTHORIZED';
  if (field && provider)
    return void alertWithAction(message, title, gapAction(field, provider), () => gapField.call(provider, field), {
      retry,
    });
  // What is to be tried again would be lost with this page, so the login gets a tab of its own.
  if (retry && hasLoginLapsed) return void alertWithAction(message, title, '去登录', () => open(LOGIN), { retry });
  if (retry) return void alertWithAction(message, title, RETRY, retry);
  const closed = showCustomAlert(message, title, { plain: true });
  if (hasLoginLapsed) void closed.then(goToLogin);
}

const RETRY = '再试一次';

/**
 * Says what the user has to do, with a button that leads to where they do it, and perhaps another that tries again
 * without that. `signal` withdraws the alert.
 */
export async function alertWithAction(
  message: string,
  title: string,
  action: string,
  lead: () => void,
  { retry, signal }: { retry?: (() => void) | undefined; signal?: AbortSignal | undefined } = {},
) {
  const wantsTo = await showCustomAlert(message, title, {
    plain: true,
    showCancel: true,
    cancelText: '关闭',
    confirmText: action,
    ...(retry && { extraAction: { text: RETRY, onClick: (_, { close }) => (close(), retry()) } }),
    ...(signal && { signal }),
  });
  if (wantsTo) lead();
}
