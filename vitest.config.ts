import { defineConfig } from 'vitest/config';

export default defineConfig({
  test: {
    include: ['{common,client,server,test}/**/*.test.ts'],
    testTimeout: 20_000,
    // A slow machine takes longer, not forever.
    expect: { poll: { timeout: 10_000 } },
  },
});
