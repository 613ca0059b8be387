/*
 * Runs a read and a write of stored views against a faked setting, so that the two overlap.
 */
import { expect, test, vi } from "vitest"
import { dataStore } from "#data/store/dataStore.ts"
import { readStoredViews, storedViewsStore, writeScopeViews } from "./storedViews.ts"
import { scopeViews } from "./viewLists.ts"

test("a view that is changed while the stored ones are read keeps the change", async () => {
  const [view] = scopeViews(new Map(), "notes")
  let stored = JSON.stringify({ notes: [{ ...view, name: "Old" }] })
  vi.spyOn(dataStore, "getSetting").mockImplementation(async () => ({ value: stored }))
  vi.spyOn(dataStore, "setSetting").mockImplementation(async ({ value }) => {
    stored = value ?? ""
    return undefined as never
  })

  // Not awaited here, so this read already has "Old" when the write swaps the map; it then sees
  // another map and reads again, which gives "New".
  const reading = readStoredViews()
  await Promise.all([reading, writeScopeViews("notes", [{ ...view!, name: "New" }])])
  expect(storedViewsStore.getState().views.get("notes")?.[0]?.name).toBe("New")
})
