import { defineConfig } from "vitest/config"
import { BaseSequencer, type TestSpecification } from "vitest/node"

/** Tests with whole devices and a server take longest, however short their files are. */
class DevicesFirst extends BaseSequencer {
  override async sort(files: TestSpecification[]): Promise<TestSpecification[]> {
    const hasDevices = ({ moduleId }: TestSpecification) => moduleId.includes("/harness/")
    const sorted = await super.sort(files)
    return [...sorted.filter(hasDevices), ...sorted.filter(file => !hasDevices(file))]
  }
}

export default defineConfig({
  test: {
    include: ["src/**/*.test.{ts,tsx}", "{server,harness,scripts}/**/*.test.ts"],
    environment: "node",
    // Most of them wait: for the server, the database or another device.
    maxWorkers: "200%",
    env: { TZ: "Asia/Shanghai" },
    setupFiles: "harness/patience.ts",
    expect: { poll: { timeout: 30_000 } },
    sequence: { sequencer: DevicesFirst },
    // Many others may be at work on the machine.
    testTimeout: 60_000,
    hookTimeout: 60_000,
  },
})
