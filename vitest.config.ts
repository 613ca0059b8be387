import { defineConfig } from "vitest/config"
import { slowFirst } from "./scripts/slowFirst.ts"

export default defineConfig({
  test: {
    include: ["src/**/*.test.{ts,tsx}", "{server,harness,scripts}/**/*.test.ts"],
    environment: "node",
    // Most of them wait: for the server, the database or another device.
    maxWorkers: "200%",
    env: { TZ: "Asia/Shanghai" },
    setupFiles: "harness/patience.ts",
    expect: { poll: { timeout: 30_000 } },
    // Tests with whole devices and a server take longest, however short their files are.
    sequence: { sequencer: slowFirst(path => path.includes("/harness/")) },
    // Many others may be at work on the machine.
    testTimeout: 60_000,
    hookTimeout: 60_000,
  },
})
