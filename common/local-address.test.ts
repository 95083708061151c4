import { expect, test } from 'vitest';
import { isLocalAddress } from './local-address.ts';

test.each([
  'http://localhost:11434/v1',
  'http://127.0.0.1:1234',
  'http://[::1]:8080',
  // As model servers print it
  'http://0.0.0.0:8000/v1',
  'http://192.168.1.5',
  'http://100.64.0.1',
  'http://100.127.255.254',
  'http://nas:11434/v1',
  'http://NAS.local.',
  'http://nas.home.arpa',
  'http://host.docker.internal:11434',
])('%s is in the user’s own network', (address) => {
  expect(isLocalAddress(address)).toBe(true);
});

test.each([
  'https://api.deepseek.com/v1',
  'api.deepseek.com:443/v1',
  'https://100.63.0.1',
  'https://100.128.0.1',
  'https://internal.example',
  'https://localhost.example',
  '',
])('%j may be anybody’s', (address) => {
  expect(isLocalAddress(address)).toBe(false);
});
