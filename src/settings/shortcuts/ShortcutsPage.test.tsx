// @vitest-environment happy-dom
import { expect, test } from "vitest"
import { findShortcuts, listedShortcuts } from "./ShortcutsPage.tsx"

const idsOf = (entries: readonly { readonly id: string }[]) => entries.map(({ id }) => id)

// A global stands for the desktop application. It is set halfway and put back to null at the end,
// so the order of the checks matters: `appSettings` has to be missing before, and on Windows also
// after.
test("lists what the keyboard and the application have", () => {
  expect(idsOf(listedShortcuts("mac", false))).not.toContain("pageRelated")
  expect(idsOf(listedShortcuts("mac", true))).toContain("pageRelated")
  expect(idsOf(listedShortcuts("mac", true))).not.toContain("appSettings")
  Object.assign(globalThis, { morviDesktop: {} })
  expect(idsOf(listedShortcuts("mac", true))).toContain("appSettings")
  expect(idsOf(listedShortcuts("windows", true))).not.toContain("appSettings")
  Object.assign(globalThis, { morviDesktop: null })
})

// Blanks around the text and upper case don't count. The last row makes sure that `ctrl` doesn't
// simply match everything.
test.each([
  [" CTRL ", "bold", true],
  ["ctrl+b", "bold", true],
  ["Mod+KeyB", "bold", true],
  ["ctrl", "pageStar", false],
])("searching for %j finds %s: %s", (text, id, isFound) => {
  const found = findShortcuts(listedShortcuts("windows", true), text, "windows")
  expect(idsOf(found).includes(id as never)).toBe(isFound)
})
