/** Signs at the start of a block that change its kind once they are typed. */
import { typedKind } from "#model/blocks/blockKinds.ts"
import { resolveCodeLanguage } from "#model/blocks/codeLanguages.ts"
import { beginsWithDate, isListNumber, listNumber } from "#model/blocks/listNumbers.ts"
import { contentPlainText } from "#model/content/contentText.ts"
import type { InlineContent } from "#model/content/inlineContent.ts"
import type { UndoStep } from "#model/store/outlineState.ts"
import {
  dispatch,
  dispatchAndFocus,
  historyGroup,
  outlineStore,
  setUndoCaret,
} from "#model/store/outlineStore.ts"
import { contentBetween, textBefore, textEnd, textStart } from "../surface/editorText.ts"
import { isOutline, type KeyPress } from "./keyPress.ts"

/** The last change of a block by a typed sign. An undone one isn't made again. */
let lastConversion: UndoStep["changes"] | undefined

const isConversionUndone = (): boolean => {
  const undone = outlineStore.getState().redoStack.at(-1)
  return undone !== undefined && undone.changes === lastConversion
}

/** Changes the block as a step of its own, so that an undo restores the text as it was typed. */
const convert = (change: () => void): void => {
  historyGroup(change)
  lastConversion = outlineStore.getState().undoStack.at(-1)?.changes
}

/** The number that was typed last and became that of its line. */
let typedNumber: { readonly id: string; readonly sign: string } | null = null

/** Turns Markdown at the start of a block into its kind. */
export const applyPrefix = (press: KeyPress): boolean => {
  const { id, view, state, isCaret } = press
  const sign = textBefore(state)
  const kind = isCaret ? typedKind(sign) : null
  const content = contentBetween(state, state.selection.from, textEnd(state.doc))
  const isKept = kind === "numbered" && !beginsList(press, sign, content)
  if (!kind || (isKept && press.kind !== "numbered")) return false
  view.dispatch(state.tr.insertText(" "))
  // Whoever writes another number in a list means that one, and not both.
  if (isKept) convert(() => dispatch({ type: "setKind", ids: [id], kind: null }))
  else convert(() => dispatchAndFocus({ type: "applyMarkdownKind", id, kind, content }))
  if (kind === "numbered" && !isKept) typedNumber = { id, sign }
  return true
}

/** Gives a typed number back to its line, once the next word shows that it was the day of a date. */
export const keepTypedDate = ({ key, id, kind, view, state, isCaret }: KeyPress): boolean => {
  if (!isCaret || kind !== "numbered" || typedNumber?.id !== id) return false
  const blank = key === "Enter" ? "" : " "
  if (!beginsWithDate(textBefore(state) + blank)) return false
  const { sign } = typedNumber
  typedNumber = null
  if (blank) view.dispatch(state.tr.insertText(blank))
  convert(() => {
    const caret = view.state.selection.from - textStart
    view.dispatch(view.state.tr.insertText(`${sign} `, textStart))
    setUndoCaret(caret)
    dispatch({ type: "setKind", ids: [id], kind: null })
  })
  return true
}

/**
 * Whether a typed number becomes that of the line. Headings, to-dos and list items can begin with one. In an
 * outline, an item looks like any other line.
 */
const beginsList = (press: KeyPress, sign: string, content: InlineContent): boolean => {
  const { id, kind, pane } = press
  const isLine = !kind || kind === "numbered" || (kind === "bullet" && isOutline(press))
  return isLine && isListNumber(sign, listNumber(pane.tree, id), contentPlainText(content))
}

/**
 * A blank behind a sign that has changed the block already, as many type one behind "---". It would stand at the
 * start of the text.
 */
export const isNeedlessBlank = ({ atStart }: KeyPress): boolean => {
  const newest = outlineStore.getState().undoStack.at(-1)
  return atStart && newest !== undefined && newest.changes === lastConversion
}

/** The language of a fence, or null for texts such as "···and then". */
const languageOfFence = (text: string): string | null => {
  if (/^\$\$\s*$/.test(text)) return "math"
  const fence = /^(?:```|···)\s*([^`\s\P{ASCII}]*)\s*$/u.exec(text)
  return fence && resolveCodeLanguage(fence[1])
}

/** Makes a code block of a fence. */
export const makeCode = ({ id, state }: KeyPress): boolean => {
  const lang = languageOfFence(textBefore(state))
  if (!lang || isConversionUndone()) return false
  const props = { lang }
  convert(() =>
    dispatchAndFocus({ type: "applyMarkdownKind", id, kind: "code", content: [], props }),
  )
  return true
}

export const makeDivider = ({ id, view, state }: KeyPress): boolean => {
  if (textBefore(state) !== "--") return false
  view.dispatch(state.tr.insertText("-"))
  convert(() => dispatchAndFocus({ type: "makeDivider", id }))
  return true
}
