/** The field for one alias, which is held against all names while one types. */
import { useEffect, useRef, useState } from "react"
import { translate } from "#model/i18n/translate.ts"
import type { TitleConflict } from "#model/titles/titleConflicts.ts"
import { isComposingKey } from "#shared/lib/keyLayers.ts"
import { NameConflicts } from "./NameConflicts.tsx"

interface AliasInputProps {
  readonly objectId: string
  readonly initial: string
  /** Null when the edit was given up. Answers whether the edit is over. */
  readonly onFinish: (text: string | null, byKey: boolean) => Promise<boolean>
  readonly validate: (text: string) => readonly TitleConflict[]
  /** Found only when it was to be saved. */
  readonly rejected: readonly TitleConflict[]
  readonly onEdit: () => void
}

let isPointerDown = false

/** Leaving the field by pressing a button must not take that button away before it is let go. */
const whenPointerIsUp = (run: () => void): void => {
  if (!isPointerDown) {
    run()
    return
  }
  const later = () => {
    window.removeEventListener("pointerup", later, true)
    window.removeEventListener("pointercancel", later, true)
    setTimeout(run)
  }
  window.addEventListener("pointerup", later, true)
  window.addEventListener("pointercancel", later, true)
}

const usePointerWatch = () =>
  useEffect(() => {
    const set = (isDown: boolean) => () => {
      isPointerDown = isDown
    }
    const listening = new AbortController()
    const options = { capture: true, signal: listening.signal }
    window.addEventListener("pointerdown", set(true), options)
    for (const type of ["pointerup", "pointercancel"]) {
      window.addEventListener(type, set(false), options)
    }
    return () => {
      listening.abort()
      isPointerDown = false
    }
  }, [])

export const AliasInput = ({
  objectId,
  initial,
  onFinish,
  validate,
  rejected,
  onEdit,
}: AliasInputProps) => {
  const [text, setText] = useState(initial)
  const [isComposing, setComposing] = useState(false)
  const latest = useRef({ text, onFinish })
  latest.current = { text, onFinish }
  /** A text that waits for the pointer, or is being saved, isn't saved a second time. */
  const state = useRef<"open" | "waiting" | "saving" | "over">("open")
  const field = useRef<HTMLInputElement>(null)
  usePointerWatch()

  const finish = async (result: string | null, byKey = false) => {
    if (state.current === "saving" || state.current === "over") return
    state.current = "saving"
    state.current = (await latest.current.onFinish(result, byKey)) ? "over" : "open"
    const isNear = field.current?.closest("[data-aliases]")?.contains(document.activeElement)
    if (state.current === "open" && byKey && isNear) field.current?.focus()
    // Somebody typed on while it was being saved, and has left the field since.
    const isLeft = document.activeElement !== field.current
    if (state.current === "open" && isLeft && latest.current.text !== result) finishAfterPress()
  }
  const finishAfterPress = () => {
    if (state.current !== "open") return
    state.current = "waiting"
    whenPointerIsUp(() => {
      if (state.current === "waiting") void finish(latest.current.text)
    })
  }
  useEffect(
    () => () => {
      if (state.current === "waiting") void finish(latest.current.text)
    },
    [],
  )

  const conflicts = isComposing ? [] : validate(text)
  const shown = conflicts.length ? conflicts : rejected
  return (
    <span className="grid min-w-40 flex-1 gap-1">
      <input
        ref={field}
        // biome-ignore lint/a11y/noAutofocus: It appears because somebody wants to type.
        autoFocus
        type="text"
        aria-label={translate("objectHeader.aliases")}
        aria-invalid={shown.length > 0 || undefined}
        placeholder={translate("objectHeader.aliasesSeparatedByCommas")}
        value={text}
        onChange={event => {
          setText(event.target.value)
          onEdit()
        }}
        onCompositionStart={() => setComposing(true)}
        onCompositionEnd={event => {
          setComposing(false)
          latest.current.text = event.currentTarget.value
          if (document.activeElement !== field.current) finishAfterPress()
        }}
        onBlur={() => {
          if (!isComposing) finishAfterPress()
        }}
        onKeyDown={event => {
          if (isComposingKey(event.nativeEvent)) return
          if (event.key !== "Enter" && event.key !== "Escape") return
          event.preventDefault()
          event.stopPropagation()
          void finish(event.key === "Enter" ? text : null, true)
        }}
        className="field-plain"
      />
      {shown.length > 0 && (
        <div className="px-1.5 text-xs text-destructive">
          <NameConflicts conflicts={shown} sourceId={objectId} keepSelf />
        </div>
      )}
    </span>
  )
}
