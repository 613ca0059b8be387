// @vitest-environment happy-dom
import { afterEach, beforeAll, beforeEach, expect, test } from "vitest"
import { treeFromSpecs } from "#model/blocks/blockSpecs.ts"
import { contentPlainText } from "#model/content/contentText.ts"
import { newTableCells, tableCellsOf } from "#model/kinds/table.ts"
import { classIds } from "#model/objects/builtinClasses.ts"
import { newObjectRecord } from "#model/store/newObject.ts"
import { findBlock, initialOutlineState } from "#model/store/outlineState.ts"
import { outlineStore, setPane, setTree, upsertObject } from "#model/store/outlineStore.ts"
import { undo } from "#model/store/undo.ts"
import { fakeClipboard } from "../../../harness/fakeClipboard.ts"
import { FakeEditor } from "../../../harness/fakeEditor.ts"
import { blocksFlavor, issueCutToken } from "../content/blockClipboard.ts"
import { closeSuggestions, linkPasteMenuState } from "../menus/suggestState.ts"
import { handleMultilineInput, loadPaste } from "./paste.ts"
import { pastePlain } from "./pastedText.ts"
import { pasteCells, pasteIntoBlock } from "./pasteIntoBlock.ts"

// The keyboard test below looks at the text as soon as handleMultilineInput returns, so the
// loading must be done before any test starts.
beforeAll(loadPaste)

// The state of the link menu lives outside the outline store, so the reset before each test
// doesn't reach it.
afterEach(closeSuggestions)

/**
 * Flavors in `more` come last and so add to the text and HTML or replace them. The result of
 * pasteIntoBlock is dropped: where it leaves the work to the editor, nobody does it here, and the
 * drawing shows the text unpasted.
 */
const paste = (editor: FakeEditor, text: string, html = "", more = {}): string => {
  const clipboard = fakeClipboard({ "text/plain": text, "text/html": html, ...more })
  pasteIntoBlock(editor.id, editor.view, clipboard)
  return editor.draw()
}

/**
 * In the drawings, | is the caret and «» a selection, \n begins another block, ⏎ is a break inside
 * one, and a word with a colon in front names the kind. Without `html`, the clipboard holds an
 * empty one.
 */
type Case = readonly [what: string, before: string, text: string, after: string, html?: string]

/**
 * The numbered cases hang on numberAtCaret. Below "numbered: a", an empty plain line would show 2,
 * so "2. b" goes on with the list and "1. b" stays text. If that empty line is numbered itself, a
 * text that doesn't start with "2." is read with 1 as its first number, so "1. b" becomes an item
 * too. With text before the caret there is no number at all, and "a |" takes "1. b" as words.
 */
const cases: readonly Case[] = [
  ["text replaces the selection", "say «world» now", "hello", "say hello| now"],
  ["an address links the selection", "«a»", "https://e.com\n", "[a](https://e.com)|"],
  ["so does that of a picture", "a «b» c", "https://e.com/a.png", "a [b](https://e.com/a.png)| c"],
  ["so does a bare one", "«a»", "e.com", "[a](http://e.com)|"],
  ["an address in a text doesn't", "«a»", "at https://e.com", "at [https://e.com](https://e.com)|"],
  ["links to notes stay", "«a[[x]]»", "https://e.com", "[a](https://e.com)[[x]]|"],
  ["scripts are text", "«a»", "javascript:alert(1)", "javascript:alert(1)|"],
  ["paths link to files", "|", "C:\\a b.txt", "[C:\\a b.txt](file:///C:/a%20b.txt)|"],
  ["a quote takes in lines", "quote: a|d", "b\n\n- c", "quote: ab⏎c|d"],
  ["with the bullets of a PDF", "quote: a|d", "• b\n• c\n", "quote: a• b⏎• c|d"],
  ["dates are text", "|", "12. May: a\n13. May: b", "12. May: a\n13. May: b|"],
  ["so are years", "|", "1990. 年条约\n- b", "1990. 年条约\nb|"],
  ["a heading keeps its number", "|", "## 1. Offer\n1. a", "h2: 1. Offer\nnumbered: a|"],
  ["a list counts", "|", "1. a\n2. b", "numbered: a\nnumbered: b|"],
  ["and goes on", "numbered: a\n|", "2. b\n3. c", "numbered: a\nnumbered: b\nnumbered: c|"],
  ["but not another one", "numbered: a\n|", "1. b\n2. c", "numbered: a\n1. b\n2. c|"],
  [
    "unless it is asked to",
    "numbered: a\nnumbered: |",
    "1. b\n2. c",
    "numbered: a\nnumbered: b\nnumbered: c|",
  ],
  ["as by one line", "numbered: a\nnumbered: |", "2. b", "numbered: a\nnumbered: b|"],
  ["a number in a text stays", "a |", "1. b\n2. c", "a 1. b\n2. c|"],
  [
    "a page's list that begins later keeps its numbers",
    "|",
    "Mai: a\nMai: b",
    "12. Mai: a\n13. Mai: b|",
    '<ol start="12"><li>Mai: a</li><li>Mai: b</li></ol>',
  ],
  [
    "also if it has one item",
    "|",
    "Mai: a",
    "12. Mai: a|",
    '<ol start="12"><li><b></b>Mai: a</li></ol>',
  ],
  ["list items become blocks", "ab|cd", "- 1\n- 2", "ab1\n2|cd"],
  ["so do lines", "a«b»c", "1\n2", "a1\n2|c"],
  ["a formula becomes one line", "a\n|", "$$\nx\n+ 1\n$$", "a\n$$x + 1$$|"],
  ["code isn't read", "ab|cd", "```js\na*b*c\n[[x]]\n```", "ab\ncode: a*b*c⏎[[x]]\n|cd"],
  ["nor what goes into code", "code: a|b", "*1*\r\n2\r- 3", "code: a*1*⏎2⏎- 3|b"],
  ["brackets of a script are text", "|", "if [[ -f .env ]]; then", "if [[ -f .env ]]; then|"],
  ["so are those of a program", "|", "array([[1, 2]]) x[[i]]", "array([[1, 2]]) x[[i]]|"],
  ["and in a statement", "|", "[[nodiscard]] int f();", "[[nodiscard]] int f();|"],
  [
    "and where names get a value",
    "|",
    "m = [[a, b]] = [[row, col]]",
    "m = [[a, b]] = [[row, col]]|",
  ],
  ["files and signs are no titles", "|", "![[a.png]] [[...]] [[$i]]", "![[a.png]] [[...]] [[$i]]|"],
  ["and for letters of a kind", "|", "[[:digit:]]", "[[:digit:]]|"],
  ["links by title are found", "a |", "see [[Foo]] #Foo", "a see [[foo]] #Foo|"],
  [
    "links to notes come along",
    "a|",
    "Foo",
    "a[[foo]]|",
    '<a href="#/x" data-wiki-link="foo">Foo</a>',
  ],
  [
    "text of the editor is no Markdown",
    "«a»",
    "2024. b\n# c #d\n2*3*4 [[1, 2], [3]] [[计划|e]]",
    "2024. b⏎# c #d⏎2*3*4 [[1, 2], [3]] [[plan]]|",
    '<p data-copied-text="">2024. b<br># c #d<br>2*3*4 [[1, 2], [3]] <span data-wiki-link="plan" data-wiki-label="e">e</span></p>',
  ],
  ["paragraphs are blocks", "|", "a\n\n- b", "a\nb|", "<p>a</p><ul><li><p>b</p></li></ul>"],
  [
    "a number is no tag",
    "|",
    "see #1",
    "[see](https://e.com) #1|",
    '<a href="https://e.com">see</a> #1',
  ],
  [
    "each line of a paragraph is a line, with its links",
    "a|b",
    "c\nd\ne",
    "ac\n[d](https://e.com/d)\n[e](https://e.com/e)|b",
    '<p>c<br><a href="https://e.com/d">d</a><br><a href="https://e.com/e">e</a></p>',
  ],
  [
    "so is each line of a post",
    "a|",
    "1. c\n   d",
    "a1. [c](https://e.com)\n   d|",
    '<div style="white-space: pre-wrap;">1. <a href="https://e.com">c</a>\n   d</div>',
  ],
  ["a page's line ends without a new one", "a|b", "c", "ac|b", "<div>c<br></div>"],
  [
    "nor does one with a link",
    "a|b",
    "c",
    "a[c](https://e.com)|b",
    '<p><a href="https://e.com">c</a><br></p>',
  ],
  [
    "nor does a line of code",
    "a|b",
    "c\n",
    "ac|b",
    '<pre data-copied-text=""><code>c\n</code></pre>',
  ],
  [
    "a cell of a spreadsheet keeps its link",
    "a|",
    "b\r\n",
    "a[b](https://e.com)|",
    '<table>\r\n <tr>\r\n  <td><a href="https://e.com">b</a></td>\r\n </tr>\r\n</table>',
  ],
  [
    "words on buttons are words",
    "|",
    "Press Save.",
    "Press Save.|",
    "Press <button>Save</button>.",
  ],
  [
    "parts of a page stay apart",
    "a|",
    "b c\nd",
    "ab [c](https://e.com)\nd|",
    '<nav style="-webkit-text-stroke-width: 0px;">b <a href="https://e.com">c</a></nav><main>d</main>',
  ],
  [
    "words that only the plain text has stay",
    "a|",
    "b\nAbout b",
    "ab\nAbout b|",
    '<a href="https://e.com">b</a>',
  ],
  [
    "a letter in an archive is text",
    "a|",
    "See https://e.com/b\nBest",
    "aSee [https://e.com/b](https://e.com/b)\nBest|",
    '<pre>See <a href="https://e.com/b">https://e.com/b</a>\nBest</pre>',
  ],
  ["a table leaves a line to go on in", "a|", "1\t2\n3\t4", "a\ntable: 1⏎2⏎3⏎4\n|"],
  [
    "headings and lists stay what they are",
    "|",
    "a\n\nb c\n\nd\ne",
    "h2: a\nb c\nd\n  e|",
    "<h2>a</h2><p>b <b>c</b></p><ul><li>d<ul><li>e</li></ul></li></ul>",
  ],
  [
    "a mail's lines stay as they were typed, with or without a bold word",
    "|",
    "1. a\n- b",
    "1. a\n- b|",
    "<div>1. a</div><div>- b</div>",
  ],
  [
    "pictures of a page come along",
    "a|b",
    "c",
    "ac\nimage:\n|b",
    '<p>c</p><img src="https://e.com/d">',
  ],
  ["chats write formulas with brackets", "a|", "\\(b_n\\)", "a$b_n$|", "<p>\\(b_n\\)</p>"],
  ["a picture stands alone", "a|", "https://e.com/a.webp", "a\nimage: |"],
]

// test.for hands over the whole row as one argument, hence the destructuring; the title still
// takes its first entry.
test.for(cases)("%s", ([, before, text, after, html]) => {
  const editor = new FakeEditor(before)
  // Drawings show a link by the id of its note, so [[Foo]] in a pasted text must come out as
  // [[foo]]. That tells a link that was found from brackets that stayed text.
  upsertObject({ ...newObjectRecord("Foo", classIds.concept), id: "foo" })
  upsertObject({ ...newObjectRecord("计划", classIds.concept), id: "plan" })
  expect(paste(editor, text, html)).toBe(after)
  // Setting up the editor and the notes must leave no step of its own, so the one step is the
  // paste, however many blocks it made.
  expect(outlineStore.getState().undoStack).toHaveLength(1)
  undo()
  // Only the text has to come back. Where undo puts the caret or the selection is left open, so
  // their signs are removed on both sides.
  expect(editor.draw().replace(/[|«»]/g, "")).toBe(before.replace(/[|«»]/g, ""))
})

test("an address in an empty block asks how to be shown", () => {
  // Reading the menu also closes it, so that the next call tells only of the pastes since then. A
  // closed menu gives false.
  const menu = () => {
    const { open, id, src } = linkPasteMenuState.getState()
    closeSuggestions()
    return open && [id, src]
  }
  const address = "https://e.com/a"
  // The address is trimmed before it is checked, and the menu gets it without the blank. toMatch
  // looks for the link as a part of the drawing.
  expect(paste(new FakeEditor("|"), ` ${address}`)).toMatch(`[${address}](${address})|`)
  expect(menu()).toEqual(["b0", address])
  // None of the next three pastes may ask: the first block holds text, the second has a kind, and
  // the third clipboard carries blocks, which win over the address. One look at the menu at the
  // end covers them all.
  paste(new FakeEditor("a|"), address)
  paste(new FakeEditor("todo: |"), address)
  const copied = JSON.stringify({
    version: 1,
    blocks: [{ content: [{ type: "text", text: "b" }] }],
  })
  expect(paste(new FakeEditor("|"), address, "", { [blocksFlavor]: copied })).toBe("b|")
  expect(menu()).toBe(false)
})

// Blocks of the editor are pasted with `areLines` set, unlike those of a page or a plain text. At
// the end of "a" they make a line of their own, and so they do before "c". Only between "a" and
// "c" do they join the text, and the caret stays in b0.
test.each([
  ["a\n|", "a\nb|", "cut"],
  ["a|", "a\nb|", "cut"],
  ["a\n|c", "a\nb|\nc", "cut"],
  ["todo: |", "todo: b|", "cut"],
  ["a|c", "ab|c", "b0"],
])("whole lines stay lines, unless they go into a text: %s", (before, after, edited) => {
  const blocks = [{ id: "cut", content: [{ type: "text", text: "b" }] }]
  // The token names the blocks that were cut. With it the block comes back under its old id, which
  // is why the caret is then found in "cut".
  const flavor = JSON.stringify({ version: 1, blocks, cut: issueCutToken(["cut"]) })
  expect(paste(new FakeEditor(before), "b", "", { [blocksFlavor]: flavor })).toBe(after)
  expect(outlineStore.getState().editing?.id).toBe(edited)
  // So does what was copied.
  const copied = JSON.stringify({ version: 1, blocks: [{ content: blocks[0]!.content }] })
  expect(paste(new FakeEditor(before), "b", "", { [blocksFlavor]: copied })).toBe(after)
})

test("the address of a picture in an empty block becomes the picture", () => {
  // The query behind the ending must not hide that this is a picture.
  const address = "https://e.com/a.webp?x=1"
  expect(paste(new FakeEditor("up\n|"), address)).toBe("up\nimage:\n|")
  // Looks the block up anew at each call, since the one from before the undo would still show the
  // picture.
  const block = () => outlineStore.getState().trees.get("note")!.blocks.get("b1")!
  expect(block().props).toEqual({ src: address })
  undo()
  // The paste makes two changes, first the address as a linked text and then the picture, so an
  // empty block takes two steps back.
  undo()
  expect(block().content).toEqual([])
})

test("text of several lines that a keyboard writes goes in as a paste", () => {
  const write = (editor: FakeEditor, data: string, inputType = "insertText") => {
    // Without `cancelable`, preventDefault would do nothing and defaultPrevented would stay false.
    const event = new InputEvent("beforeinput", { data, inputType, cancelable: true })
    const isTaken = handleMultilineInput(editor.id, editor.view, event)
    return [isTaken, event.defaultPrevented, editor.draw()]
  }
  // The last line end is dropped in a text, but kept in code, as the next check shows. A line end
  // alone and a drop are left to the editor.
  expect(write(new FakeEditor("a|b"), "1\n2\n")).toEqual([true, true, "a1\n2|b"])
  expect(write(new FakeEditor("code: a|b"), "1\n")).toEqual([true, true, "code: a1⏎|b"])
  expect(write(new FakeEditor("a|b"), "\n")).toEqual([false, false, "a|b"])
  expect(write(new FakeEditor("a|b"), "1\n2", "insertFromDrop")).toEqual([false, false, "a|b"])
})

// Holds for the tests above as well, since hooks at the top level run for the whole file. The undo
// steps of one test would otherwise count in the next.
beforeEach(() => {
  outlineStore.setState(initialOutlineState)
  const props = { cells: newTableCells }
  setTree("note", treeFromSpecs([{ id: "t", kind: "table", content: [], props }], 0))
  setPane("main", { objectId: "note", scope: null })
})

/**
 * Here | stands between cells and isn't the caret: the new table with two rows of two empty cells
 * gives "|\n|".
 */
const drawn = (): string => {
  const cells = tableCellsOf(findBlock(outlineStore.getState().trees, "t")?.block) ?? []
  return cells.map(row => row.map(contentPlainText).join("|")).join("\n")
}

/**
 * Blanks part the cells, so "1 2" is a row of two, and no cell can hold a blank itself.
 */
const table = (...rows: string[]): string =>
  `<table>${rows.map(row => `<tr><td>${row.split(" ").join("</td><td>")}</td></tr>`).join("")}</table>`

// Two rows of two, pasted at [1, 1], end at [1 + 2 - 1, 1 + 2 - 1] = [2, 2], so the table grows to
// three by three. The style element has to go before the text of the table is compared with that
// of the page, or its rules would count as other text.
test.each([
  [
    "rows of a spreadsheet",
    "1\t2\n3\t4\n",
    `<style>td {}</style>${table("1 2", "3 4")}`,
    "||\n|1|2\n|3|4",
    [2, 2],
  ],
  ["a single row", "1\t2\n", table("1 2"), "||\n|1|2", [1, 2]],
  ["a column", "1\n2\n", table("1", "2"), "|\n|1\n|2", [2, 1]],
  ["plain text with tabs", "1\t*2*\r\n3\t4", "", "||\n|1|*2*\n|3|4", [2, 2]],
])("%s fills the cells from the caret's on", (_what, text, html, after, last) => {
  const clipboard = fakeClipboard({ "text/plain": text, "text/html": html })
  expect(pasteCells("t", [1, 1], clipboard)).toBe(true)
  expect(drawn()).toBe(after)
  expect(outlineStore.getState().editing).toMatchObject({ id: "t", cell: last })
})

// In the last row, the page reads "see12" and its table "12", so the HTML gives no cells, and the
// plain text has a line besides the rows. On false, pasteIntoBlock goes on and pastes into the
// cell as text.
test.each([
  ["one cell", "1", table("1")],
  ["lines", "1\n2", ""],
  ["a list item", "•\tBuy milk", ""],
  ["a list", "1.\tBuy milk\n2.\tCall Tom", ""],
  ["one line with a tab", "Name:\tAnna", ""],
  ["a table in a text", "see\n1\t2", `<p>see</p>${table("1 2")}`],
])("%s is text for the one cell", (_what, text, html) => {
  expect(pasteCells("t", [0, 0], fakeClipboard({ "text/plain": text, "text/html": html }))).toBe(
    false,
  )
  expect(drawn()).toBe("|\n|")
})

// Only the first row makes blocks: its empty line is left out, and its signs stay. An address has
// no line end and goes in unlinked, while quotes and code keep their lines together.
test.each([
  ["a|d", "# b\n\n- *c*\n", "a# b\n- *c*|d"],
  ["a«b»", "https://e.com", "ahttps://e.com|"],
  ["quote: a|", "b\nc", "quote: ab⏎c|"],
  ["code: a|", "b\nc", "code: ab⏎c|"],
])("without formats, a paste is the text as it is: %j, %j", (before, text, after) => {
  const editor = new FakeEditor(before)
  pastePlain(editor.id, editor.view, fakeClipboard({ "text/plain": text }))
  expect(editor.draw()).toBe(after)
})
