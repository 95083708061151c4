import { asText, parseJson, recordIn } from '../../common/json.ts';
import { keysOf, mcpServersOf, STORED_SERVERS } from '../../common/mcp.ts';
import { SECRETS_KEY } from '../../common/protocol/store-keys.ts';
import { patternOfKeys } from '../../common/redaction.ts';
import type { Values } from '../store/values.ts';

/**
 * A pattern of the user's keys and passwords for providers and tool servers. They are read again only after they have
 * changed.
 */
export function storedKeys(values: Pick<Values, 'texts' | 'part' | 'watch'>): () => RegExp | null {
  let pattern: RegExp | null = null;
  let isCurrent = false;
  for (const part of [SECRETS_KEY, STORED_SERVERS]) values.watch(part, () => (isCurrent = false));

  return () => {
    try {
      if (!isCurrent) pattern = patternOfKeys(read(values));
      isCurrent = true;
    } catch {
      // The log must also work when the database is damaged.
    }
    return pattern;
  };
}

function read(values: Pick<Values, 'texts' | 'part'>): string[] {
  const secrets = parseJson(values.texts([SECRETS_KEY])[SECRETS_KEY] ?? '') ?? {};
  const servers = mcpServersOf(parseJson(values.part(STORED_SERVERS) ?? ''));
  return [...Object.values(secrets).flatMap(keysIn), ...servers.flatMap(keysOf)];
}

/** The keys in a member of the settings, which holds one, or those of all providers. */
const keysIn = (secret: unknown): string[] => Object.values(recordIn(secret) ?? { secret }).map(asText);
