/*
 * Runs two trackers beside one editor state and gives them the same transactions, since a tracker
 * carries its positions from one change to the next. Before each test, reset marks the triggers
 * already in the text as inactive.
 */
import { EditorState, type Transaction } from "prosemirror-state"
import { beforeEach, expect, test } from "vitest"
import { contentToEditorDoc, editorSchema } from "../content/schema.ts"
import { pastedMeta, TriggerTracker } from "./triggerTracker.ts"

let state: EditorState
let wikiLinks: TriggerTracker
let tags: TriggerTracker

const change = (edit: (transaction: Transaction) => Transaction): void => {
  const transaction = edit(state.tr)
  state = state.apply(transaction)
  wikiLinks.apply(transaction)
  tags.apply(transaction)
}

beforeEach(() => {
  const content = [{ type: "text", text: "old [[a #b" }] as const
  state = EditorState.create({ doc: editorSchema.nodeFromJSON(contentToEditorDoc(content)) })
  wikiLinks = new TriggerTracker(/\[\[/g, 2, false)
  tags = new TriggerTracker(/#/g, 1, true)
  wikiLinks.reset(state.doc)
  tags.reset(state.doc)
})

test("only what was typed since the editor came opens a menu", () => {
  expect([wikiLinks.allows(5), tags.allows(9)]).toEqual([false, false])
  // Three characters push the old brackets from 5 to 8, where they stay inactive.
  change(tr => tr.insertText("#[[", 1))
  expect([tags.allows(1), wikiLinks.allows(2), wikiLinks.allows(8)]).toEqual([true, true, false])
  // It moves along with the text, and typing inside of it ends it.
  change(tr => tr.insertText("xy", 1))
  expect([tags.allows(3), wikiLinks.allows(4)]).toEqual([true, true])
  change(tr => tr.insertText("-", 5))
  expect(wikiLinks.allows(4)).toBe(false)
})

test("a pasted tag is text, a pasted link may open its menu", () => {
  change(tr => tr.insertText("#[[", 1).setMeta(pastedMeta, true))
  expect([tags.allows(1), wikiLinks.allows(2)]).toEqual([false, true])
})

test("a trigger that was dismissed stays so, and so does one before a blank", () => {
  change(tr => tr.insertText("#a# b", 1))
  tags.cancel(1)
  // With the caret at 4, the blank after the "#" at 3 is still ahead and doesn't count; at 5 it is
  // behind the caret and cancels the trigger.
  tags.cancelLeadingSpaces(state.doc, 4)
  expect(tags.allows(3)).toBe(true)
  tags.cancelLeadingSpaces(state.doc, 5)
  // Typing right behind the first "#" leaves it whole, so it stays dismissed, and moves the second
  // from 3 to 4.
  change(tr => tr.insertText("c", 2))
  expect([tags.allows(1), tags.allows(4)]).toEqual([false, false])
})
