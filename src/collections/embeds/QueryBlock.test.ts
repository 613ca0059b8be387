/*
 * Checks the two pure functions behind a query block: how a stored value of unknown shape becomes
 * a usable query, and how that query becomes the definition of a database. Nothing is rendered or
 * stored, and types come from the real class lists.
 */
import { expect, test } from "vitest"
import { classIds } from "#model/objects/builtinClasses.ts"
import { listedClassIds } from "#model/views/viewDefinitions.ts"
import { parseQuerySpec, querySpecToDatabase } from "./QueryBlock.tsx"

const classFilter = (...values: string[]) => ({ field: "class", op: "is", values }) as const

test("a stored query keeps what is valid, and has an order in any case", () => {
  const usual = { filters: [], sorts: [{ field: "updated", desc: true }], layout: "table" }
  for (const stored of [undefined, "x", [], {}, { sorts: [], layout: "pie" }]) {
    expect(parseQuerySpec(stored)).toEqual(usual)
  }
  // The widths are valid for a view but not part of a query, so they are expected to be dropped
  // while the columns stay.
  const columns = { layout: "board", columns: ["tags"], widths: { tags: 100 } }
  expect(parseQuerySpec(columns)).toEqual({ ...usual, layout: "board", columns: ["tags"] })
})

test("as a database, the types that a query names become its source, and its note stays the same", () => {
  const sorts = [{ field: "title", desc: false }] as const
  const linksTo = (id: string) => ({ field: "links", op: "is", values: [id] }) as const
  const filters = [classFilter(classIds.book), linksTo("@this")]
  const query = { filters, sorts, layout: "list" } as const
  expect(querySpecToDatabase(query, "note")).toEqual({
    classIds: [classIds.book],
    filters: [linksTo("note")],
    views: [{ id: "all", layout: "list", filters: [], sorts, group: "none" }],
  })
  // None of the named types exists, so the source falls back to the listed types without tasks.
  const gone = querySpecToDatabase({ ...query, filters: [classFilter("deleted")] }, "note")
  const allButTasks = listedClassIds().filter(id => id !== classIds.task)
  expect(gone.classIds).toEqual(allButTasks)
})
