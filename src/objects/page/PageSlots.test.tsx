/*
 * Checks which sections a page position gets in a given context, and which React key a rendered
 * section carries. The first test asks only the fixed slot table and needs no components. The
 * second registers two, since slots without a component render nothing.
 */
import { afterEach, expect, test } from "vitest"
import { classIds } from "#model/objects/builtinClasses.ts"
import {
  type PagePosition,
  type PageSlotContext,
  pageSlotsAt,
  registerPageSlots,
  renderPageSlots,
} from "./PageSlots.tsx"

// The registered sections are module state and each call replaces them all, so an empty object
// clears them.
afterEach(() => registerPageSlots({}))

const Section = () => null

const page = { classId: classIds.page, zoom: false, readonly: false }
const daily = { ...page, classId: classIds.dailyNote, day: "2026-03-05" }
const task = { ...page, classId: classIds.task }

test.each<[PagePosition, PageSlotContext, string]>([
  ["navigation", daily, "trashBanner,timeNav"],
  ["navigation", { ...daily, zoom: true }, "trashBanner"],
  ["day", daily, "dayTasks,wengu"],
  ["day", page, ""],
  ["belowBody", { ...page, classId: classIds.database }, "templateHint,databaseView"],
  ["bottom", { ...page, zoom: true }, ""],
  ["titleLeading", task, "taskCheckbox"],
  ["titleLeading", { ...task, readonly: true }, ""],
  ["banners", { ...page, classId: classIds.template }, "templateBanner,mergeCandidate"],
])("at %s, %j shows %s", (place, context, slots) => {
  expect(pageSlotsAt(place, context).join()).toBe(slots)
})

test("a section begins anew with another object only where it holds that object's state", () => {
  registerPageSlots({ trashBanner: Section, backlinks: Section })
  const keysFor = (objectId: string) =>
    [
      renderPageSlots("navigation", page, { objectId, main: true }),
      renderPageSlots("bottom", page, { objectId, pane: "main" }),
    ].map(([section]) => (section as { key?: string }).key)
  const [banner, backlinks] = keysFor("a")
  // The banner's key stays trashBanner, so React would keep its state, while the other goes from
  // backlinks:a to backlinks:b and would mount anew.
  expect(keysFor("b")).toEqual([banner, expect.not.stringMatching(`^${backlinks}$`)])
})
