import { defineConfig } from "vitest/config"

export default defineConfig({
  test: {
    include: ["src/**/*.test.{ts,tsx}", "{server,harness,scripts}/**/*.test.ts"],
    environment: "node",
    // Most of them wait: for the server, the database or another device.
    maxWorkers: "200%",
    env: { TZ: "Asia/Shanghai" },
    // Many others may be at work on the machine.
    testTimeout: 60_000,
    hookTimeout: 60_000,
  },
})
