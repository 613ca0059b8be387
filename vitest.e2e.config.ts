import { defineConfig } from "vitest/config"

/** Browser tests against the built application; `npm test` builds it and names the browser. */
export default defineConfig({
  test: {
    globalSetup: "e2e/servePages.ts",
    include: ["e2e/**/*.test.ts"],
    environment: "node",
    testTimeout: 180_000,
    hookTimeout: 120_000,
    // A busy machine can miss a moment once or twice; a fault comes again. The report names what was repeated.
    retry: 2,
    expect: { poll: { timeout: 45_000 } },
    // Browsers are heavy: a few at a time keep timings honest.
    maxWorkers: 4,
  },
})
