import { defineConfig } from "vitest/config"
import { slowFirst } from "./scripts/slowFirst.ts"

/** These take longest, though some are short. */
const slow =
  /(damagedDatabase|dayOfUse|firstHour|frame|gates|graph|journal|offline|pressAndWrite|randomPresses|shell|steadyLine|storage|strayKeys|surroundings|wordsOverLines)\.test\.ts$/

/** Browser tests against the built application; `npm test` builds it and names the browser. */
export default defineConfig({
  test: {
    globalSetup: "e2e/servePages.ts",
    include: ["e2e/**/*.test.ts"],
    environment: "node",
    testTimeout: 180_000,
    hookTimeout: 120_000,
    // A busy machine can miss a moment; a fault comes again. The report names what was repeated.
    retry: 1,
    // Loading the server and Playwright once more for each file takes seconds.
    isolate: false,
    expect: { poll: { timeout: 45_000 } },
    sequence: { sequencer: slowFirst(path => slow.test(path)) },
    maxWorkers: "100%",
    // Chromium sets these while other threads of it read them. Unless they are there, one start in a hundred crashes.
    env: { VK_ICD_FILENAMES: "none", FC_FONTATIONS: "1" },
    setupFiles: ["harness/ownCores.ts", "e2e/afterFailedTest.ts"],
  },
})
