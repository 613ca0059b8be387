/**
 * While lines are selected, an empty field has the focus. Screen readers read its name, and input methods, dictation
 * and lists of emojis write into it, since they only come where one can write.
 */
import { type InputEvent, useLayoutEffect, useRef, useState } from "react"
import { type OutlineState, resolvePane } from "#model/store/outlineState.ts"
import { outlineStore, resumeWriting } from "#model/store/outlineStore.ts"
import { useOutlineStore } from "#model/store/useOutlineStore.ts"
import { setComposing } from "#shared/lib/hiddenField.ts"
import { hasCoarsePointerOnly } from "#shared/lib/platform.ts"
import { focusSelection, rowElement, scrollToRow } from "./rowElements.ts"
import { labelOfSelected, roleOfSelected } from "./selectedRow.ts"
import { runComposedLetter } from "./selectionKeys.ts"
import { writeComposed } from "./wordOrCommand.ts"

/** A word that an input method is composing. */
interface Composed {
  /** The state before its first letter. */
  readonly lines: OutlineState
  /** The letters that have run as commands: a letter alone is one, and the same letter again. */
  readonly commands: string
  readonly isWord: boolean
}

export const SelectionField = ({ pane }: { readonly pane: string }) => {
  const head = useOutlineStore(({ selection }) =>
    selection?.pane === pane ? selection.head : null,
  )
  // An input method at work keeps its field, whatever the letters do to the lines.
  const [composedAt, setComposedAt] = useState<string | null>(null)
  const id = composedAt ?? head
  return id && <Field key={id} pane={pane} id={id} keep={setComposedAt} />
}

interface FieldProps {
  readonly pane: string
  readonly id: string
  readonly keep: (id: string | null) => void
}

const Field = ({ pane, id, keep }: FieldProps) => {
  const field = useRef<HTMLDivElement>(null)
  const composed = useRef<Composed | null>(null)
  const block = useOutlineStore(state => resolvePane(state, pane)?.tree.blocks.get(id))
  const label = useOutlineStore(() => block && labelOfSelected(block))
  const selection = useOutlineStore(state => state.selection)
  useLayoutEffect(focusSelection, [selection])

  const begin = () => {
    scrollToRow(pane, id)
    const { left = 0, top = 0, width = 0 } = rowElement(pane, id)?.getBoundingClientRect() ?? {}
    // It covers the text of the line, behind the bullet.
    const place = { left: `${left + 40}px`, top: `${top}px`, width: `${width - 40}px` }
    Object.assign(field.current!.style, place)
    composed.current = { lines: outlineStore.getState(), commands: "", isWord: false }
    setComposing(field.current!, true)
    keep(id)
  }
  const take = ({ currentTarget }: InputEvent<HTMLElement>) => {
    const text = currentTarget.textContent
    const word = composed.current
    if (!word) {
      currentTarget.textContent = ""
      writeComposed(text, outlineStore.getState())
    } else if (!/^(?:([a-z])\1*)?$/i.test(text)) {
      composed.current = { ...word, isWord: true }
    } else if (!word.isWord && text.length > word.commands.length) {
      if (runComposedLetter(text.at(-1)!)) composed.current = { ...word, commands: text }
    }
  }
  const end = () => {
    const { lines, commands, isWord } = composed.current!
    const text = field.current!.textContent
    composed.current = null
    field.current!.textContent = ""
    setComposing(field.current!, false)
    if (isWord || (text && text !== commands)) writeComposed(text, lines)
    keep(null)
    // A command may have put the caret into a line.
    resumeWriting()
  }
  return (
    <div
      ref={field}
      data-selection-field=""
      data-pane={pane}
      className="selection-field"
      contentEditable={hasCoarsePointerOnly() ? false : "plaintext-only"}
      suppressContentEditableWarning
      tabIndex={-1}
      // Otherwise the screen reader would use single keys for itself.
      role="application"
      aria-label={label}
      aria-roledescription={block && roleOfSelected(block)}
      // Letters that are pressed are commands. What comes without a key is text.
      onKeyPress={event => event.preventDefault()}
      onCompositionStart={begin}
      onInput={take}
      onCompositionEnd={end}
    />
  )
}
