/**
 * How requests with the user's own keys reach the AI providers: through the phone shell's HTTP
 * plug-in, else over the local server's relay, else directly. Callers get the same result
 * whichever way it was, and a key travels in headers only.
 */
export { readBody } from './body.ts';
export { requestChatJson, streamJsonFromDevice, type ChatRequestOptions, type StreamOptions } from './chat-requests.ts';
export { base64ToArrayBuffer, getBinaryFromDevice, type EgressBinaryResult } from './download.ts';
export { fetchWithTimeout } from './fetch-with-timeout.ts';
export { getJsonFromDevice, postJsonFromDevice, type PostOptions } from './json-requests.ts';
export { throwProviderResponseError } from './provider-errors.ts';
export { detectLocalRelay, fetchFromDevice, relayRequest } from './relay.ts';
export type { EgressResult } from './result.ts';
