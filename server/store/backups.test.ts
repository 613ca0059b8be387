/*
 * Checks backing up and restoring from the outside, mostly by running the real commands as child
 * processes on a data folder of their own, and by calling the functions directly where no output
 * matters. Each test starts with a new temporary folder, and the helpers read the shared path of
 * the data folder whenever they run, so a test can point them elsewhere. Servers are killed rather
 * than closed, which leaves the data as a crash would. Whatever a test has started is ended before
 * its folder is removed.
 */
import { spawn } from "node:child_process"
import { once } from "node:events"
import {
  chown,
  copyFile,
  mkdir,
  mkdtemp,
  readdir,
  readFile,
  rename,
  rm,
  stat,
  writeFile,
} from "node:fs/promises"
import { tmpdir } from "node:os"
import { join } from "node:path"
import Database from "better-sqlite3"
import { afterEach, beforeEach, expect, test } from "vitest"
import { createAccount } from "../../harness/testClient.ts"
import { backUp, restore } from "./backups.ts"
import { checkDataFolder, databaseIn } from "./dataFolder.ts"
import { openStore } from "./openStore.ts"

let folder: string
let dataDir: string
const ends: (() => unknown)[] = []

beforeEach(async () => {
  folder = await mkdtemp(join(tmpdir(), "morvi-backups-"))
  dataDir = join(folder, "data")
})
afterEach(async () => {
  // `splice(0)` empties the list as it hands it over, so the next test doesn't end these processes
  // again. They end before the folder goes, since a running server still has files open in it.
  for (const end of ends.splice(0)) await end()
  await rm(folder, { recursive: true })
})

/** Runs a command as on a command line. A server goes on running once it has said that it has started. */
const run = async (command: "main" | "backup" | "restore" | "password", ...rest: string[]) => {
  // Port 0 takes any free port, so several servers can run at once. The other commands get no
  // port.
  const port = command === "main" ? ["--port", "0"] : []
  const args = ["--import", "tsx", `server/${command}.ts`, "--data-dir", dataDir, ...port, ...rest]
  const child = spawn(process.execPath, args)
  const exit = once(child, "exit")
  let said = ""
  const isRunning = new Promise<void>(resolve => {
    for (const stream of [child.stdout, child.stderr]) {
      stream.on("data", text => {
        said += text
        // Looks through all that was said so far, as the message can arrive in pieces.
        if (said.includes("morvi-os is running at")) resolve()
      })
    }
  })
  const kill = async () => {
    // A process can't catch this signal, so the server has no chance to close its database. A
    // second call, as from `afterEach`, does no harm: `exit` is already settled.
    child.kill("SIGKILL")
    await exit
  }
  ends.push(kill)
  // A server that starts is ready with its message. The other commands, and a server that refuses
  // to start, are ready when they exit.
  await Promise.race([exit, isRunning])
  // For a server that still runs, `code` is null. Without an address in the output, `url` is
  // empty.
  return { said, kill, url: /http\S+(?=\/app\/)/.exec(said)?.[0] ?? "", code: child.exitCode }
}

const signUp = async (url: string, name: string) => {
  await createAccount({ url }, name)
}

const namesIn = async (url: string) => {
  const names = ["Ada", "Ben", "Cem"]
  const answers = names.map(async name => {
    // The password is wrong on purpose: a 401 then counts as the sign that the account exists, and
    // nobody is signed in.
    const body = new URLSearchParams({ name, password: "not the one" })
    return (await fetch(`${url}/api/auth/login`, { method: "POST", body })).status
  })
  const statuses = await Promise.all(answers)
  return names.filter((_, index) => statuses[index] === 401)
}

test("a backup of a running server takes the place of what a crashed one has left", async () => {
  const first = await run("main")
  await signUp(first.url, "Ada")
  await writeFile(join(dataDir, "assets", "a".repeat(64)), "a picture")
  const backups = join(folder, "backups")
  expect((await run("backup", backups)).code).toBe(0)
  await signUp(first.url, "Ben")
  await backUp(dataDir, backups)
  const made = (await readdir(backups)).sort()
  expect(made).toHaveLength(2)
  // The first backup sorts first even if both were made within one second, as the second name then
  // only has `_2` added.
  const backup = join(backups, made[0]!)
  expect((await readdir(backup)).sort()).toEqual(["assets", "imports", "notes.sqlite"])
  // The empty name stands for the backup folder itself. The mask keeps the permission bits and
  // drops the file type.
  const modes = ["", "notes.sqlite", "assets", `assets/${"a".repeat(64)}`].map(async name =>
    ((await stat(join(backup, name))).mode & 0o777).toString(8),
  )
  expect(await Promise.all(modes)).toEqual(["700", "600", "700", "600"])

  await signUp(first.url, "Cem")
  await expect(restore(backup, dataDir)).rejects.toThrow("already running")
  await first.kill()
  const restored = await run("restore", backup)
  expect(restored.code).toBe(0)
  const second = await run("main")
  expect(await namesIn(second.url)).toEqual(["Ada"])
  await second.kill()

  // The data from before the restore are still there.
  dataDir = /in (.+before_.+)/.exec(restored.said)![1]!
  // `run` now opens the folder into which the restore moved the previous data, together with the
  // log that the killed server left.
  const earlier = await run("main")
  expect(await namesIn(earlier.url)).toEqual(["Ada", "Ben", "Cem"])
})

test("a restore ends all sessions, and names those who have an older password again", async () => {
  const first = await run("main")
  const { cookie } = await createAccount(first, "Ada")
  await createAccount(first, "Ben")
  const backup = await backUp(dataDir, join(folder, "backups"))
  expect((await run("password", "Ada")).code).toBe(0)
  await first.kill()
  const { said } = await run("restore", backup)
  // The line break right after Ada shows that Ben, whose password is unchanged, isn't named.
  expect(said).toContain("before: “Ada”\n")
  const second = await run("main")
  const me = await fetch(`${second.url}/api/auth/me`, { headers: { cookie } })
  expect(me.status).toBe(401)
})

test("a backup says whose notes it has, and there is none of a server without accounts", async () => {
  const first = await run("main")
  const backups = join(folder, "backups")
  const empty = await run("backup", backups)
  expect(empty).toMatchObject({ code: 1, said: expect.stringContaining("nobody has an account") })
  expect(await readdir(backups)).toEqual([])
  // Called directly, `backUp` asks for no least number of accounts, so it makes the backup that
  // the command refused. The restore command has to refuse it below.
  const nobodys = await backUp(dataDir, backups)
  await signUp(first.url, "Ada")
  const { said } = await run("backup", backups)
  expect(said).toContain("the notes of 1 account")
  await first.kill()
  expect(await run("restore", nobodys)).toMatchObject({ code: 1 })
  expect((await run("restore", said.trim().split(" ").at(-1)!)).said).toContain("of 1 account")
})

test("a backup needs its disk: the place of one that isn't connected is missing or empty", async () => {
  openStore(dataDir).close()
  const disk = join(folder, "disk")
  const backups = join(disk, "notes")
  await expect(backUp(dataDir, backups)).rejects.toThrow(`${disk} is missing`)
  await mkdir(disk)
  await expect(backUp(dataDir, backups)).rejects.toThrow(`mkdir -p "${backups}"`)
  expect(await readdir(disk)).toEqual([])
  // Once the folder itself exists, it is accepted even if empty. It also makes the disk no longer
  // empty, so a new folder beside it can be made.
  await mkdir(backups)
  await backUp(dataDir, backups)
  // There are jobs with a new folder for each day.
  await backUp(dataDir, join(disk, "Monday"))
})

test("a second server says that the first is running, and ends", async () => {
  const first = await run("main")
  const second = await run("main")
  expect(second).toMatchObject({ code: 1, said: expect.stringContaining("already running") })
  await first.kill()
  // The lock of a killed server must not keep the next one from starting.
  expect((await run("main")).url).not.toBe("")
})

test("a server doesn't start on a damaged database, and says what to do", async () => {
  const first = await run("main")
  const backup = await backUp(dataDir, join(folder, "backups"))
  for (const name of ["Dan", "Eve"]) await signUp(first.url, name)
  // SQLite does this now and then: it writes the log into the database and begins a new one.
  const database = new Database(databaseIn(dataDir))
  database.pragma("wal_checkpoint(TRUNCATE)")
  database.close()
  // These changes go to the new log, which builds on a database that already has Dan and Eve. The
  // backup from before them doesn't fit it.
  for (const name of ["Ada", "Ben", "Cem"]) await signUp(first.url, name)
  await first.kill()
  // Somebody copies the database by hand, and the log of the previous one is still beside it.
  const log = join(dataDir, "notes.sqlite-wal")
  await copyFile(join(backup, "notes.sqlite"), join(dataDir, "notes.sqlite"))
  const before = await readFile(log)
  const second = await run("main")
  // The command has to name the folder, since it may run without the server's settings.
  const command = `npm run restore -- --data-dir "${dataDir}"`
  expect(second).toMatchObject({ code: 1, said: expect.stringContaining(command) })
  // The refused start must leave the log as it was, since it can hold changes that are nowhere
  // else.
  expect(await readFile(log)).toEqual(before)
  await restore(backup, dataDir)
  checkDataFolder(dataDir)

  // A power cut in the middle of a restore leaves the folder like this.
  await rename(join(dataDir, "notes.sqlite"), join(dataDir, "before"))
  // This folder alone has to stop a start. Otherwise a server could begin with an empty database
  // beside half-moved data.
  await mkdir(join(dataDir, "restoring"))
  expect(() => checkDataFolder(dataDir)).toThrow("npm run restore")
  await restore(backup, dataDir)
  checkDataFolder(dataDir)
})

// Only root may give files to another user. Where `getuid` doesn't exist, as on Windows, the test
// is skipped too.
test.skipIf(process.getuid?.() !== 0)(
  "what root restores belongs to the user that the server runs as",
  async () => {
    openStore(dataDir).close()
    const backup = await backUp(dataDir, join(folder, "backups"))
    await rm(dataDir, { recursive: true })
    await mkdir(dataDir)
    await chown(dataDir, 65_534, 65_534)
    await restore(backup, dataDir)
    // This includes the lock file, which the restore creates as root before it copies anything.
    for (const name of await readdir(dataDir)) {
      expect((await stat(join(dataDir, name))).uid, name).toBe(65_534)
    }
  },
)
