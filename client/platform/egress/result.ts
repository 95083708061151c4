import { parseJson } from '../../base/json.ts';
import { readBody } from './body.ts';

/** What came back from a provider, whatever the way. An HTTP failure is a result too, with `ok` false. */
export interface EgressResult {
  ok: boolean;
  /** 0 when the phone shell reports none. */
  status: number;
  rawText: string;
  /** The body as JSON; null when it is empty or no JSON. Its shape is the provider's, hence `any`. */
  payload: any;
}

/** The one place where a body becomes JSON; what is none is not an error. */
export function toResult(ok: boolean, status: number, rawText: string): EgressResult {
  return { ok, status, rawText, payload: parseJson(rawText) };
}

/** Reads a reply whole. */
export async function readResult(response: Response, idleTimeoutMs: number): Promise<EgressResult> {
  const body = await readBody(response, idleTimeoutMs);
  return toResult(response.ok, response.status, await body.text());
}
