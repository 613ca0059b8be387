/*
 * Tries the stamp on a small project in a temporary folder, with file times set by hand so that no
 * step depends on the clock.
 */
import { mkdirSync, mkdtempSync, rmSync, utimesSync, writeFileSync } from "node:fs"
import { tmpdir } from "node:os"
import { join } from "node:path"
import { expect, test, vi } from "vitest"
// @ts-expect-error: a plain script without types
import { isBuildCurrent, stampBuild } from "./buildStamp.mjs"

test("a build is made again after a change of its sources or settings, and only then", () => {
  const root = mkdtempSync(join(tmpdir(), "morvi-build-"))
  const folders = ["dist", "public", "scripts", "server", "src", "src/deep"]
  for (const name of folders) mkdirSync(join(root, name))
  const files = [
    "package.json",
    "package-lock.json",
    "tsconfig.json",
    "vite.config.ts",
    "src/deep/a",
  ]
  for (const name of files) writeFileSync(join(root, name), "")
  const changed = (name: string, seconds: number) => utimesSync(join(root, name), seconds, seconds)
  // Comes after all writing, since a new file would renew the time of its folder.
  for (const name of [...folders, ...files]) changed(name, 1000)

  expect(isBuildCurrent(root)).toBe(false)
  stampBuild(root)
  // The stamp has just got the present time, beside which the 3000 below would count as old.
  changed("dist/built.json", 2000)
  expect(isBuildCurrent(root)).toBe(true)
  vi.stubEnv("VITE_WEB_ORIGIN", "https://notes.invalid")
  expect(isBuildCurrent(root)).toBe(false)
  // With the settings equal again, only the newer file can make the next result false.
  vi.unstubAllEnvs()
  changed("src/deep/a", 3000)
  expect(isBuildCurrent(root)).toBe(false)
  rmSync(root, { recursive: true })
})
