/*
 * Searches the source text for constants made with accountPref and fails with the names of those
 * that accountPrefs.ts doesn't list.
 */
import { readdirSync, readFileSync } from "node:fs"
import { expect, test } from "vitest"

const source = (file: string) => readFileSync(`src/${file}`, "utf8")

test("every preference of the account reaches the user's other devices", () => {
  const listed = source("app/startup/accountPrefs.ts")
  const files = readdirSync("src", { recursive: true, encoding: "utf8" })
  const defined = files
    .filter(file => /(?<!\.test)\.tsx?$/.test(file))
    .flatMap(file => Array.from(source(file).matchAll(/const (\w+) = accountPref\b/g), m => m[1]!))
  // Makes sure that the search finds something, since an empty result would pass the next check.
  expect(defined).toContain("editorPref")
  expect(defined.filter(name => !listed.includes(`  ${name},\n`))).toEqual([])
})
