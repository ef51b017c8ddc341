import { defineConfig } from 'vitest/config';

export default defineConfig({
  test: {
    include: ['vocabulary/**/*.test.ts', 'app/**/*.test.ts', 'host/**/*.test.ts', 'tools/**/*.test.ts'],
    environment: 'node',
    // Renders take their time on a busy machine.
    testTimeout: 60_000,
  },
});
