/** Requests that a button sends to a provider, and how the user learns what came of them. */
import { ClientApiError } from '../../base/errors/client-api-error.ts';
import { getClientErrorPresentation } from '../../base/errors/presentation.ts';
import { thrownMessage } from '../../base/errors/thrown.ts';
import { type Gap, gapAction } from '../../base/gap.ts';
import type { ProviderProfile } from '../../state/records.ts';
import { withSettingsTestButton } from '../../ui/busy.ts';
import { showCustomAlert } from '../../ui/dialogs.ts';
import { alertWithAction, showClientApiError } from '../../ui/error-alert.ts';
import { endEditing } from '../save.ts';
import { findProvider, type ModelKind } from './kinds.ts';
import { modelsPage } from './navigation.ts';

/**
 * Sends the provider a request by a button, with the edits in its detail. `ask` returns the function that shows the
 * outcome. It isn't called if the user has left the detail, since they would take it for the next provider's.
 */
export async function askByButton(
  button: HTMLButtonElement,
  runningText: string,
  kind: ModelKind,
  id: string,
  ask: (provider: ProviderProfile) => Promise<(() => void) | void>,
) {
  endEditing();
  const provider = findProvider(kind, id);
  if (!provider) return;
  await withSettingsTestButton(button, runningText, async () => {
    const showOutcome = await ask(provider).catch((error) => () => showClientApiError(error, { kind, id }));
    if (modelsPage.openId === id && button.checkVisibility()) showOutcome?.();
  });
}

/** How browsers word a failed request that never reached the provider. */
const NEVER_ARRIVED = /Failed to fetch|NetworkError|Load failed/i;

/** Tells why there is no list of models, and that the name can be typed instead. `lead` focuses a field that is empty or was refused. */
export function alertModelListFailure(
  error: unknown,
  lead: (field: Gap) => void,
  wayOut = '拉不到列表也可以手动输入模型名。',
) {
  const detail = thrownMessage(error);
  const reason = NEVER_ARRIVED.test(detail)
    ? `${detail}\n\n（浏览器直连被跨域拦截且本机中转不可用）`
    : getClientErrorPresentation(error).message;
  const text = `获取模型列表失败：${reason}\n\n${wayOut}`;
  const field = error instanceof ClientApiError && error.field;
  if (field) void alertWithAction(text, '获取模型', gapAction(field), () => lead(field));
  else void showCustomAlert(text, '获取模型', { plain: true });
}
