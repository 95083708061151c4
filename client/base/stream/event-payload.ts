import { ClientApiError } from '../errors/client-api-error.ts';
import { extractProviderErrorMessage, inferApiErrorCode, reportsFailure } from '../errors/reply-errors.ts';
import { parseJson } from '../json.ts';
import { cutText } from '../text.ts';
import type { SseEvent } from './sse.ts';

/** The JSON object that an event carries; null for the closing "[DONE]" and for anything else. */
export function parseSseData(data: string): any {
  const value = parseJson(data);
  return value && typeof value === 'object' ? value : null;
}

/**
 * The event's JSON object or null. An event by which the provider reports a failure ends the
 * reading: passed over, a reply that broke off would look complete.
 */
export function readPayload({ event, data }: SseEvent): any {
  const payload = parseSseData(data);
  if (event === 'error' || reportsFailure(payload)) throw providerFailure(data);
  return payload;
}

/** A failure reported in the middle of a stream, in the provider's own words. */
export function providerFailure(report: string): ClientApiError {
  // The reply had begun, so whatever the words don't explain went wrong on the provider's side.
  const code = inferApiErrorCode(500, null, report);
  return new ClientApiError(code, extractProviderErrorMessage(parseJson(report)) || cutText(report.trim(), 300));
}
