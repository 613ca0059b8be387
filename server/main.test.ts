import { spawn } from "node:child_process"
import { once } from "node:events"
import { mkdtemp, rm } from "node:fs/promises"
import { tmpdir } from "node:os"
import { join } from "node:path"
import { expect, test } from "vitest"

test.skipIf(process.platform === "win32")("ends with the shell that npm runs it in", async () => {
  const dataDir = await mkdtemp(join(tmpdir(), "morvi-main-"))
  const command = `"${process.execPath}" --import tsx server/main.ts --port 0 --data-dir "${dataDir}"; true`
  const shell = spawn("sh", ["-c", command], {
    env: { ...process.env, npm_lifecycle_event: "start" },
    stdio: ["ignore", "pipe", "inherit"],
  })
  const [line] = await once(shell.stdout, "data")
  expect(String(line)).toContain("morvi-os is running")
  shell.kill()
  // The server has this output, too, so it closes only when the server has ended.
  await once(shell.stdout, "close")
  await rm(dataDir, { recursive: true })
})
