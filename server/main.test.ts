/*
 * Runs the real server in child processes and reads its first lines of output, to check that it
 * ends with its shell and which folder it takes for the notes. Port 0 lets the system pick a free
 * port, and all data lies in temporary folders.
 */
import { spawn } from "node:child_process"
import { once } from "node:events"
import { mkdir, mkdtemp, rm } from "node:fs/promises"
import { tmpdir } from "node:os"
import { join, resolve } from "node:path"
import { fileURLToPath } from "node:url"
import { expect, test } from "vitest"
import { createAccount } from "./accounts/accounts.ts"
import { openOwnStore } from "./store/openStore.ts"

test.skipIf(process.platform === "win32")("ends with the shell that npm runs it in", async () => {
  const dataDir = await mkdtemp(join(tmpdir(), "morvi-main-"))
  // The `true` at the end keeps the shell from replacing itself with the server, which needs a
  // parent that can end before it.
  const command = `"${process.execPath}" --import tsx server/main.ts --port 0 --data-dir "${dataDir}"; true`
  const shell = spawn("sh", ["-c", command], {
    env: { ...process.env, npm_lifecycle_event: "start" },
    stdio: ["ignore", "pipe", "inherit"],
  })
  const [line] = await once(shell.stdout, "data")
  expect(String(line)).toContain("morvi-os is running")
  // The signal reaches only the shell. The server looks every 200 ms whether its parent has
  // changed, and then ends itself.
  shell.kill()
  // The server has this output, too, so it closes only when the server has ended.
  await once(shell.stdout, "close")
  await rm(dataDir, { recursive: true })
})

/** Starts a server as a version in `folder` would, and returns what it says of its notes. */
const startIn = async (folder: string, home: string): Promise<string> => {
  await mkdir(folder, { recursive: true })
  // Resolved from here, since the server runs in another folder, from which the bare name wouldn't
  // be found.
  const loader = fileURLToPath(import.meta.resolve("tsx"))
  const server = spawn(
    process.execPath,
    ["--import", loader, resolve("server/main.ts"), "--port", "0"],
    {
      cwd: folder,
      env: { ...process.env, HOME: home, USERPROFILE: home, DATA_DIR: "" },
      stdio: ["ignore", "pipe", "inherit"],
    },
  )
  let said = ""
  for await (const text of server.stdout) {
    said += text
    // Two whole lines split into three parts, so the server isn't ended before its second line is
    // complete. Its end closes the output and thereby the loop.
    if (said.split("\n").length > 2) server.kill()
  }
  return said.split("\n")[1]!
}

const signUp = (dataDir: string): void => {
  const store = openOwnStore(dataDir)
  createAccount(store, { name: "Ann", password: "" }, "en")
  store.close()
}

test("the next version finds the notes from a folder of its own", async () => {
  const home = await mkdtemp(join(tmpdir(), "morvi-home-"))
  const usual = join(home, ".morvi-os")
  expect(await startIn(join(home, "one"), home)).toContain(`${usual} is new`)
  signUp(usual)
  // The count of 1 shows that the account made above was found, though the server was started in
  // another folder.
  expect(await startIn(join(home, "two"), home)).toBe(`The notes of 1 account are in ${usual}`)
  // An earlier version kept them beside itself.
  const early = join(home, "early")
  signUp(join(early, "data"))
  expect(await startIn(early, home)).toContain(join(early, "data"))
  await rm(home, { recursive: true })
})
