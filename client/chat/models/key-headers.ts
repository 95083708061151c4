// How a key travels. Services in the home network need none; an empty one is not sent.

export function bearerHeaders(key: string): Record<string, string> {
  return key ? { Authorization: `Bearer ${key}` } : {};
}

export function anthropicHeaders(key: string): Record<string, string> {
  return { ...(key && { 'x-api-key': key }), 'anthropic-version': '2023-06-01' };
}
