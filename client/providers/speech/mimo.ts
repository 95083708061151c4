import { postJsonFromDevice, type EgressResult, type PostOptions } from '../../platform/egress/index.ts';
import { checkedAddress, endpointForKey, stripChatFunctionSuffix, withVersion } from '../base-url.ts';

/** MiMo's speech services are chat completions with a key header of their own. */
export async function askMimo(baseUrl: string, key: string, body: object, options: PostOptions): Promise<EgressResult> {
  const endpoint = `${withVersion(stripChatFunctionSuffix(checkedAddress(baseUrl)))}/chat/completions`;
  return postJsonFromDevice(
    endpointForKey(endpoint, key),
    body,
    { 'api-key': key, 'Content-Type': 'application/json' },
    options,
  );
}
