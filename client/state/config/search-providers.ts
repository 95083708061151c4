/** The web search services: those that have a key. `client/providers/web-search/` knows how each is asked. */
import { API_SECRET_NAMES, type SecretName } from '../../../common/service-settings.ts';

type IdIn<Name> = Name extends `searchApiKey_${infer Id}` ? Id : never;

export type SearchProviderId = IdIn<SecretName>;

export const SEARCH_PROVIDER_IDS = API_SECRET_NAMES.flatMap(
  (name) => /^searchApiKey_(.+)/.exec(name)?.[1] ?? [],
) as readonly SearchProviderId[];

export const DEFAULT_SEARCH_PROVIDER = 'tavily';
