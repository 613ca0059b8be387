/*
 * Runs short sequences of ledger functions on a single line and compares what is left waiting and
 * being written. Each step takes a ledger and returns a new one, so a case is a list of steps
 * folded over `emptyLedger`, and no state passes from case to case.
 */
import { expect, test } from "vitest"
import type { Block } from "#model/blocks/block.ts"
import { treeFromSpecs } from "#model/blocks/blockSpecs.ts"
import { textToContent } from "#model/content/contentText.ts"
import {
  addChanges,
  beginWriting,
  emptyLedger,
  endWriting,
  failWriting,
  renameLines,
  type SaveLedger,
  storeElsewhere,
  type TreeChanges,
} from "./saveLedger.ts"

const treeWith = (text: string) => treeFromSpecs([{ id: "line", content: textToContent(text) }], 0)
const line = (text: string): Block => treeWith(text).blocks.get("line")!

type Step = (ledger: SaveLedger) => SaveLedger
/**
 * `stored` is the line as it was before this edit, not what was typed. So `edit("a"), edit("ab")`
 * are two edits in a row, and the ledger has to keep "a".
 */
const edit =
  (stored: string | null, isFolded?: true, key = "note"): Step =>
  ledger =>
    addChanges(
      ledger,
      new Map([
        [key, new Map([["line", { stored: stored === null ? null : line(stored), isFolded }]])],
      ]),
    )
/**
 * Only the key "note" matters here, not the text. Changes under another key, such as "gone", are
 * dropped when writing begins.
 */
const begin: Step = ledger => beginWriting(ledger, new Map([["note", treeWith("")]]))
const end: Step = ledger => endWriting(ledger, ["note"])
const fail: Step = ledger => failWriting(ledger, ["note"])
/**
 * Another tab has stored "b", which replaces the stored version of the waiting line.
 */
const take: Step = ledger =>
  storeElsewhere(
    ledger,
    { objectId: "note", ids: new Set(["line"]) },
    new Map([["note", treeWith("b")]]),
  )
const rename: Step = ledger => renameLines(ledger, "note", new Map([["line", "new"]]))

/** Each line with its stored text, and a plus if it was folded. */
const shownIn = (changes: TreeChanges) =>
  [...changes].flatMap(([key, lines]) =>
    [...lines].map(([id, { stored, isFolded }]) => {
      const text = stored
        ? stored.content.map(node => ("text" in node ? node.text : "")).join("")
        : "new"
      return `${key} ${id}: ${text}${isFolded ? "+" : ""}`
    }),
  )

// In the failure case, "a" with its fold is being written while "ab" waits. Failing joins them
// with the written change as the earlier one, which gives "a+".
test.each<[string, Step[], { waiting?: string[]; writing?: string[] }]>([
  ["typing on keeps what is stored", [edit("a"), edit("ab")], { waiting: ["note line: a"] }],
  ["a fold joins the words", [edit("a"), edit("ab", true)], { waiting: ["note line: a+"] }],
  [
    "an edit during a write waits",
    [edit("a"), begin, edit("ab")],
    { waiting: ["note line: ab"], writing: ["note line: a"] },
  ],
  [
    "what is written is forgotten",
    [edit("a", true), begin, edit("ab"), end],
    { waiting: ["note line: ab"] },
  ],
  [
    "a failed write waits again, from what is stored",
    [edit("a", true), begin, edit("ab"), fail],
    { waiting: ["note line: a+"] },
  ],
  ["a note that is gone is not written", [edit("a", undefined, "gone"), begin], {}],
  ["another tab has written it", [edit(null), take], { waiting: ["note line: b"] }],
  [
    "a line gets another id",
    [edit("a"), begin, edit("ab", true), rename],
    { waiting: ["note new: ab+"], writing: ["note new: a"] },
  ],
])("%s", (_name, steps, { waiting = [], writing = [] }) => {
  const ledger = steps.reduce((before, step) => step(before), emptyLedger)
  expect([shownIn(ledger.waiting), shownIn(ledger.writing)]).toEqual([waiting, writing])
})
