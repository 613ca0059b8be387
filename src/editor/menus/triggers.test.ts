/*
 * Checks which text before the caret asks for a list, and whether a trigger in the document still
 * counts. The first tests read plain strings and count from 0. The later ones share `state`, an
 * editor state with the tracker plugin that is built anew before each test and replaced by every
 * `change`. Their steps build on each other, so positions are those after all earlier edits.
 */
import { EditorState, TextSelection, type Transaction } from "prosemirror-state"
import type { EditorView } from "prosemirror-view"
import { beforeEach, expect, test } from "vitest"
import { growsTooFast } from "../../../harness/growth.ts"
import { contentToEditorDoc, editorSchema } from "../content/schema.ts"
import {
  blockQuery,
  dismissTrigger,
  dismissTriggers,
  isLongForTag,
  leavesFormulaOpen,
  opensList,
  pastedMeta,
  slashQuery,
  tagQuery,
  tagTrigger,
  triggerTracker,
  typedWikiLink,
  wikiLinkTrigger,
  wikiQuery,
} from "./triggers.ts"

// The number is the index of the trigger in UTF-16 units, hence 2 behind "𠮷", which takes two of
// them. Rows with null expect no list. Some come in pairs that mark a limit: 14 characters behind
// a slash are read and 15 are not, and "、" counts behind a blank but not inside "苹果、梨".
test.each([
  ["note", wikiQuery, "see [[", 4, ""],
  ["note", wikiQuery, "看【【间隔 重复", 1, "间隔 重复"],
  ["note", wikiQuery, "a [[b]] c", null],
  ["note", wikiQuery, "[[b\ufffc", null],
  ["block", blockQuery, "x ((some text", 2, "some text"],
  ["block", blockQuery, "f((x) ", null],
  ["block", blockQuery, "sad :(( again", null],
  ["command", slashQuery, "/", 0, ""],
  ["command", slashQuery, "and/or", 3, "or"],
  ["command", slashQuery, "/12345678901234", 0, "12345678901234"],
  ["command", slashQuery, "/123456789012345", null],
  ["command", slashQuery, "和 、bt", 2, "bt"],
  ["command", slashQuery, "苹果、梨", null],
  ["command", slashQuery, "/a b", null],
  ["command", slashQuery, "see https://e.com/text", null],
  ["command", slashQuery, "见https://e.com。/bt", 15, "bt"],
  ["command", slashQuery, "due:/date", 4, "date"],
  ["command", slashQuery, "第一章/bt", 3, "bt"],
  ["command", slashQuery, "截止：/今天", 3, "今天"],
  ["command", slashQuery, "图片 /视频", 3, "视频"],
  ["command", slashQuery, "图片/视频", 2, "视频"],
  ["tag", tagQuery, "#", 0, ""],
  ["tag", tagQuery, "学习#方法", 2, "方法"],
  ["tag", tagQuery, "𠮷＃a/b c", 2, "a/b c"],
  ["tag", tagQuery, "（#a", 1, "a"],
  ["tag", tagQuery, "\ufffc#a", 1, "a"],
  ["tag", tagQuery, "C#a", null],
  ["tag", tagQuery, "#a, b", null],
  ["tag", tagQuery, "#a  b", null],
  ["tag", tagQuery, `#${"a".repeat(61)}`, null],
] as const)("opens a list or none (%s): %#", (_list, read, text, at, query = "") => {
  expect(read(text)).toEqual(at === null ? null : { at, query })
})

test("what a tag's name may look like", () => {
  expect(isLongForTag("one two three four")).toBe(false)
  expect(isLongForTag("one two three four five")).toBe(true)
  // Length alone doesn't decide: 45 letters in one word pass, while 42 characters with a blank
  // among them are too long.
  expect(isLongForTag("a".repeat(45))).toBe(false)
  expect(isLongForTag(`${"a".repeat(40)} b`)).toBe(true)
})

// An escaped dollar opens nothing, so in the first row it is the one before "x" that leaves a
// formula open. Ticker names and prices are expected not to count.
test.each([
  ["costs \\$5 and $x #", true],
  ["$x$ #", false],
  ["$AAPL rose to $150 #", false],
  ["$AAPL and $TSLA #", false],
  ["lunch $12.50 #", false],
  ["two for 5$ #", false],
])("tags are none of a formula's: %s", (text, isFormula) => {
  expect(leavesFormulaOpen(text)).toBe(isFormula)
})

// The link must end where the text ends, so a blank behind it gives null. In "[[a [[ b]]" the last
// opening counts, at index 4, and the title is trimmed. Both pairs of brackets must be of the same
// style, and a backslash makes a bracket part of the title.
test.each([
  ["a [[Foo]]", { at: 2, title: "Foo" }],
  ["[[Foo|that thing]]", { at: 0, title: "Foo", label: "that thing" }],
  ["[[a [[ b]]", { at: 4, title: "b" }],
  ["[[a\\]\\]]]", { at: 0, title: "a]]" }],
  ["【【间隔|那个】】", { at: 0, title: "间隔", label: "那个" }],
  ["【【a\\【b】】", { at: 0, title: "a【b" }],
  ["【【a【b】】", null],
  ["[[ ]]", null],
  ["[[Foo|]]", null],
  ["[[Foo】】", null],
  ["[[Foo]] ", null],
])("a link is complete with its brackets: %s", (text, link) => {
  expect(typedWikiLink(text)).toEqual(link)
})

test("a long line of brackets is read in no time", () => {
  const read = (length: number) => {
    // Nearly every bracket could begin a link, and the line break keeps all of them from becoming
    // one. A reader that scanned to the end from each would need time that grows with the square
    // of the length.
    for (const text of ["[".repeat(length), "[[a".repeat(length / 2)]) {
      expect(typedWikiLink(`${text}\n]]`)).toBeNull()
      expect(wikiQuery(`${text}\n`)).toBeNull()
    }
  }
  expect(growsTooFast(read, 100_000)).toBe(false)
})

// Triggers that were just typed

let state: EditorState

const change = (edit: (transaction: Transaction) => Transaction): void => {
  state = state.apply(edit(state.tr))
}
const dismiss = (position: number): void => {
  // The transaction arrives finished, so the callback ignores the new one that `change` offers.
  // The view has only these two members, which is all that `dismissTrigger` may use here.
  const dispatch = (transaction: Transaction) => change(() => transaction)
  dismissTrigger({ state, dispatch } as EditorView, position)
}
const links = (position: number) => opensList(state, wikiLinkTrigger, position)
const tags = (position: number) => opensList(state, tagTrigger, position)

beforeEach(() => {
  // Positions count from 1, so the brackets stand at 5 and the hash sign at 9. This text is in the
  // state from the start and never passes the tracker as an edit.
  const content = [{ type: "text", text: "old [[a #b" }] as const
  const doc = editorSchema.nodeFromJSON(contentToEditorDoc(content))
  state = EditorState.create({ doc, plugins: [triggerTracker] })
})

test("only what was typed since the editor came opens a menu", () => {
  expect([links(5), tags(9)]).toEqual([false, false])
  // Puts a hash sign at 1 and brackets at 2, and moves the old brackets from 5 to 8, where they
  // still open nothing.
  change(tr => tr.insertText("#[[", 1))
  expect([tags(1), links(2), links(8)]).toEqual([true, true, false])
  // Triggers move along with the text. Text typed between the characters of one ends it.
  change(tr => tr.insertText("xy", 1))
  expect([tags(3), links(4)]).toEqual([true, true])
  // After "xy" the brackets are at 4 and 5, so this splits them. The hash sign at 3 is untouched
  // and lasts until all triggers are dismissed.
  change(tr => tr.insertText("-", 5))
  expect(links(4)).toBe(false)
  change(tr => dismissTriggers(tr))
  expect(tags(3)).toBe(false)
})

test("a pasted tag is text, a pasted link may open its menu", () => {
  change(tr => tr.insertText("#[[", 1).setMeta(pastedMeta, true))
  expect([tags(1), links(2)]).toEqual([false, true])
})

test("a trigger that was dismissed stays so, and so does one before a blank", () => {
  const caretAt = (tr: Transaction, position: number) =>
    tr.setSelection(TextSelection.create(tr.doc, position))
  // The hash signs are at 1 and 3, and the caret at 4 stands right behind the second, before the
  // blank. Dismissing the first must leave the second alone.
  change(tr => caretAt(tr.insertText("#a# b", 1), 4))
  dismiss(1)
  expect(tags(3)).toBe(true)
  change(tr => caretAt(tr, 5))
  // The caret has passed the blank, which ends the second trigger. Typing right behind the first
  // hash sign moves the second from 3 to 4 and must revive neither.
  change(tr => tr.insertText("c", 2))
  expect([tags(1), tags(4)]).toEqual([false, false])
})
