import { defineConfig } from 'vitest/config';

// What takes minutes, or most of the machine: one after another, and not with every run of the tests.
export default defineConfig({
  test: {
    root: '.',
    globalSetup: 'scripts/test-folder.ts',
    include: ['e2e/endure/*.{test,endure}.ts', 'packages/*/src/**/*.endure.ts'],
    fileParallelism: false,
    disableConsoleIntercept: true,
    testTimeout: 180_000,
    hookTimeout: 60_000,
    server: { deps: { external: [/\/packages\/scene\/generated\//] } },
  },
});
