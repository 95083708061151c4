/** What the buttons of a provider's detail ask the service itself. */
import type { ProviderProfile } from '../../state/records.ts';
import { showClientApiError } from '../../ui/error-alert.ts';
import { flushAutoSave } from '../save.ts';
import { withSettingsTestButton } from '../test-button.ts';
import { findProvider, type ModelKind } from './kinds.ts';
import { modelsPage } from './page.ts';

/**
 * Asks with what the detail says now. `ask` completes with how its outcome is told. That isn't done
 * any more when the detail is left, since it would be taken for the next one's.
 */
export async function askProvider(
  button: HTMLButtonElement,
  runningText: string,
  kind: ModelKind,
  id: string,
  ask: (provider: ProviderProfile) => Promise<(() => void) | void>,
) {
  flushAutoSave();
  const provider = findProvider(kind, id);
  if (!provider) return;
  await withSettingsTestButton(button, runningText, async () => {
    const tell = await ask(provider).catch((error) => () => showClientApiError(error, { kind, id }));
    if (modelsPage.openId === id && button.checkVisibility()) tell?.();
  });
}
