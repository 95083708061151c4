/**
 * What a line of the log says. The page itself hides the user's keys: the server doesn't know those that aren't stored
 * yet.
 */
import { hideKeys, hideSecrets, patternOfKeys, redactText } from '../../../common/redaction.ts';
import { service } from '../../base/service.ts';

/** The keys in the settings; some may be empty. */
export const keysInUse = service<() => readonly string[]>();

/** The key that the user is typing for a new provider. */
export const unsavedKey = service<() => string>();

/** The longest line, as in the server's own log. A shorter one would lack the cause of a failure. */
const LONGEST_LINE = 2000;

/** What a console call says, as one line without secrets. */
export function consoleText(args: readonly unknown[]): string {
  return withoutKeys(args.map(argumentText).join(' ')).slice(0, LONGEST_LINE);
}

export function uncaughtErrorText({
  message,
  filename,
  lineno,
}: Pick<ErrorEvent, 'message' | 'filename' | 'lineno'>): string {
  const script = (filename ?? '').replace(/[?#][^]*$/, '').replace(/^.*\//, '');
  return withoutKeys(`未捕获异常: ${message ?? ''}  @${script}:${lineno || 0}`);
}

export function rejectionText(reason: unknown): string {
  const message = (reason as Error | undefined)?.message || String(reason);
  return withoutKeys(`未处理的 Promise 拒绝: ${message}`);
}

function argumentText(value: unknown): string {
  try {
    if (value instanceof Error) return errorText(value);
    return typeof value === 'object' && value ? JSON.stringify(value, hideSecrets) : String(value);
  } catch {
    return '[无法序列化]';
  }
}

function errorText({ stack, message }: Error): string {
  if (!stack) return message;
  // Not every browser begins the stack with the message.
  return stack.includes(message) ? stack : `${message}\n${stack}`;
}

const ownKeys = () => patternOfKeys([...(keysInUse.current?.() ?? []), unsavedKey.current?.() ?? '']);

const withoutKeys = (text: string): string => redactText(text, ownKeys());

/** A text without the user's own keys, wherever they stand in it. */
export const withoutOwnKeys = (text: string): string => hideKeys(text, ownKeys());
