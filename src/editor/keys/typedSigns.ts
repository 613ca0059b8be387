/**
 * A typed sign at the start of a line becomes what it stands for. One undo directly behind it brings the sign
 * and its blank back, and they then stay text.
 */
import { typedKind } from "#model/blocks/blockKinds.ts"
import { resolveCodeLanguage } from "#model/blocks/codeLanguages.ts"
import { isListNumber, listNumber } from "#model/blocks/listNumbers.ts"
import type { UndoStep } from "#model/store/outlineState.ts"
import {
  dispatch,
  dispatchAndFocus,
  historyGroup,
  outlineStore,
} from "#model/store/outlineStore.ts"
import { contentBetween, textBefore, textEnd } from "../surface/editorText.ts"
import { isOutline, type KeyPress } from "./keyPress.ts"

/** The last change of a block by a typed sign. An undone one isn't made again. */
let lastConversion: { readonly id: string; readonly changes: UndoStep["changes"] } | undefined

const isConversionUndone = (): boolean => {
  const undone = outlineStore.getState().redoStack.at(-1)
  return undone !== undefined && undone.changes === lastConversion?.changes
}

/** Changes the block as a step of its own, so that an undo restores the text as it was typed. */
const convert = (id: string, change: () => void): void => {
  historyGroup(change)
  const step = outlineStore.getState().undoStack.at(-1)
  lastConversion = step && { id, changes: step.changes }
}

/** Turns Markdown at the start of a block into its kind. */
export const applyPrefix = (press: KeyPress): boolean => {
  const { id, view, state, isCaret } = press
  const sign = textBefore(state)
  const kind = isCaret ? typedKind(sign) : null
  const content = contentBetween(state, state.selection.from, textEnd(state.doc))
  const isKept = kind === "numbered" && !beginsList(press, sign)
  // Behind the sign of the line, another one belongs to the text: "1. 5. 2026".
  if (press.kind === kind && lastConversion?.id === id) return false
  if (!kind || (isKept && press.kind !== "numbered")) return false
  view.dispatch(state.tr.insertText(" "))
  // Whoever writes another number in a list means that one, and not both.
  if (isKept) convert(id, () => dispatch({ type: "setKind", ids: [id], kind: null }))
  else convert(id, () => dispatchAndFocus({ type: "applyMarkdownKind", id, kind, content }))
  return true
}

/**
 * Whether a typed number becomes that of the line. Headings, to-dos and list items can begin with one. In an
 * outline, an item looks like any other line.
 */
const beginsList = (press: KeyPress, sign: string): boolean => {
  const { id, kind, pane } = press
  const isLine = !kind || kind === "numbered" || (kind === "bullet" && isOutline(press))
  return isLine && isListNumber(sign, listNumber(pane.tree, id))
}

/**
 * Takes one blank directly behind a sign that has changed the block already, and one Enter behind that of a divider,
 * which has made the next line. They would begin the text, or leave an empty line.
 */
export const endSign = ({ id, key, atStart }: KeyPress): boolean => {
  const newest = outlineStore.getState().undoStack.at(-1)
  const isBehind = atStart && newest !== undefined && newest.changes === lastConversion?.changes
  if (!isBehind || (key === "Enter" && id === lastConversion?.id)) return false
  lastConversion = undefined
  return true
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
  convert(id, () =>
    dispatchAndFocus({ type: "applyMarkdownKind", id, kind: "code", content: [], props }),
  )
  return true
}

/** Makes a divider of "---" and "* * *", whose first sign has made the line an item. */
export const makeDivider = ({ id, kind, key, view, state }: KeyPress): boolean => {
  const isItem = kind === "bullet" && lastConversion?.id === id
  if (textBefore(state) + key !== (isItem ? `${key} ${key}` : "---")) return false
  view.dispatch(state.tr.insertText(key))
  convert(id, () => dispatchAndFocus({ type: "makeDivider", id }))
  return true
}
