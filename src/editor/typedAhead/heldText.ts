/**
 * What is typed and pasted into the invisible field until its line is there. A paste is kept whole, with all
 * its formats and files. In the field's text a sign stands for it, which keeps its place between the letters
 * and can be deleted like one.
 */
import type { EditorView } from "prosemirror-view"
import { copyOfClipboard } from "#shared/lib/copyOfClipboard.ts"
import { makeHiddenField } from "#shared/lib/hiddenField.ts"
import { pasteData, typeText } from "./typedKeys.ts"

export interface HeldText {
  readonly text: string
  readonly pastes?: readonly DataTransfer[]
}

/** Browsers show nothing for these characters, and nobody types them. */
const firstSign = 0xe0200
const signs = /([\u{e0200}-\u{e0fff}])/u

/** The field is made by a script of its own, so that only the element can hold this. */
interface HoldingField extends HTMLTextAreaElement {
  heldPastes?: readonly DataTransfer[]
}

/** Pastes into the field, which must have the focus. */
export const holdPaste = (field: HoldingField, data: DataTransfer): void => {
  const { heldPastes = [] } = field
  field.heldPastes = [...heldPastes, copyOfClipboard(data)]
  document.execCommand("insertText", false, String.fromCodePoint(firstSign + heldPastes.length))
}

/** Makes the field. It can begin with a text that was held before. */
export const makeHoldingField = ({ text, pastes = [] }: HeldText = { text: "" }) => {
  const field: HoldingField = makeHiddenField()
  field.value = text
  field.heldPastes = [...pastes]
  field.addEventListener("paste", event => {
    if (!event.clipboardData) return
    event.preventDefault()
    holdPaste(field, event.clipboardData)
  })
  return field
}

export const heldIn = ({ value, heldPastes }: HoldingField): HeldText => ({
  text: value,
  ...(heldPastes?.length && { pastes: heldPastes }),
})

/** As plain data, for the next page. Files can't be stored. */
export interface StoredHeldText {
  readonly text: string
  readonly pastes?: readonly Readonly<Record<string, string>>[]
}

export const toStored = ({ text, pastes }: HeldText): StoredHeldText => ({
  text,
  ...(pastes && {
    pastes: pastes.map(paste =>
      Object.fromEntries(
        paste.types.filter(type => type !== "Files").map(type => [type, paste.getData(type)]),
      ),
    ),
  }),
})

export const fromStored = ({ text, pastes = [] }: StoredHeldText): HeldText => ({
  text,
  pastes: pastes.map(data => {
    const paste = new DataTransfer()
    for (const [type, value] of Object.entries(data)) paste.setData(type, value)
    return paste
  }),
})

/** The typed texts and the pastes in their order. */
export const partsOf = ({ text, pastes = [] }: HeldText): readonly (string | DataTransfer)[] =>
  text.split(signs).flatMap((part, index) => {
    // Every second part is a sign.
    const held = index % 2 ? pastes[part.codePointAt(0)! - firstSign] : part
    return held || []
  })

export const plainTextOfPaste = (paste: DataTransfer): string =>
  paste.getData("text/plain").replace(/\r\n?/g, "\n")

export const plainTextOfHeld = (held: HeldText): string =>
  partsOf(held)
    .map(part => (typeof part === "string" ? part : plainTextOfPaste(part)))
    .join("")

/** Types and pastes the text in the editor, as its writer would have done there. */
export const writeHeld = (view: EditorView, held: HeldText): void => {
  for (const part of partsOf(held)) {
    if (typeof part === "string") typeText(view, part)
    else pasteData(view, part)
  }
}
