import { ClientApiError } from '../base/errors/client-api-error.ts';
import { getClientErrorPresentation } from '../base/errors/presentation.ts';
import { gapAction, type ProviderRef } from '../base/gap.ts';
import { port } from '../base/port.ts';
import { showCustomAlert } from './dialogs.ts';

/** The user wants to fill in what a provider lacks. */
export const gapField = port<[ProviderRef]>('[Settings] 打开要填写的设置时出错:');

export const goToLogin = () => location.assign('/login');

/**
 * Shows an error to the user. After an expired login to the local server, the login page opens; for a
 * missing key or voice, the alert has a button that leads to the field. `provider` is the one that was
 * asked, for errors that don't say so.
 */
export function showClientApiError(
  error: unknown,
  provider = error instanceof ClientApiError ? error.provider : undefined,
): void {
  const { title, message } = getClientErrorPresentation(error);
  const { gap, code } = error instanceof ClientApiError ? error : {};
  if (gap && provider)
    return void alertWithAction(message, title, gapAction(gap, provider), () => gapField.call(provider));
  const closed = showCustomAlert(message, title, { plain: true });
  if (code === 'LOCAL_SERVER_UNAUTHORIZED') void closed.then(goToLogin);
}

/** Says that something is missing, with a button that leads to where it is filled in. */
export async function alertWithAction(message: string, title: string, action: string, lead: () => void) {
  const wantsTo = await showCustomAlert(message, title, {
    plain: true,
    showCancel: true,
    cancelText: '关闭',
    confirmText: action,
  });
  if (wantsTo) lead();
}
