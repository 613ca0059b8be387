/** The keys in code blocks, whose lines end with newline characters. */
import { dispatch, dispatchAndFocus, historyGroup } from "#model/store/outlineStore.ts"
import { createStateStore } from "#model/store/stateStore.ts"
import type { KeyPress, KeyRule } from "./keyPress.ts"

/** The indentation that the code uses already, taken from its first indented line. */
const indentOf = (text: string): string => (/^(?:\t| {2})/m.exec(text)?.[0] === "\t" ? "\t" : "  ")

/** The code block with a hint how to leave it by keyboard, since Tab doesn't. Shown for a while after Tab. */
export const codeTabHint = createStateStore<{ readonly id: string | null }>({ id: null })

const hintTime = 5000
let hintTimer: ReturnType<typeof setTimeout> | undefined

const showTabHint = (id: string): void => {
  clearTimeout(hintTimer)
  codeTabHint.setState({ id })
  hintTimer = setTimeout(() => codeTabHint.setState({ id: null }), hintTime)
}

const exitCode = ({ id }: KeyPress) => dispatchAndFocus({ type: "exitCode", id })

/** The code and the selected offsets, which are one less than positions in the document. */
const codeOf = ({ state }: KeyPress): { text: string; from: number; to: number } => ({
  text: state.doc.textContent,
  from: state.selection.from - 1,
  to: state.selection.to - 1,
})

const lineStart = (text: string, offset: number): number =>
  // `lastIndexOf` with -1 would still look at the first character.
  offset === 0 ? 0 : text.lastIndexOf("\n", offset - 1) + 1

/** Leaves the code if Enter is pressed in an empty last line. */
const leaveAtEnd = (press: KeyPress): unknown =>
  /\n[ \t]*$/.test(codeOf(press).text) && exitCode(press)

/** Leaves a formula behind the signs that end it in Markdown. */
const endFormula = (press: KeyPress): boolean => {
  const { id, view, state, pane } = press
  const [signs] = /\n[ \t]*\$\$[ \t]*$/.exec(codeOf(press).text) ?? []
  if (!signs || pane.tree.blocks.get(id)?.props?.lang !== "math") return false
  const { to } = state.selection
  historyGroup(() => {
    view.dispatch(state.tr.delete(to - signs.length, to))
    exitCode(press)
  })
  return true
}

/** Begins a new line with the indentation of the present one. */
const breakLine = (press: KeyPress): void => {
  const { text, from } = codeOf(press)
  const [blank] = /^[ \t]*/.exec(text.slice(lineStart(text, from), from))!
  press.view.dispatch(press.state.tr.insertText(`\n${blank}`).scrollIntoView())
}

const insertIndent = ({ id, view, state }: KeyPress): void => {
  view.dispatch(state.tr.insertText(indentOf(state.doc.textContent)).scrollIntoView())
  showTabHint(id)
}

const selectedLineStarts = (press: KeyPress): number[] => {
  const { text, from, to } = codeOf(press)
  const starts: number[] = []
  for (let start = lineStart(text, from); ; ) {
    starts.push(start)
    const end = text.indexOf("\n", start)
    if (end < 0 || end + 1 > to) return starts
    start = end + 1
  }
}

const indentLines = (press: KeyPress): void => {
  const { id, view, state, shift } = press
  const { text } = codeOf(press)
  const change = state.tr
  const indent = indentOf(text)
  // From the last line to the first, so that the remaining offsets stay right.
  for (const start of selectedLineStarts(press).reverse()) {
    const surplus = /^(?:\t| {0,2})/.exec(text.slice(start, start + 2))![0].length
    if (!shift) change.insert(start + 1, state.schema.text(indent))
    else if (surplus) change.delete(start + 1, start + 1 + surplus)
  }
  if (change.docChanged) view.dispatch(change)
  showTabHint(id)
}

/** Turns an empty code block into a line of text. */
const clearEmptyCode = ({ id, atEnd }: KeyPress): void => {
  if (atEnd) dispatch({ type: "setKind", ids: [id], kind: null })
}

export const codeKeyRules: readonly KeyRule[] = [
  { shortcut: "todo", do: exitCode },
  { key: "Enter", held: "none", at: "end", do: leaveAtEnd },
  { key: "Enter", held: "none", at: "end", do: endFormula },
  { key: "Enter", held: "shift", do: breakLine },
  {
    key: "Tab",
    held: "shift",
    do: press => (press.isCaret && !press.shift ? insertIndent : indentLines)(press),
  },
  { key: "Backspace", at: "start", do: clearEmptyCode },
]
