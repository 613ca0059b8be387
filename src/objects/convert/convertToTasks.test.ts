// @vitest-environment happy-dom
import { expect, test } from "vitest"
import { pickNewTasks } from "./convertToTasks.ts"

test("names that differ only in spacing are one name, and the first line has it", () => {
  const lines = ["第3章", "第 3 章", "", "Call  Ann", "call ann", "Rest"].map((title, index) => ({
    blockId: String(index),
    title,
  }))
  // The empty line ends up in neither list, and "call ann" shows that case is ignored along with
  // the double space.
  const { items, skipped } = pickNewTasks(lines)
  expect(items.map(({ title }) => title)).toEqual(["第3章", "Call  Ann", "Rest"])
  expect(skipped).toEqual(["第 3 章", "call ann"])
})
