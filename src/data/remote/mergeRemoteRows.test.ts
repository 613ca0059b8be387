import { expect, test } from "vitest"
import type { BlockRow } from "#exchange/rowMappers.ts"
import { holdCaretAncestorsOpen, mergeRemoteRows, protectLocal } from "./mergeRemoteRows.ts"

/** `id:text` under the row named before a slash; folded when it ends in dots. */
const rowsOf = (text: string): BlockRow[] =>
  text.split(" ").map((word, index) => {
    const [, parent = null, id = "", content = ""] =
      /^(?:(\w+)\/)?(\w+)(?::(\w+))?/.exec(word) ?? []
    return {
      id,
      object_id: "note",
      part: "notes",
      parent_id: parent ?? null,
      sort_key: `a${index}`,
      content: JSON.stringify(content),
      kind: "text",
      props: null,
      collapsed: word.endsWith("…") ? 1 : 0,
      created_at: 0,
      last_updated: index,
    }
  })

const shown = (rows: readonly BlockRow[] | null) =>
  rows?.map(row => row.id + JSON.parse(row.content) + (row.collapsed ? "…" : "")).join(" ") ?? null

const none = new Set<string>()

test.each([
  ["equal rows", "a:1 b:2", "a:1 b:2", {}, null],
  ["a change elsewhere", "a:1 b:2", "a:1 b:3", {}, "a1 b3"],
  ["a line with unsaved text", "a:1 b:2", "a:8 b:9", { unsaved: new Set(["b"]) }, "a8 b2"],
  ["a line with the caret", "a:1 b:2", "a:8 b:9", { caret: "b" }, "a8 b2"],
  ["a line that is deleted and not yet gone", "a:1", "a:1 b:2", { unsaved: new Set(["b"]) }, null],
  ["a new line that isn't written yet", "a:1 b:2", "a:9", { unsaved: new Set(["b"]) }, "a9 b2"],
  ["a fold elsewhere of a line being written", "a:1", "a:9…", { unsaved: new Set(["a"]) }, "a1…"],
  [
    "a fold that isn't written yet",
    "a:1",
    "a:1…",
    { unsaved: new Set(["a"]), folds: new Set(["a"]) },
    null,
  ],
])("%s", (_, local, remote, edits, expected) => {
  const { protectedIds, follow } = protectLocal({
    unsaved: none,
    folds: none,
    caret: null,
    ...edits,
  })
  const merged = mergeRemoteRows(rowsOf(local), rowsOf(remote), protectedIds, follow)
  expect(shown(merged)).toBe(expected)
})

test("only what is open above the caret is held open", () => {
  const local = rowsOf("a a/b… b/c d")
  const remote = rowsOf("a… a/b… b/c d…")
  const { rows, held } = holdCaretAncestorsOpen(remote, local, "c")
  expect([shown(rows), held]).toEqual(["a b… c d…", true])
  expect(holdCaretAncestorsOpen(remote, local, "d").held).toBe(false)
})
