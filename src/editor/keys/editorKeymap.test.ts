// @vitest-environment happy-dom

import type { EditorView } from "prosemirror-view"
import { afterEach, expect, test, vi } from "vitest"
import { noteLayoutDefaults } from "#data/objects/noteLayouts.ts"
import { childrenOf } from "#model/blocks/treeReading.ts"
import { tabsSpec } from "#model/kinds/calloutsAndTabs.ts"
import { tabPaneKey } from "#model/store/outlineState.ts"
import { dispatch, outlineStore, setEditing, setPane } from "#model/store/outlineStore.ts"
import { undo } from "#model/store/undo.ts"
import { setOutlineCommands } from "#outline/state/outlineCommandsPort.ts"
import { FakeEditor } from "../../../harness/fakeEditor.ts"
import { runLinkKey } from "../links/linkKeys.ts"
import { formatToolbarStore } from "../toolbar/formatToolbarStore.ts"
import { runBlockKey } from "./editorKeymap.ts"
import { handleKey, keyPlugin } from "./keyPress.ts"

// The tests share module-level state, so the layout, the port for outline commands and the stubbed
// navigator are put back after each test. Without this, a test that chooses the document layout or
// a Mac would change how later tests read the same keys.
afterEach(() => {
  noteLayoutDefaults.store.setState({ value: {} })
  setOutlineCommands(() => false)
  vi.unstubAllGlobals()
})

/**
 * Only keys whose code differs from their character stand here. Digits get theirs by pattern in
 * keyEvent, and for names such as "Enter" key and code are the same.
 */
const codes: Readonly<Record<string, string>> = {
  a: "KeyA",
  z: "KeyZ",
  ".": "Period",
  " ": "Space",
}

/** The event for keys such as "Ctrl+Shift+a" on a computer other than a Mac. */
const keyEvent = (keys: string, more: object = {}): KeyboardEvent => {
  // "Ctrl+Shift+a" gives ["Ctrl", "Shift", "a"], and pop then leaves only the modifiers in the
  // list. The plus sign itself can't be written as a key here, since it is the separator.
  const held = keys.split("+")
  const key = held.pop()!
  return {
    key,
    code: codes[key] ?? (/^\d$/.test(key) ? `Digit${key}` : key),
    ctrlKey: held.includes("Ctrl"),
    altKey: held.includes("Alt"),
    shiftKey: held.includes("Shift"),
    metaKey: held.includes("Meta"),
    // It answers from the names as written, so a test can hold "AltGraph", for which the event has
    // no flag of its own.
    getModifierState: (name: string) => held.includes(name),
    ...more,
  } as unknown as KeyboardEvent
}

/**
 * Gives one result per key, in order: true if a rule took the key, false if it goes on to the
 * browser.
 */
const press = (editor: FakeEditor, ...keys: string[]): boolean[] =>
  keys.map(key => {
    const event = keyEvent(key)
    const isTaken = handleKey(event, () => runBlockKey(editor.id, editor.view, event))
    // An edit can move the caret to another block or cell. Mounting after each key makes the next
    // key meet the view of the new place.
    editor.mount()
    return isTaken
  })

/**
 * Stands in the last column instead of a drawing: the last key must be refused, and the blocks
 * must look as before.
 */
const untouched = "the key goes on"

/**
 * In the drawings, each line is a block, two blanks of indent are one level, and a kind stands in
 * front with a colon. "|" is the caret, "«»" encloses selected text, "⏎" is a break inside a
 * block, and "■" marks a selected block.
 */
type Case = readonly [before: string, keys: string, after: string]

const expectCase = (before: string, keys: string, after: string) => {
  const editor = new FakeEditor(before)
  // Keys are separated by a comma and one blank, so "-,  " means a hyphen and then the space bar.
  const taken = press(editor, ...keys.split(", "))
  if (after === untouched) expect([taken.at(-1), editor.draw()]).toEqual([false, before])
  else expect(editor.draw()).toBe(after)
}

// Backspace at the start of a line first takes its kind away and only then merges it, except for a
// bullet in an outline, which merges at once. An empty line below an image is deleted, and the
// caret goes to the caption. An embed holds no caret, so the caret goes to the line below; if
// there is none, even two presses change nothing.
test.each<Case>([
  ["one|two", "Enter", "one\n|two"],
  ["one|two", "Shift+Enter", untouched],
  ["a«b⏎c»d", "Enter", "a\n|d"],
  ["quote: «a»b", "Enter", "\nquote: |b"],
  ["todo: «one»", "Enter", "|"],
  ["up\n  «one»", "Enter", "up\n|"],
  ["bullet: |", "Enter", "bullet:\nbullet: |"],
  ["todo: |", "Enter", "|"],
  ["todo: |one", "Backspace", "|one"],
  ["up\ntodo: |one", "Backspace, Backspace", "up|one"],
  ["bullet: up\nbullet: |one", "Backspace", "bullet: up|one"],
  ["image: up\n|", "Backspace", "image: up|"],
  ["image: up\n|one", "Backspace", "image: up\n|one"],
  ["image: up\n|\n  one", "Backspace", "image: up\n|\n  one"],
  ["embed: [[x]]\n|\none", "Backspace", "embed: [[x]]\n|one"],
  ["embed: [[x]]\n|", "Backspace, Backspace", "embed: [[x]]\n|"],
  ["o|ne", "Backspace", untouched],
  ["«one»", "Backspace", untouched],
  ["one|\ntodo: two", "Delete", "one|two"],
  ["up\n|one", "Ctrl+Backspace", "up|one"],
  ["todo: |one", "Ctrl+Backspace", "|one"],
  ["up\n|one", "Alt+Backspace", untouched],
  ["one|\ntwo", "Ctrl+Delete", "one|two"],
  ["up\none|two", "Tab", "up\n  one|two"],
  ["up\n  one|two", "Shift+Tab", "up\none|two"],
  ["one|", "Ctrl+Enter, Ctrl+Enter", "done: one|"],
  ["one|", "Ctrl+3", "h3: one|"],
  ["h2: one|", "Ctrl+Alt+0", "one|"],
  ["up\n|one", "Escape", "up\n■one"],
])("a block is edited: %j, %s", expectCase)

// A number has to fit its place: "2." below one item continues the list, but "1." there stays
// text. An item that holds "12." in second place even turns back into plain text, with the sign
// and its blank kept. A fence may name a language, while several words or another backtick behind
// it make Enter split the line as usual.
test.each<Case>([
  ["#|rest", " ", "h2: |rest"],
  ["##|", " ", "h2: |"],
  ["####|", " ", "h4: |"],
  ["1.|rest", " ", "numbered: |rest"],
  ["numbered: a\n2.|", " ", "numbered: a\nnumbered: |"],
  ["numbered: 1.|", " ", "numbered: |"],
  ["numbered: a\nnumbered: 12.|", " ", "numbered: a\n12. |"],
  // A number stays what was written: a date, a year, or the start of a heading or a to-do.
  ["12.|", " ", untouched],
  ["numbered: a\n1.|", " ", untouched],
  ["1990.|", " ", untouched],
  ["2026.|5. 12. 회의", " ", untouched],
  ["12.|五月", " ", untouched],
  ["h2: 1.|", " ", untouched],
  ["todo: 1.|", " ", untouched],
  // An item of an outline looks like any other line.
  ["bullet: 1.|", " ", "numbered: |"],
  ["》|", " ", "quote: |"],
  ["【 】|", " ", "todo: |"],
  ["[X]|", " ", "done: |"],
  ["（）|", " ", "task: |"],
  ["-|⏎more", " ", "bullet: |⏎more"],
  ["a -|", " ", untouched],
  ["[[x]]-|", " ", untouched],
  ["code: -|", " ", untouched],
  ["--|", "-", "divider:\n|"],
  ["--|more", "-", untouched],
  ["--|", "-,  ", "divider:\n|"],
  ["$$|", "Enter", "code: |"],
  // In captions these stay characters.
  ["image: -|", " ", untouched],
  ["video: 1.|", " ", untouched],
  ["diagram: --|", "-", untouched],
  ["```ts|", "Enter", "code: |"],
  ["···|", "Enter", "code: |"],
  ["```a`b|", "Enter", "```a`b\n|"],
  ["···然后呢|", "Enter", "···然后呢\n|"],
  ["···and then he left|", "Enter", "···and then he left\n|"],
  ["#|", "Shift+ ", "h2: |"],
  ["1.|", "Shift+ ", "numbered: |"],
  ["##|", "\u00a0", "h2: |"],
  ["[\u00a0]|", "\u00a0", "todo: |"],
])("Markdown changes the block: %j, %j", expectCase)

/** Types a text as keys, and what stands in braces as one key. */
const type = (editor: FakeEditor, text: string): void => {
  // For "a{Enter}", the first match sets letter to "a" and the second sets name to "Enter". With
  // the u flag, a character made of two code units is still one key.
  for (const [, name, letter] of text.matchAll(/\{(.+?)\}|(.)/gu)) {
    const key = name ?? letter!
    // A refused letter is inserted here, as the browser would do it. A refused key in braces
    // writes nothing.
    if (!press(editor, key)[0] && letter)
      editor.view.dispatch(editor.view.state.tr.insertText(letter))
  }
}

// In the first case, Enter makes the next item, and the "2." typed there vanishes because the item
// already shows that number. In the last case, the second "1." stays text behind the sign that has
// just begun the list.
test.each([
  ["1. a{Enter}2. Mars bars{Enter}3. April's report", "a|Mars bars|April's report"],
  // The list shows the first number, and the text has the others.
  ["1. a{Enter}2. 5. 2026 b", "a|5. 2026 b"],
  ["1. 1. 2027", "1. 2027"],
])("typed numbers begin a list that shows them: %j", (text, lines) => {
  const editor = new FakeEditor("|")
  type(editor, text)
  // The pattern matches the empty start and each "|". The start gets only the prefix, and a bar
  // gets a line break before it, so "a|b" becomes "numbered: a" and "numbered: b" in two lines.
  // The caret is added at the end.
  expect(editor.draw()).toBe(`${lines.replace(/^|\|/g, found => `${found && "\n"}numbered: `)}|`)
})

// In "* * *", the first star and its blank have already made a bullet when the third star arrives,
// so that star has to be counted for the divider. With only two stars, the second stays as text in
// the bullet.
test.each([
  ["a{Enter}* * *b", "a\ndivider:\nb|"],
  ["a{Enter}- - -b", "a\ndivider:\nb|"],
  ["* * b", "bullet: * b|"],
  ["> > b", "quote: > b|"],
  ["- [] b", "todo: b|"],
  ["* a{Enter}* * *b", "bullet: a\ndivider:\nb|"],
])("no sign of a line is lost behind the first one: %j", (text, after) => {
  const editor = new FakeEditor("|")
  type(editor, text)
  expect(editor.draw()).toBe(after)
})

// Ctrl+z brings back "* " as text, and what follows must not turn it into a sign again: two more
// stars make no divider. The "2." in the fourth case stays text too, as the line above it is no
// list item.
test.each([
  ["* {Ctrl+z}12.3.1961", "* 12.3.1961|"],
  ["* {Ctrl+z}* *", "* * *|"],
  ["* a{Enter}* {Ctrl+z}b", "bullet: a\nbullet: * b|"],
  ["1. {Ctrl+z}Mai 2027{Enter}2. Mai", "1. Mai 2027\n2. Mai|"],
  ["> {Ctrl+z}5 %", "> 5 %|"],
  ["[] {Ctrl+z}a", "[] a|"],
])("behind an undo, the sign and its blank stay text: %j", (text, after) => {
  const editor = new FakeEditor("|")
  type(editor, text)
  expect(editor.draw()).toBe(after)
})

test.each<Case>([
  ["up\n|one", "Alt+Backspace", "up|one"],
  ["up\n|one", "Meta+Backspace", "up|one"],
  ["up\n|one", "Ctrl+h", "up|one"],
  ["up\no|ne", "Ctrl+h", untouched],
  ["one|\ntwo", "Alt+Delete", "one|two"],
  ["one\nt|wo", "Ctrl+p", "o|ne\ntwo"],
  ["o|ne\ntwo", "Ctrl+n", "one\nt|wo"],
  ["one\n|two", "Alt+ArrowLeft", "one|\ntwo"],
  ["one\n|two", "Meta+ArrowLeft", untouched],
])("a Mac has more keys for the same: %j, %s", (...given) => {
  // The modules are loaded before this stub, which works because the rules ask isMacPlatform at
  // every key. On a Mac, Alt with Backspace deletes, while elsewhere that key is left alone.
  vi.stubGlobal("navigator", { platform: "MacIntel" })
  expectCase(...given)
})

// The third column includes the character of the key: undoing the list gives "1. " with its blank,
// not "1.". Enter has no character, so the fence returns as it was, and a second Enter splits the
// line.
test.each<readonly [before: string, key: string, undone: string, again: string]>([
  ["1.|", " ", "1. |", untouched],
  ["##|", " ", "## |", untouched],
  ["--|", "-", "---|", untouched],
  ["```ts|", "Enter", "```ts|", "```ts\n|"],
])("one undo restores %j and %j, and the key then writes", (before, key, undone, again) => {
  const editor = new FakeEditor(before)
  press(editor, key)
  undo()
  expect(editor.draw()).toBe(undone)
  const [isTaken] = press(editor, key)
  if (again === untouched) expect([isTaken, editor.draw()]).toEqual([false, undone])
  else expect(editor.draw()).toBe(again)
})

// After "---" the caret already stands in a new line, so the first Enter is used up and only the
// second adds a line. In an empty item, Enter removes the kind and adds nothing.
test.each([
  ["---{Enter}{Enter}", "divider:\n\n|"],
  ["a{Enter}1. {Enter}b", "a\nb|"],
  ["a{Enter}[] {Enter}b", "a\nb|"],
])("an Enter directly behind a sign leaves no line that nobody wants: %j", (text, after) => {
  const editor = new FakeEditor("|")
  type(editor, text)
  expect(editor.draw()).toBe(after)
})

test("Enter links an address, and one undo only removes the link", () => {
  const editor = new FakeEditor("see https://e.com|")
  press(editor, "Enter")
  // splitBlock dispatches the split first and the link as a step of its own. The first undo
  // therefore leaves the caret in the new line, and the second joins the lines.
  expect(editor.draw()).toBe("see [https://e.com](https://e.com)\n|")
  undo()
  expect(editor.draw()).toBe("see https://e.com\n|")
  undo()
  expect(editor.draw()).toBe("see https://e.com|")
})

test("a fence names the language", () => {
  const langOf = (drawing: string) => {
    press(new FakeEditor(drawing), "Enter")
    // The fence turns the first line itself into code, so the block keeps the id "b0".
    return outlineStore.getState().trees.get("note")!.blocks.get("b0")!.props?.lang
  }
  expect([langOf("```ts|"), langOf("··· py|"), langOf("```|")]).toEqual([
    "typescript",
    "python",
    "text",
  ])
})

// Down and up again through the short "ab" returns to the end of the long line, so the column is
// remembered, not measured anew. In right-to-left text, ArrowLeft leads on to the next block.
// Where the text ends at the last block, only an ArrowDown behind code or before a divider begins
// a new line.
test.each<Case>([
  ["long line|\nab", "ArrowDown, ArrowUp", "long line|\nab"],
  ["one⏎t|wo\nthree", "ArrowUp", untouched],
  ["one⏎two\nthr|ee", "ArrowUp", "one⏎two|\nthree"],
  ["one\ndivider:\n|two", "ArrowLeft", "one|\ndivider:\ntwo"],
  ["one|\ndivider:\ntwo", "ArrowRight", "one\ndivider:\n|two"],
  ["one\n|two", "Ctrl+ArrowLeft", "one|\ntwo"],
  ["one|\ntwo", "Ctrl+ArrowRight", "one\n|two"],
  ["one|\ntwo", "Ctrl+Shift+ArrowRight", untouched],
  ["שלום|\nعليكم", "ArrowLeft", "שלום\n|عليكم"],
  ["שלום\n|عليكم", "ArrowRight", "שלום|\nعليكم"],
  ["one|", "ArrowDown", untouched],
  ["one\ncode: a|b", "ArrowDown", untouched],
  ["one\ncode: ab|", "ArrowDown", "one\ncode: ab\n|"],
  ["image: |one", "ArrowUp", "|\nimage: one"],
  ["one|\ndivider:", "ArrowDown", "one\ndivider:\n|"],
  ["one|\n  code: a", "ArrowUp", untouched],
  ["o|ne", "ArrowRight", untouched],
  ["one\n  tw|o\nthree\ndivider:", "Ctrl+End", "one\n  two\nthree|\ndivider:"],
  ["one\n  tw|o\nthree", "Ctrl+Home", "|one\n  two\nthree"],
  ["o|ne", "Home", untouched],
  ["one\nt|wo", "Shift+ArrowUp", "one\n■two"],
  ["one⏎t|wo", "Shift+ArrowUp", untouched],
  ["«one»\n  two\nthree", "Ctrl+a", "■one\n  ■two\nthree"],
  ["«on»e\n  two", "Ctrl+a", untouched],
])("the caret leaves the block: %j, %s", expectCase)

// The drawing uses up one blank behind "code:", so "code:     deep" is indented by four. Enter
// copies only the indent before the caret, and leaves the code from a blank last line. Tab adds
// two blanks, or a tab where the code uses tabs. Shift+Tab takes up to two blanks from each
// selected line: indents of 3, 1 and 0 become 1, 0 and 0.
test.each<Case>([
  ["code:     deep|", "Enter", "code:     deep⏎    |"],
  ["code:   | deep", "Enter", "code:   ⏎  | deep"],
  ["code: a⏎  |", "Enter", "code: a\n|"],
  ["code: a⏎|b", "Enter", "code: a⏎⏎|b"],
  ["code: a|b", "Tab", "code: a  |b"],
  ["code: a«a⏎b»b⏎c", "Tab", "code:   a«a⏎  b»b⏎c"],
  ["code:    «a⏎ b⏎c»", "Shift+Tab", "code:  «a⏎b⏎c»"],
  ["code: a⏎\tb|", "Tab", "code: a⏎\tb\t|"],
  ["code: a«⏎\t\tb»", "Shift+Tab", "code: a«⏎\tb»"],
  ["up\ncode: |a", "Backspace", "up\ncode: |a"],
  ["up\ncode: |", "Backspace", "up\n|"],
  ["code: a|", "Ctrl+Enter", "code: a\n|"],
  ["code: a|", "`", untouched],
])("code is edited as code: %j, %s", expectCase)

test.each<Case>([
  ["up\nimage: |text", "Backspace", "up\n■image: text"],
  ["image: te|xt", "Enter", "image: text\n|"],
  ["audio: te|xt", "Shift+Enter", untouched],
])("a caption belongs to its medium: %j, %s", expectCase)

test("in a document, a bullet at its start becomes text", () => {
  noteLayoutDefaults.store.setState({ value: { system: "document" } })
  // The same drawing in the first table merges the lines, because there the layout is an outline.
  expectCase("bullet: up\nbullet: |one", "Backspace", "bullet: up\n|one")
  expectCase("bullet: |", "Enter", "|")
  expectCase("bullet: 1.|", " ", untouched)
})

test("in a table, keys move between cells and break lines, both of which link an address", () => {
  const [a, b] = ["http://a.org", "http://b.org"].map(text => [{ type: "text", text }])
  const cells = [
    [[], a, b],
    [[], [], []],
  ]
  const editor = new FakeEditor("|\nafter")
  const tree = outlineStore.getState().trees.get("note")!
  const table = { ...tree.blocks.get("b0")!, kind: "table", props: { cells } } as const
  // The drawing only makes a plain line, so the table is put into the store directly, under the
  // same id.
  const trees = new Map([["note", { ...tree, blocks: tree.blocks.set("b0", table) }]])
  outlineStore.setState({ trees })
  const editCell = (row: number, column: number) => {
    const editing = { pane: "main", id: "b0", caret: "end", cell: [row, column] } as const
    outlineStore.setState({ editing })
    // No key has been pressed since the store changed, so the view has to be moved to the cell by
    // hand.
    editor.mount()
  }
  const cell = () => outlineStore.getState().editing?.cell
  editCell(0, 0)
  // The index before the first cell is -1, so there is no target, and with Shift no row is added
  // either.
  press(editor, "Shift+Tab")
  expect(cell()).toEqual([0, 0])
  // Backspace, Delete and the heading key must leave the table as it is. Enter puts a break into
  // the first cell, and the two Tabs lead away and back.
  press(editor, "Backspace", "Delete", "Ctrl+2", "Enter", "Tab", "Shift+Tab")
  expect(cell()).toEqual([0, 0])
  editCell(0, 1)
  press(editor, "Enter", "Tab")
  expect(cell()).toEqual([0, 2])
  editCell(0, 2)
  press(editor, "Tab")
  editCell(1, 2)
  // From row 1, column 2 of three columns, the next index is 1 * 3 + 2 + 1 = 6, which is beyond
  // two rows. Tab therefore adds a third row and enters its first cell.
  press(editor, "Tab")
  expect(cell()).toEqual([2, 0])
  // The last cell rule ends the search, so the blank never reaches the rules for blocks.
  expect(press(editor, " ")).toEqual([false])
  const stored = outlineStore.getState().trees.get("note")!.blocks.get("b0")!
  const linked = (href: string) => {
    const marks = [{ type: "link", attrs: { href } }]
    return { type: "text", text: href, marks }
  }
  expect(stored.kind).toBe("table")
  expect(stored.props?.cells).toEqual([
    [
      [{ type: "hardBreak" }],
      [linked("http://a.org"), { type: "hardBreak" }],
      [linked("http://b.org")],
    ],
    [[], [], []],
    [[], [], []],
  ])
  press(editor, "ArrowUp")
  expect(cell()).toEqual([1, 0])
  // At the start of a row, ArrowLeft goes to the end of the row above: 1 * 3 + 0 - 1 = 2, which is
  // row 0, column 2.
  press(editor, "ArrowLeft")
  expect(outlineStore.getState().editing).toMatchObject({ cell: [0, 2], caret: "end" })
  press(editor, "ArrowRight")
  expect(cell()).toEqual([1, 0])
  for (const row of [1, 2]) {
    editCell(row, 0)
    press(editor, "ArrowDown")
  }
  expect(outlineStore.getState().editing).toMatchObject({ id: "b1", caret: { line: "first" } })
  editCell(2, 0)
  press(editor, "Ctrl+Enter")
  expect(editor.draw()).toMatch(/\n\|\nafter$/)
})

test("a selection becomes code and text again, each as one step of undo", () => {
  const editor = new FakeEditor("say «a⏎b»")
  // The text begins at position 1 and "say " takes four places, so position 5 is the first
  // selected letter. This selection spans a break, and its text gets no inline mark.
  const marks = () => editor.view.state.doc.nodeAt(5)?.marks.map(mark => mark.type.name)
  press(editor, "`")
  expect(marks()).toEqual([])
  const plain = new FakeEditor("say «word» now")
  press(plain, "`")
  expect(plain.view.state.doc.nodeAt(5)!.marks.map(mark => mark.type.name)).toEqual(["code"])
  expect(plain.draw()).toBe("say «word» now")
  expect(outlineStore.getState().undoStack).toHaveLength(1)
  press(plain, "`")
  expect(plain.view.state.doc.nodeAt(5)!.marks).toEqual([])
  // Only the removal is undone, so the mark from the first press is back.
  press(plain, "Ctrl+z")
  expect(plain.view.state.doc.nodeAt(5)!.marks).toHaveLength(1)
})

test("no rule applies while characters are being composed", () => {
  // The action accepts every key, so a false below can only come from the plugin's own check. Each
  // of the three signs of composing has to suffice alone.
  const keys = keyPlugin(() => true)
  const taken = (more: object, composing = false) =>
    keys.props.handleKeyDown?.call(keys, { composing } as EditorView, keyEvent("Enter", more))
  expect([taken({ isComposing: true }), taken({ keyCode: 229 }), taken({}, true)]).toEqual([
    false,
    false,
    false,
  ])
  expect(taken({})).toBe(true)
})

test.each([
  ["ArrowUp", "b0"],
  ["ArrowDown", "b2"],
])("%s leads out of a tab with one line", (key, id) => {
  const editor = new FakeEditor("above\n|\nbelow")
  const blocks = [tabsSpec(["Tab"])]
  const { tree, select } = dispatch({ type: "insertMedia", id: "b1", blocks })
  const [tab = ""] = childrenOf(tree, select!.head)
  const pane = tabPaneKey("main", select!.head)
  // The tab is a pane of its own whose scope is the tab, so the arrows have to cross from this
  // pane into "main".
  setPane(pane, { objectId: "note", scope: tab })
  setEditing({ id: childrenOf(tree, tab)[0]!, caret: "start", pane })
  editor.mount()
  press(editor, key)
  expect(outlineStore.getState().editing).toMatchObject({ id, pane: "main" })
})

test("the bare events that the editor makes up for phones are keys too", () => {
  const editor = new FakeEditor("a|b")
  // The event has no modifier flags and no getModifierState, and reading the key must cope with
  // that.
  const event = { key: "Enter", code: "Enter", keyCode: 13, isTrusted: false }
  expect(runBlockKey(editor.id, editor.view, event as KeyboardEvent)).toBe(true)
  expect(editor.draw()).toBe("a\n|b")
})

test("a character that takes AltGr to type is no shortcut", () => {
  // With this code, Ctrl and Alt would be the shortcut that turns a heading into text. Only the
  // held AltGraph tells the two apart.
  const event = (key: string) => keyEvent(`Ctrl+Alt+AltGraph+${key}`, { code: "Digit0" })
  const editor = new FakeEditor("h2: 给|")
  expect(runBlockKey(editor.id, editor.view, event("}"))).toBe(false)
  expect(editor.draw()).toBe("h2: 给|")
  expect(runBlockKey(editor.id, editor.view, event("@"))).toBe(false)
  expect(runLinkKey(editor.id, editor.view, event("@"))).toBe(true)
  expect(editor.draw()).toBe("h2: 给@|")
  // The heading's one letter takes positions 1 to 2, so the "@" written by runLinkKey stands from
  // 2 to 3.
  expect(formatToolbarStore.getState()).toMatchObject({ mode: "mention", from: 2, to: 3 })
})

test("commands of the outline get the block with its caret", () => {
  const run = vi.fn(() => true)
  setOutlineCommands(run)
  press(new FakeEditor("one\ntw|o"), "Ctrl+ArrowUp", "Alt+Shift+ArrowDown", "Ctrl+Alt+.")
  // The caret counts from the start of the text, one less than the editor's position. The mock
  // changes nothing, so all three commands get the same target.
  const target = { id: "b1", caret: 2 }
  expect(run.mock.calls).toEqual([
    ["collapse", "main", target],
    ["moveDown", "main", target],
    ["zoomIn", "main", target],
  ])
})

test("a key whose action fails is still done with", () => {
  const log = vi.spyOn(console, "error").mockImplementation(() => {})
  setOutlineCommands(() => {
    throw new Error("broken")
  })
  // The key counts as taken although the command threw, so the browser doesn't act on it as well.
  expect(press(new FakeEditor("a|"), "Ctrl+ArrowUp")).toEqual([true])
  expect(log).toHaveBeenCalledOnce()
  log.mockRestore()
})
