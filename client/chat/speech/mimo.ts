import { postJsonFromDevice, type EgressResult, type PostOptions } from '../../platform/egress/index.ts';
import { checkedAddress, stripChatFunctionSuffix, withVersion } from '../models/base-url.ts';

/** MiMo speaks and listens through chat completions, and has a header of its own for the key. */
export async function askMimo(baseUrl: string, key: string, body: object, options: PostOptions): Promise<EgressResult> {
  const endpoint = `${withVersion(stripChatFunctionSuffix(checkedAddress(baseUrl)))}/chat/completions`;
  return postJsonFromDevice(endpoint, body, { 'api-key': key, 'Content-Type': 'application/json' }, options);
}
