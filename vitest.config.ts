import { defineConfig } from 'vitest/config';

const shared = {
  // For busy machines. In journeys, a fault shows sooner: each step in the browser has its own, shorter timeout.
  testTimeout: 60_000,
  hookTimeout: 60_000,
  expect: { poll: { timeout: 10_000 } },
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
          setupFiles: './test/page-setup.ts',
        },
      },
      {
        test: {
          ...shared,
          name: 'modules',
          include: ['{common,server,store,test}/**/*.test.ts'],
          exclude: ['**/*.journey.test.ts'],
        },
      },
      // Each drives a browser of its own; all at once they would wait for each other.
      {
        test: {
          ...shared,
          name: 'journeys',
          include: ['test/*.journey.test.ts'],
          maxWorkers: 3,
          sequence: { groupOrder: 1 },
        },
      },
    ],
  },
});
