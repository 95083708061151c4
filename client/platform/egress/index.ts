/**
 * How requests with the user's own keys reach the AI providers: through the phone shell's HTTP
 * plug-in, else over the local server's relay, else directly. The result is the same for all three,
 * and a key travels in headers only.
 */
export { requestChatJson } from './chat-requests.ts';
export { getBinaryFromDevice } from './download.ts';
export { fetchWithTimeout } from './fetch-with-timeout.ts';
export { getJsonFromDevice, postJsonFromDevice, type PostOptions } from './json-requests.ts';
export { detectLocalRelay, fetchFromDevice, relayRequest } from './relay.ts';
export { readBody, throwProviderResponseError, type EgressResult } from './result.ts';
