import { vi } from 'vitest';

// Tests use lit-html's development build, which finds more mistakes. Otherwise, it would say so in each of them.
Object.assign(globalThis, { litIssuedWarnings: new Set(['dev-mode']) });

// Module tests use a store in memory. The real one has its own tests.
vi.mock('../client/platform/store/index.ts', () => import('./memory-store.ts'));

// There are no workers here. The journeys have them.
vi.mock('../client/platform/egress/nameless.ts', () => ({
  fetchNameless: (url: string, request?: RequestInit) => fetch(url, request),
}));
