import { defineConfig } from "vitest/config"

export default defineConfig({
  test: {
    include: ["src/**/*.test.{ts,tsx}", "{server,harness,scripts}/**/*.test.ts"],
    environment: "node",
    env: { TZ: "Asia/Shanghai" },
    // Many others may be at work on the machine.
    testTimeout: 60_000,
    hookTimeout: 60_000,
  },
})
