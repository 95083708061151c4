import { availableParallelism } from 'node:os';
import { defineConfig } from 'vitest/config';
import { POLLING } from './test/polling.ts';

const shared = {
  // For busy machines. In journeys, a fault shows sooner: each step in the browser has its own, shorter timeout.
  testTimeout: 120_000,
  hookTimeout: 120_000,
  setupFiles: './test/patience.ts',
  expect: { poll: POLLING },
};

export default defineConfig({
  test: {
    globalSetup: './scripts/setup.mjs',
    // Tests in a browser also wait, so more of them run than there are cores.
    maxWorkers: Math.ceil(1.25 * availableParallelism()),
    projects: [
      {
        test: {
          ...shared,
          name: 'page',
          include: ['client/**/*.test.ts'],
          environment: './test/page-environment.ts',
          globalSetup: './test/bundle-dom.ts',
          setupFiles: [shared.setupFiles, './test/page-setup.ts'],
        },
      },
      { test: { ...shared, name: 'common', include: ['common/**/*.test.ts'] } },
      { test: { ...shared, name: 'node', include: ['{server,store,test}/**/*.test.ts'] } },
    ],
  },
});
