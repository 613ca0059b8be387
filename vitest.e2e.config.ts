import { defineConfig } from "vitest/config"

/** Browser tests against the built application; `npm test` builds it and names the browser. */
export default defineConfig({
  test: {
    include: ["e2e/**/*.test.ts"],
    environment: "node",
    testTimeout: 180_000,
    hookTimeout: 120_000,
    expect: { poll: { timeout: 45_000 } },
    // Browsers are heavy: a few at a time keep timings honest.
    maxWorkers: 3,
  },
})
