import { defineConfig } from 'vitest/config';

/** Journeys drive the built app in a real Chromium; one browser a file, a few files side by side. */
export default defineConfig({
  test: {
    include: ['tests/journeys/**/*.test.ts'],
    environment: 'node',
    globalSetup: ['tests/serve_app.ts'],
    testTimeout: 60_000,
    hookTimeout: 60_000,
    // A busy machine is slow, not wrong: a poll ends as soon as it holds.
    expect: { poll: { timeout: 15_000 } },
    maxWorkers: 4,
    // Another try is named in the report, so that nobody mistakes a shaky journey for a firm one.
    retry: 2,
  },
});
