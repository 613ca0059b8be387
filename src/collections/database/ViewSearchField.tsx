/*
 * Lets the input hold its own text and reports each change to the owner, so typing doesn't wait
 * for the value to come back. A ref remembers the last text that went either way. The effect
 * compares the incoming value with it and writes to the input just when the change came from
 * elsewhere.
 */
import { Search } from "lucide-react"
import { useEffect, useRef } from "react"
import { translate } from "#model/i18n/translate.ts"
import { isComposingKey } from "#shared/lib/keyLayers.ts"

interface ViewSearchFieldProps {
  readonly value: string
  readonly onCommit: (text: string) => void
  /** Called when the empty field loses the focus. */
  readonly onLeave: () => void
}

/** Searches while the user types, but not for a word that an input method is still composing. */
export const ViewSearchField = ({ value, onCommit, onLeave }: ViewSearchFieldProps) => {
  const field = useRef<HTMLInputElement>(null)
  const committed = useRef(value)
  const isComposing = useRef(false)
  const commit = (text: string) => {
    committed.current = text
    onCommit(text)
  }
  useEffect(() => {
    // A value equal to the committed one is the echo of the user's typing. Writing during a
    // composition would disturb the unfinished word.
    if (!field.current || isComposing.current || value === committed.current) return
    committed.current = value
    field.current.value = value
  }, [value])
  return (
    <span className="relative inline-flex items-center">
      <Search aria-hidden className="pointer-events-none absolute start-2 size-3.5 opacity-60" />
      <input
        ref={field}
        // biome-ignore lint/a11y/noAutofocus: It appears because somebody wants to search.
        autoFocus={!value}
        type="text"
        aria-label={translate("notesDb.search")}
        placeholder={translate("notesDb.search")}
        defaultValue={value}
        data-keeps-focus=""
        onCompositionStart={() => {
          isComposing.current = true
        }}
        onCompositionEnd={event => {
          // Cleared before the commit, which sends the finished word in one piece.
          isComposing.current = false
          commit(event.currentTarget.value)
        }}
        onChange={event => {
          if (!isComposing.current) commit(event.target.value)
        }}
        onBlur={event => {
          if (!event.target.value) onLeave()
        }}
        onKeyDown={event => {
          if (event.key !== "Escape" || isComposingKey(event.nativeEvent)) return
          // Keeps Escape from also reaching handlers further up, which might close something
          // around the field.
          event.stopPropagation()
          // The input is uncontrolled, so it must be emptied by hand. The commit marks the empty
          // text as known, and the effect then skips it.
          event.currentTarget.value = ""
          commit("")
          onLeave()
        }}
        className="field h-7.5! w-44! ps-7!"
      />
    </span>
  )
}
