/**
 * What is typed and pasted into the invisible field until its line is there. A paste is kept whole, with all
 * its formats and files, and so is a key such as Ctrl+B. In the field's text a sign stands for each of them,
 * which keeps its place between the letters and can be deleted like one.
 */
import type { EditorView } from "prosemirror-view"
import { copyOfClipboard } from "#shared/lib/copyOfClipboard.ts"
import { makeHiddenField } from "#shared/lib/hiddenField.ts"
import { pasteData, playKey, typeText } from "./typedKeys.ts"

type Piece = DataTransfer | KeyboardEvent

export interface HeldText {
  readonly text: string
  /** What the signs stand for. */
  readonly pieces?: readonly Piece[]
}

/** Browsers show nothing for these characters, and nobody types them. */
const firstSign = 0xe0200
const signs = /([\u{e0200}-\u{e0fff}])/u

/** The field is made by a script of its own, so that only the element can hold this. */
interface HoldingField extends HTMLTextAreaElement {
  heldPieces?: HeldText["pieces"]
}

/** Puts a key or a copied paste into the field, which must have the focus. */
export const holdPiece = (field: HoldingField, piece: Piece): void => {
  const { heldPieces = [] } = field
  field.heldPieces = [...heldPieces, piece]
  document.execCommand("insertText", false, String.fromCodePoint(firstSign + heldPieces.length))
}

export const holdPaste = (field: HoldingField, data: DataTransfer): void =>
  holdPiece(field, copyOfClipboard(data))

export const makeHoldingField = (): HTMLTextAreaElement => {
  const field: HoldingField = makeHiddenField()
  field.addEventListener("paste", event => {
    if (!event.clipboardData) return
    event.preventDefault()
    holdPaste(field, event.clipboardData)
  })
  return field
}

export const heldIn = ({ value, heldPieces = [] }: HoldingField): HeldText => ({
  text: value,
  pieces: heldPieces,
})

/** The typed texts, the pastes and the keys in their order. */
const partsOf = ({ text, pieces = [] }: HeldText): readonly (string | Piece)[] =>
  text.split(signs).flatMap((part, index) => {
    // Every second part is a sign.
    const held = index % 2 ? pieces[part.codePointAt(0)! - firstSign] : part
    return held || []
  })

/** What is left of the text where no editor takes it over. */
export const plainTextOfHeld = (held: HeldText): string =>
  partsOf(held)
    .map(part => {
      if (typeof part === "string") return part
      return part instanceof Event ? "" : part.getData("text/plain").replace(/\r\n?/g, "\n")
    })
    .join("")

export const filesOfHeld = (held: HeldText): readonly File[] =>
  partsOf(held).flatMap(part =>
    typeof part === "string" || part instanceof Event ? [] : [...part.files],
  )

/** Types and pastes the text in the editor, as its writer would have done there. */
export const writeHeld = (view: EditorView, held: HeldText): void => {
  for (const part of partsOf(held)) {
    if (typeof part === "string") typeText(view, part)
    else if (part instanceof Event) playKey(view, part)
    else pasteData(view, part)
  }
}
