import { vi } from 'vitest';

// Modules of the page keep their values in memory; the store itself has tests of its own.
vi.mock('../client/platform/store/index.ts', () => import('./memory-store.ts'));
