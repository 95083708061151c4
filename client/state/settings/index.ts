/** The settings record and the user's keys: loading, migration and saving. */
import { whenChangedElsewhere } from '../../platform/multi-device-sync.ts';
import { loadSettings, SETTINGS_KEY } from './record.ts';
import { reloadApiSecretsFromStore } from './secret-store.ts';
import { WEB_SECRETS_KEY } from './web-secrets.ts';

export { secretsLost } from './phone-secrets.ts';
export { loadSettings, persistSettings } from './record.ts';
export { API_SECRET_NAMES } from './secret-names.ts';
export {
  clearStoredApiSecrets,
  getProviderSecret,
  loadApiSecrets,
  reloadApiSecretsFromStore,
  saveApiSecrets,
  setProviderSecret,
} from './secret-store.ts';

whenChangedElsewhere([SETTINGS_KEY], loadSettings);
whenChangedElsewhere([SETTINGS_KEY, WEB_SECRETS_KEY], reloadApiSecretsFromStore);
