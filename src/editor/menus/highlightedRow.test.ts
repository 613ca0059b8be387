/*
 * Checks which row Enter takes, as an index into the list. Small factories build rows for notes,
 * tags and new titles, and the order of the rows in each case decides the expected index. The
 * command cases pass the real output of filterSlashItems through highlightedRow and compare the id
 * of the row it picks.
 */
import { expect, test } from "vitest"
import { classIds } from "#model/objects/builtinClasses.ts"
import { highlightedRow } from "./highlightedRow.ts"
import { filterSlashItems } from "./slashItems.ts"
import type { SuggestItem } from "./suggestState.ts"

const note = (title: string, objectClassId: string = classIds.person): SuggestItem => ({
  kind: "object",
  objectId: title,
  title,
  objectClassId,
})
const task = (title: string) => note(title, classIds.task)
const tag = (title: string): SuggestItem => ({ kind: "tag", objectId: title, title })
const made = (title: string): SuggestItem => ({
  kind: "newObject",
  title,
  objectClassId: classIds.concept,
})

// A task counts only by its whole name, so “李伟” passes over the task “李伟：合同” at row 0 and takes
// row 1.
test.each<[typed: string, row: number, items: readonly SuggestItem[]]>([
  ["李伟", -1, [task("李伟：合同")]],
  ["李伟", 1, [task("给李伟打电话"), note("李伟")]],
  ["李伟", 0, [task("李伟")]],
  ["李伟", 1, [task("李伟：合同"), made("李伟")]],
  ["kyo", 1, [note("Tokyo"), note("Places/Kyoto")]],
  ["okonkwo 2012", 0, [note("Okonkwo et al. 2012"), made("okonkwo 2012")]],
  ["kyo", -1, [tag("tokyo"), { kind: "newTag", title: "kyo" }]],
  ["10", -1, [tag("10km"), { kind: "newTag", title: "10" }]],
  ["10", 1, [tag("10km"), tag("10")]],
  ["", 1, [task("Call mum"), note("Ada")]],
])("behind “%s”, Enter takes row %i", (typed, row, items) => {
  expect(highlightedRow(items, typed)).toBe(row)
})

test.each([
  ["", "标题", "h2"],
  ["see ", "pdf", "file"],
  ["图片", "pdf", undefined],
  ["and", "or", undefined],
  ["", "ictur", undefined],
])("behind “%s/%s”, Enter runs the command %s", (before, typed, id) => {
  const items = filterSlashItems(typed, { blockEmpty: false })
  // An empty list would also give an undefined id, and the cases without a row would then pass for
  // nothing.
  expect(items.length).toBeGreaterThan(0)
  const rows = items.map(item => ({ kind: "slash", item }) as const)
  // An index of -1 finds no item, hence undefined in the table.
  expect(items[highlightedRow(rows, typed, before)]?.id).toBe(id)
})
