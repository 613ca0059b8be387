/*
 * Checks which page changes are news for the shell, with today fixed. Leaving the bare journal
 * path counts as leaving today, so only the note of 2026-03-10 is the same page.
 */
import { expect, test } from "vitest"
import { notePath, routeMessageNeeded } from "./routeMessages.ts"

const today = "2026-03-10"

test.each([
  ["/notes", "/notes", null, false],
  ["/notes", "/tasks", null, true],
  ["/o/a", "/o/a/b/c", null, false],
  ["/journal", "/o/a", today, false],
  ["/journal", "/o/a", "2026-03-09", true],
  ["/journal/2026-03-09", "/o/a", "2026-03-09", false],
  ["/journal/2026-03-09", "/o/a", today, true],
  ["/o/b", "/o/a", today, true],
] as const)("from %s to %s, the note of %s", (before, path, noteDay, isNews) => {
  expect(routeMessageNeeded(before, notePath(path), noteDay, today)).toBe(isNews)
})
