/*
 * Checks the row models of tables and galleries and the rules for moving cards on a board. The row
 * tests compare only the keys, which show the kind, group and order of the rows in one string.
 */
import { expect, test } from "vitest"
import { classIds } from "#model/objects/builtinClasses.ts"
import { maturityProperty, periodGranularityProperty } from "#model/objects/builtinProperties.ts"
import type { ObjectRecord } from "#model/objects/objectRecord.ts"
import type { ViewGroup } from "../views/viewGroups.ts"
import { canDragCard, cardMoveChange } from "./BoardLayout.tsx"
import { databaseRows, galleryColumnCount, galleryRows } from "./rowModel.ts"

const note = (id: string, objectClassId: string = classIds.concept): ObjectRecord => ({
  id,
  title: id,
  objectClassId,
  properties: {},
  createdAt: 0,
  lastUpdated: 0,
})

test("folded groups keep their heading only", () => {
  const groups: ViewGroup[] = [
    { key: "a", label: "A", objects: [note("1"), note("2"), note("3")] },
    { key: "b", label: "B", objects: [note("1")] },
  ]
  const keys = (rows: readonly { key: string }[]) => rows.map(({ key }) => key).join(" ")
  // Group `a` is folded and loses its add row too, although `canCreate` allows it.
  expect(keys(databaseRows(groups, ["a"], () => true))).toBe("g:a g:b b:1 add:b")
  // Three objects at two per row make rows that start at 0 and 2.
  expect(keys(galleryRows(groups, ["b"], 2, () => false))).toBe("g:a a:0 a:2 g:b")
  // 912 / 244 is about 3.7, so three columns fit; 212 / 244 rounds down to 0 and is raised to 1.
  expect([900, 200].map(width => galleryColumnCount(width, 232, 12))).toEqual([3, 1])
})

test("a card moves only where that changes its option", () => {
  const [level] = maturityProperty.options!
  const properties = [maturityProperty, periodGranularityProperty]
  const { id } = maturityProperty
  expect(cardMoveChange(note("a"), id, level!.id, properties)).toEqual({ [id]: [level!.id] })
  // The note has no level yet, so it is in `none` already.
  expect(cardMoveChange(note("a"), id, "none", properties)).toBeNull()
  expect(cardMoveChange(note("a"), id, "gone", properties)).toBeNull()
  expect(cardMoveChange(note("a", classIds.person), id, level!.id, [])).toBeNull()
  const rated = { ...note("a"), properties: { [id]: [level!.id] } }
  expect(cardMoveChange(rated, id, "none", properties)).toEqual({ [id]: [] })
  expect(canDragCard(periodGranularityProperty.id, properties)).toBe(false)
})
