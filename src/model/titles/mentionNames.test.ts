/*
 * Fills the outline store with notes, a task and a tag, and checks which of their names count as
 * longer than a given one.
 */
import { expect, test } from "vitest"
import { classIds } from "../objects/builtinClasses.ts"
import { newObjectRecord } from "../store/newObject.ts"
import { outlineStore, setObjects } from "../store/outlineStore.ts"
import { longerNames } from "./mentionNames.ts"

test("where a text has the longer name of another note, it means that note", () => {
  const note = (title: string, aliases: readonly string[] = [], classId: string = classIds.page) =>
    newObjectRecord(title, classId, { aliases }, title)
  setObjects([
    note("小明"),
    note("王小明"),
    note("Teacher", ["李小明"]),
    note("给小明打电话", [], classIds.task),
    note("小明/tag", [], classIds.tag),
  ])
  const { objects } = outlineStore.getState()
  // Both names have three characters, so sorting by length doesn't settle their order; sets leave
  // it open.
  expect(new Set(longerNames(objects, ["小明"]))).toEqual(new Set(["王小明", "李小明"]))
})
