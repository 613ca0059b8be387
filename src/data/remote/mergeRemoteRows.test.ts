/*
 * Tests the merge of database rows with unsaved edits, and the unfolding above the caret. Outlines
 * are written as short texts, which `rowsOf` turns into rows and `shown` turns back for comparing.
 */
import { expect, test } from "vitest"
import type { BlockRow } from "#exchange/rowMappers.ts"
import { keepInSight, mergeRemoteRows } from "./mergeRemoteRows.ts"

/**
 * Each word is a row: the parent and a slash, the id, a colon and the text, and dots if it is
 * folded.
 */
const rowsOf = (text: string): BlockRow[] =>
  text.split(" ").map((word, index) => {
    // "a/b:2" gives the parent a, the id b and the text 2. The dots aren't word characters, so the
    // pattern stops before them.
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

interface EditedIds {
  readonly blocks?: readonly string[]
  readonly folds?: readonly string[]
}

/**
 * Leaves out the parents, so the expected texts show only ids, texts and folds.
 */
const shown = (rows: readonly BlockRow[]) =>
  rows.map(row => row.id + JSON.parse(row.content) + (row.collapsed ? "…" : "")).join(" ")

test.each([
  ["equal rows", "a:1 b:2", "a:1 b:2", {}, "a1 b2"],
  ["a change elsewhere", "a:1 b:2", "a:1 b:3", {}, "a1 b3"],
  ["a line with unsaved text", "a:1 b:2", "a:8 b:9", { blocks: ["b"] }, "a8 b2"],
  ["a line that is deleted and not yet gone", "a:1", "a:1 b:2", { blocks: ["b"] }, "a1"],
  ["a new line that isn't written yet", "a:1 b:2", "a:9", { blocks: ["b"] }, "a9 b2"],
  ["a fold elsewhere of a line being written", "a:1", "a:9…", { blocks: ["a"] }, "a1…"],
  ["a fold that isn't written yet", "a:1", "a:1…", { blocks: ["a"], folds: ["a"] }, "a1"],
])("%s", (_, local, remote, { blocks = [], folds = [] }: EditedIds, expected) => {
  // In the third case only b is unsaved: a takes the remote 8, while b keeps its local 2.
  const unsaved = { blocks: new Set(blocks), folds: new Set(folds) }
  expect(shown(mergeRemoteRows(rowsOf(local), rowsOf(remote), unsaved))).toBe(expected)
})

test("only what is open above the caret is held open", () => {
  const local = rowsOf("a a/b… b/c d")
  const remote = rowsOf("a… a/b… b/c d…")
  // Above c are b and a. Only a is open locally, so only a is unfolded; b was folded here as well,
  // and d isn't above c.
  expect(shown(keepInSight(remote, local, "c"))).toBe("a b… c d…")
  expect(shown(keepInSight(remote, local, "d"))).toBe("a… b… c d…")
})
