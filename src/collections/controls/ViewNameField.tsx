/*
 * A text field that takes the place of a view's name while it is renamed. Enter and leaving the
 * field hand over the typed name, Escape hands over null, and `finish` lets just the first of
 * these through.
 */
import { useRef } from "react"
import { translate } from "#model/i18n/translate.ts"
import type { DatabaseView } from "#model/views/viewDefinitions.ts"
import { isComposingKey } from "#shared/lib/keyLayers.ts"
import { viewDisplayName } from "../views/viewLabels.tsx"

interface ViewNameFieldProps {
  readonly view: DatabaseView
  /** Null when nothing is to change. */
  readonly onDone: (name: string | null) => void
}

export const ViewNameField = ({ view, onDone }: ViewNameFieldProps) => {
  // Enter or Escape can be followed by a blur when the field goes away. A ref changes at once, so
  // that second call is already stopped.
  const isDone = useRef(false)
  const finish = (name: string | null) => {
    if (isDone.current) return
    isDone.current = true
    // A name of nothing but spaces counts as no change.
    onDone(name?.trim() || null)
  }
  return (
    <input
      // biome-ignore lint/a11y/noAutofocus: It appears because somebody wants to rename the view.
      autoFocus
      type="text"
      aria-label={translate("notesDb.viewName")}
      defaultValue={viewDisplayName(view)}
      onFocus={event => event.target.select()}
      onBlur={event => finish(event.target.value)}
      onKeyDown={event => {
        // Enter may only confirm a word in an input method here.
        if (isComposingKey(event.nativeEvent)) return
        if (event.key === "Enter") finish(event.currentTarget.value)
        if (event.key === "Escape") {
          // Handlers further up would otherwise take the same Escape, too.
          event.stopPropagation()
          finish(null)
        }
      }}
      className="h-7 w-36 flex-none rounded-sm bg-accent px-2 text-sm -outline-offset-2"
    />
  )
}
