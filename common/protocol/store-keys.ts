/** The store keys that page and server both know. */

/** The store key that names the open conversation. A page gets more of its history at the start. */
export const OPEN_CONVERSATION_KEY = 'ostrel_open_current_conv';

/** The store key of the scheduled tasks. The server looks there whether a task is still to be done. */
export const TASK_STORE_KEY = 'ostrel_open_tasks';

export const SETTINGS_KEY = 'ostrel_open_settings';

/** The store key of the user's API keys. On a phone, they lie in its own key store instead. */
export const SECRETS_KEY = 'didevurude_open_api_secrets';

/** The store key of the user's name, avatar and what the persona thinks of them. */
export const USER_PROFILE_KEY = 'ostrel_user_profile';

/** The store key of what plug-ins keep: a record for each, by its id. */
export const MOD_STORAGE_KEY = 'ostrel_mod_storage';

/** The beginning of the store key under which an unreadable value was put aside. */
export const UNREADABLE = 'ostrel_unreadable_';
