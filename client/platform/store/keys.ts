/** Every key that may leave the page; any other lives as long as the page does. */
export const DATA_KEYS: readonly string[] = Object.freeze([
  'ostrel_open_settings',
  'didevurude_open_api_secrets',
  'ostrel_open_conversations',
  'ostrel_open_categories',
  'ostrel_open_favorites',
  'ostrel_open_liked_quotes',
  'ostrel_open_character_card',
  'ostrel_open_character_cards',
  'ostrel_open_current_card',
  'ostrel_memory_vectors',
  'ostrel_memory_tiers',
  'ostrel_open_current_conv',
  'ostrel_open_tasks',
  'ostrel_theme_template',
  'ostrel_theme',
  'ostrel_theme_custom',
  'ostrel_rd_bubble',
  'ostrel_rd_texture',
  'ostrel_user_profile',
  'ostrel_plugins_enabled',
  'live2d.bg',
  'live2d.mouseFollow',
  'live2d.mouseFollowScale',
  'ostrel_mods_order',
  'ostrel_mods_groups',
  'ostrel_mods_group_of',
  'ostrel_mods_top_order',
  'ostrel_live2d_model_order',
  'ostrel_market_url',
  'ostrel_market_packed',
  'ostrel_achievements',
  'ostrel_mod_storage',
  'ostrel_announce_read',
]);

const listed = new Set(DATA_KEYS);

/** Whether a key is kept by the server: listed, a plug-in's own, or the copy of a value that could not be read. */
export function isDataKey(key: unknown): boolean {
  return typeof key === 'string' && (listed.has(key) || /^ostrel_(plugin|unreadable)_\S+$/.test(key));
}
