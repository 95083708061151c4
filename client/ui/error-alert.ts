import { ClientApiError } from '../base/errors/client-api-error.ts';
import { getClientErrorPresentation } from '../base/errors/presentation.ts';
import { showCustomAlert } from './dialogs.ts';

/** Tells the user about a failure. A lapsed login of the local server leads on to its login page. */
export function showClientApiError(error: unknown): void {
  const { title, message } = getClientErrorPresentation(error);
  const closed = showCustomAlert(message, title, { plain: true });
  const loginLapsed = error instanceof ClientApiError && error.code === 'LOCAL_SERVER_UNAUTHORIZED';
  if (loginLapsed) void closed.then(() => location.assign('/login'));
}
