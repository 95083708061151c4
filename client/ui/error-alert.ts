import { ClientApiError } from '../base/errors/client-api-error.ts';
import { getClientErrorPresentation } from '../base/errors/presentation.ts';
import { gapAction, type ProviderRef } from '../base/gap.ts';
import { port } from '../base/port.ts';
import { showCustomAlert } from './dialogs.ts';

/** Leads to the field where a provider gets what it lacks. */
export const gapField = port<[ProviderRef]>('[Settings] 打开要填写的设置时出错:');

/**
 * Tells the user about a failure. A lapsed login of the local server leads on to its login page,
 * and what is missing to the field where it goes. `provider` is who was asked, if the error can't know.
 */
export function showClientApiError(
  error: unknown,
  provider = error instanceof ClientApiError ? error.provider : undefined,
): void {
  const { title, message } = getClientErrorPresentation(error);
  const { gap, code } = error instanceof ClientApiError ? error : {};
  if (gap && provider) return void offerToFill(message, title, gapAction(gap), () => gapField.call(provider));
  const closed = showCustomAlert(message, title, { plain: true });
  if (code === 'LOCAL_SERVER_UNAUTHORIZED') void closed.then(() => location.assign('/login'));
}

/** Tells that something is missing. One press on `action` leads to where it goes. */
export async function offerToFill(message: string, title: string, action: string, lead: () => void) {
  const wantsTo = await showCustomAlert(message, title, {
    plain: true,
    showCancel: true,
    cancelText: '关闭',
    confirmText: action,
  });
  if (wantsTo) lead();
}
