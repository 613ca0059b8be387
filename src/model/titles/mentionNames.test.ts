import { expect, test } from "vitest"
import { classIds } from "../objects/builtinClasses.ts"
import { newObjectRecord } from "../store/newObject.ts"
import { outlineStore, setObjects } from "../store/outlineStore.ts"
import { longerNames, mentionNames } from "./mentionNames.ts"

test("a note is mentioned by its aliases and the end of its path, unless longer names hold them", () => {
  const note = (title: string, aliases: readonly string[] = [], classId: string = classIds.page) =>
    newObjectRecord(title, classId, { aliases }, title)
  setObjects([
    note("Places/Trieste", ["Triest"]),
    note("Places/Rome"),
    note("Rome"),
    note("Plan A/B"),
    note("小明"),
    note("王小明"),
    note("Teacher", ["李小明"]),
    note("给小明打电话", [], classIds.task),
    note("小明/tag", [], classIds.tag),
  ])
  const { objects } = outlineStore.getState()
  const names = ["Places/Trieste", "Places/Rome", "Plan A/B"].map(id =>
    mentionNames(objects, objects.get(id)!),
  )
  expect(names).toEqual([["Places/Trieste", "Trieste", "Triest"], ["Places/Rome"], ["Plan A/B"]])
  expect(new Set(longerNames(objects, ["小明"]))).toEqual(new Set(["王小明", "李小明"]))
})
