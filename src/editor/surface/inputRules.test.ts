/*
 * Types strings into a one-block document character by character and checks what the input rules
 * make of them. `typeText` passes characters to the plugin's `handleTextInput` over a small object
 * in place of a real view, then reads the document back as inline content. `drawn` writes that
 * content as a string such as `<bo: text>`, so that a table row can state marks and their extent.
 * The last test compares the content itself, since code must stay one unmarked text.
 */
import { EditorState, type Transaction } from "prosemirror-state"
import type { EditorView } from "prosemirror-view"
import { beforeAll, expect, test } from "vitest"
import { loadBareAddresses } from "#exchange/markdown/bareAddresses.ts"
import type { InlineContent, InlineNode } from "#model/content/inlineContent.ts"
import { contentToEditorDoc, editorDocToContent, editorSchema } from "../content/schema.ts"
import { inputRules } from "./inputRules.ts"

beforeAll(loadBareAddresses)

/** Types a text into a block, key by key. "◆" is a link to a note. */
const typeText = (text: string, kind?: string): InlineContent => {
  // The handler and the conversion use only `state`, `composing` and `dispatch`. `dispatch` must
  // replace `state` at once, because the handler sends the plain text first and then converts what
  // it finds in the new state.
  const view = {
    state: EditorState.create({
      doc: editorSchema.nodeFromJSON(contentToEditorDoc([], kind)),
    }),
    composing: false,
    dispatch: (change: Transaction) => {
      view.state = view.state.apply(change)
    },
  }
  const { handleTextInput } = inputRules.props
  for (const character of text) {
    const { from, to } = view.state.selection
    // Builds a new transaction on every call: the handler tries the rules on one, which changes
    // it, and dispatches another with the bare text.
    const typed = () => view.state.tr.insertText(character)
    const given = view as unknown as EditorView
    if (character === "◆") {
      const chip = editorSchema.nodes.wikiLink.create({ id: "foo" })
      view.dispatch(view.state.tr.replaceSelectionWith(chip))
    } else if (!handleTextInput!.call(inputRules, given, from, to, character, typed)) {
      // False from the handler means that it dispatched nothing, so the character is inserted
      // here, as the editor would do by itself.
      view.dispatch(typed())
    }
  }
  return editorDocToContent(view.state.doc.toJSON())
}

const drawn = (node: InlineNode): string => {
  const text = node.type === "text" ? node.text : "◆"
  const marks = (node.marks ?? []).map(mark =>
    mark.type === "link" ? mark.attrs.href : mark.type.slice(0, 2),
  )
  return marks.length ? `<${marks.join(" ")}: ${text}>` : text
}

// In the first row nothing happens at the first closing asterisk: the italic pattern would have to
// open at an asterisk that follows another one. The second closing asterisk completes the bold
// pattern.
test.each([
  ["这是**重点**了", "这是<bo: 重点>了"],
  ["a *b* ~~c~~ ==d== `e` f", "a <it: b> <st: c> <hi: d> <co: e> f"],
  ["**a ◆ b**c", "<bo: a ><bo: ◆><bo:  b>c"],
  ["2 * 3 * 4 ** 5", "2 * 3 * 4 ** 5"],
  ["60cm*40cm*3, 姓名*，电话*，2**3, 2**4", "60cm*40cm*3, 姓名*，电话*，2**3, 2**4"],
  ["Autor*innen, ein*e Leser*in, tod*s l*s", "Autor*innen, ein*e Leser*in, tod*s l*s"],
  ["Wie geht`s? f**k s**t", "Wie geht`s? f**k s**t"],
  ["Wie geht`s **dir**, `a **b**", "Wie geht`s <bo: dir>, `a **b**"],
  ["Ich hab`s: `a b`, 用`a b`吧", "Ich hab`s: <co: a b>, 用<co: a b>吧"],
  ["un*glaub*lich", "un<it: glaub>lich"],
  ["牛奶*2，鸡蛋*3，3月**15日**", "牛奶*2，鸡蛋*3，3月<bo: 15日>"],
  ["现价99~~199~~元，~~9~~，2**10=1024", "现价99<st: 199>元，<st: 9>，2**10=1024"],
  ["\\*a* \\`b`", "\\*a* \\`b`"],
  ["`a*b*c` `x==y==z`", "<co: a*b*c> <co: x==y==z>"],
  ["$x^*$ and $y^*$, $a*b*c$, $5 *d*", "$x^*$ and $y^*$, $a*b*c$, $5 <it: d>"],
  ["$X^{**}$ and $Y_{1**}$, $Z^**$", "$X^{**}$ and $Y_{1**}$, $Z^**$"],
  ["变量$a是**重要**的，set $b to `$c`", "变量$a是<bo: 重要>的，set $b to <co: $c>"],
])("emphasis is written with its delimiters: %s", (typed, expected) => {
  expect(typeText(typed).map(drawn).join("")).toBe(expected)
})

const href = "https://e.com/a"

test.each([
  [`[a ◆ **b**](${href})!`, `<${href}: a >◆<${href}:  ><${href} bo: b>!`],
  ["[a](example.com) b", "<http://example.com: a> b"],
  [`![a](${href}) \\[b](${href}) \`[c](${href})`, undefined],
  ["list[0](x) and [a](javascript:alert(1))", undefined],
  [`see ${href} now`, `see <${href}: ${href}> now`],
  [`So geht\`s: ${href} [a](${href})`, `So geht\`s: <${href}: ${href}> <${href}: a>`],
  [`见${href}。好`, `见<${href}: ${href}>。好`],
  [`(“${href}”) b`, `(“<${href}: ${href}>”) b`],
  [`(see ${href}.) ${href}… b`, `(see <${href}: ${href}>.) <${href}: ${href}>… b`],
  ["write to a@b.com, or not", "write to a@b.com, or not"],
  ["write to a@b.com or not", "write to <mailto:a@b.com: a@b.com> or not"],
  ["the file main.py is `https://e.com now", undefined],
])("a link is written as Markdown or as its address: %s", (typed, expected = typed) => {
  expect(typeText(typed).map(drawn).join("")).toBe(expected)
})

test("code stays as it is typed", () => {
  const code = `**a** [b](${href}) ${href} \`c\``
  expect(typeText(code, "code")).toEqual([{ type: "text", text: code }])
})
