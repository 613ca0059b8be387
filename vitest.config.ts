import { availableParallelism } from "node:os"
import { defineConfig } from "vitest/config"
import { slowFirst } from "./scripts/slowFirst.ts"

/** These wait for devices and a server most of the time. The others keep the processor busy meanwhile. */
const slow = /\/harness\/(restored(Server|Lines|Twice)|twoHands|heardDeletions)\.test\.ts$/

export default defineConfig({
  test: {
    include: ["src/**/*.test.{ts,tsx}", "{server,harness,scripts}/**/*.test.ts"],
    environment: "node",
    // Most of them wait: for the server, the database or another device.
    maxWorkers: 2 * availableParallelism(),
    env: { TZ: "Asia/Shanghai" },
    setupFiles: ["harness/ownCores.ts", "harness/patience.ts"],
    expect: { poll: { timeout: 30_000 } },
    sequence: { sequencer: slowFirst(path => slow.test(path)) },
    // Many others may be at work on the machine, and some tests import a dozen packages.
    testTimeout: 180_000,
    hookTimeout: 180_000,
    // Once a file has ended, its page is gone, and timers that still run find no `document`. In the code
    // itself, the type check finds each unknown name.
    onUnhandledError: ({ name, message }) =>
      !(name === "ReferenceError" && message.endsWith(" is not defined")),
  },
})
