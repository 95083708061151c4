import { vi } from 'vitest';

// Module tests use a store in memory. The real one has its own tests.
vi.mock('../client/platform/store/index.ts', () => import('./memory-store.ts'));
