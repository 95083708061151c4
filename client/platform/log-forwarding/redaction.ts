/** The page hides its keys before a line leaves it: the server doesn't know those that aren't stored yet. */
import { patternOfKeys, redactText } from '../../../common/redaction.ts';
import { service } from '../../base/service.ts';

/** The keys in the settings; some may be empty. */
export const keysInUse = service<() => readonly string[]>();

/** The key that the user is typing for a new provider. */
export const unsavedKey = service<() => string>();

export const withoutKeys = (text: string): string =>
  redactText(text, patternOfKeys([...(keysInUse.current?.() ?? []), unsavedKey.current?.() ?? '']));
