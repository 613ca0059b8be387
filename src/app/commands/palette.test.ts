// @vitest-environment happy-dom
import { expect, test, vi } from "vitest"
import { createRouter } from "#core/navigation/routes/createRouter.ts"
import { setRouter } from "#core/navigation/routes/router.ts"
import { classIds } from "#model/objects/builtinClasses.ts"
import { newObjectRecord } from "#model/store/newObject.ts"
import { outlineStore, upsertObject } from "#model/store/outlineStore.ts"
import { paletteCommands } from "./palette.ts"

/**
 * Vitest moves `vi.mock` above the imports, so the function that its factory returns has to be
 * created in `vi.hoisted` to exist by then.
 */
const { showToast } = vi.hoisted(() => ({ showToast: vi.fn() }))
vi.mock("#shared/lib/toasts.ts", () => ({ showToast }))

/**
 * Builds the list anew at each call, so a label read after a command has run shows the new state.
 */
const command = (id: string) => paletteCommands().find(row => row.id === id)!

test("a command is called by what it would change now", () => {
  setRouter(createRouter({ $: {} }))
  const names = () => ["theme", "sidebar"].map(id => command(id).label)
  const before = names()
  command("theme").run()
  // The old name of the theme command serves as a pattern that the new one must not match. The
  // sidebar's name stays, since only the theme was switched.
  expect(names()).toEqual([expect.not.stringMatching(before[0]!), before[1]])
})

test("a command on the note in view says so where there is none, or none that it fits", () => {
  const saidBy = (id: string) => {
    showToast.mockClear()
    command(id).run()
    return showToast.mock.calls.length
  }
  const onNotes = ["rate", "merge", "tidy-headings", "print-note", "export-note", "note-layout"]
  expect(onNotes.map(saidBy)).toEqual(onNotes.map(() => 1))

  const day = newObjectRecord("2026-12-24", classIds.dailyNote)
  upsertObject(day)
  outlineStore.setState({ objectId: day.id })
  location.hash = `#/o/${day.id}`
  setRouter(createRouter({ $: {} }))
  // With a daily note in view, merging still answers with one message, while printing runs without
  // any.
  expect([saidBy("merge"), saidBy("print-note")]).toEqual([1, 0])
})
