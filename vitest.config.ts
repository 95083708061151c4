import { defineConfig } from 'vitest/config';

const shared = {
  // For busy machines. In journeys, a fault shows sooner: each step in the browser has its own, shorter timeout.
  testTimeout: 120_000,
  hookTimeout: 120_000,
  setupFiles: './test/patience.ts',
  expect: { poll: { timeout: 30_000 } },
};

export default defineConfig({
  test: {
    globalSetup: './scripts/setup.mjs',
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
      {
        test: {
          ...shared,
          // Vitest takes projects by name and then the longest files first, so nothing long begins at the end.
          name: 'node',
          include: ['{common,server,store,test}/**/*.test.ts'],
        },
      },
    ],
  },
});
