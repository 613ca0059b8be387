import {
  type ChangeEvent,
  type ClipboardEvent,
  type ComponentProps,
  type CompositionEvent,
  type FocusEvent,
  type KeyboardEvent,
  type ReactNode,
  type RefCallback,
  type SyntheticEvent,
  useCallback,
  useEffect,
  useRef,
  useState,
} from "react"
import { resumeWriting } from "#model/store/outlineStore.ts"
import { keepCaret } from "#model/store/places.ts"
import { useFieldEnd, useKeptText } from "#shared/controls/keptFields.ts"
import { pressedBeside } from "#shared/controls/pressedButtons.ts"
import { classNames } from "#shared/lib/classNames.ts"
import { isComposingKey, onKeyLayer } from "#shared/lib/keyLayers.ts"
import { useEmojiCompletion } from "./useEmojiCompletion.tsx"

/** How long the reason for a refused text is shown, in milliseconds. */
const refusalTime = 2000

export interface InlineTextFieldProps
  extends Pick<ComponentProps<"input">, "placeholder" | "inputMode" | "readOnly" | "maxLength"> {
  readonly label: string
  /** The stored text. */
  readonly value: string
  /** Gets the typed text when the field loses the focus. Returns false to refuse the text. */
  readonly onCommit: (text: string) => boolean | Promise<boolean>
  readonly onFocus?: () => void
  /** Called after Enter, before the focus goes anywhere else. */
  readonly onEnter?: (field: HTMLElement) => void
  /** Called once the field has lost the focus and its text was saved or refused. */
  readonly onDone?: () => void
  /** The reason for a refused text, which is shown below the field. */
  readonly errorFor?: (refused: string) => ReactNode
  /** Whether a refused text stays in the field to be corrected. */
  readonly keepRejectedDraft?: boolean
  /** The name by which a text that is refused at once comes back with the field. Not with `wrap`. */
  readonly keptAs?: string
  readonly allowEmpty?: boolean
  /** Whether names of emoji are completed behind a colon. */
  readonly emoji?: boolean
  /** Whether a long text continues in further lines. It stays one paragraph. */
  readonly wrap?: boolean
  /** Both focus the field when it appears. */
  readonly autoSelect?: boolean
  readonly autoFocus?: boolean
  readonly className?: string | undefined
  readonly inputClassName?: string | undefined
}

type Control = HTMLInputElement | HTMLTextAreaElement

const asOneLine = (text: string) => text.replace(/\s*[\r\n]+\s*/g, " ")

/** Removes line ends. The caret stays behind the pasted text; a new value would move it to the end. */
const joinLines = (field: Control): void => {
  if (!/[\r\n]/.test(field.value)) return
  const { length } = asOneLine(field.value.slice(0, field.selectionEnd ?? undefined))
  field.value = asOneLine(field.value)
  field.setSelectionRange(length, length)
}

/**
 * Pastes a text as one line. The browser inserts the text if it can, since the user can then undo
 * that.
 */
const pasteOneLine = (event: ClipboardEvent): void => {
  const text = event.clipboardData.getData("text/plain")
  const isMended = /[\r\n]/.test(text) && document.execCommand("insertText", false, asOneLine(text))
  if (isMended) event.preventDefault()
}

/** A field for text in its place on the page. The text is saved when the field loses the focus. */
export const InlineTextField = ({
  label,
  value,
  onCommit,
  onFocus,
  onEnter,
  onDone,
  errorFor,
  keepRejectedDraft = false,
  keptAs,
  allowEmpty = false,
  emoji = false,
  wrap = false,
  autoSelect = false,
  autoFocus = false,
  className,
  inputClassName,
  ...input
}: InlineTextFieldProps) => {
  /** The text that is shown instead of the value. */
  const [draft, setDraft] = useState<string | null>(null)
  const [refused, setRefused] = useState<string | null>(null)
  /** The typed text that wasn't given to `onCommit` yet. */
  const typed = useRef<string | null>(null)

  const edit = (text: string | null) => {
    typed.current = text
    setDraft(text)
    setRefused(null)
  }

  /** Whoever was writing when the field appeared goes on there after a key that ends it. */
  const [caret] = useState(() => (autoFocus || autoSelect ? keepCaret() : null))
  const isClosedByKey = useRef(false)

  const completion = useEmojiCompletion(edit)
  const complete = (field: Control) => {
    if (emoji) completion.update(field)
  }

  const isChange = (text: string | null): text is string =>
    text !== null && text.trim() !== value.trim() && (allowEmpty || text.trim() !== "")

  const own = useRef<HTMLInputElement>(null)
  const save = (text: string | null): boolean | Promise<boolean> => {
    const answer = !isChange(text) || onCommit(text)
    if (answer !== false) forget()
    return answer
  }

  /** Returns whether the text was saved, or had not changed. */
  const commit = async (): Promise<boolean> => {
    const text = typed.current
    typed.current = null
    const isAccepted = await save(text)
    // Somebody has typed on while the text was being saved.
    if (typed.current !== null) return isAccepted
    if (isAccepted || !errorFor) {
      setDraft(null)
      return isAccepted
    }
    typed.current = keepRejectedDraft ? text : null
    setDraft(typed.current)
    setRefused(text)
    return false
  }

  /**
   * Saves the text when the window loses the focus, or a button is pressed that leaves it here. The field
   * keeps the text, blanks and all, for the return.
   */
  const commitSoFar = async () => {
    const text = typed.current
    const isAccepted = await save(text)
    if (isAccepted && typed.current === text) typed.current = null
  }
  // A saved text can be changed on another device before the window has the focus again.
  useEffect(() => {
    if (typed.current === null) setDraft(shown => (shown?.trim() === value.trim() ? shown : null))
  }, [value])

  const saveSoFar = useRef(commitSoFar)
  saveSoFar.current = commitSoFar

  const stopWatching = useRef(() => {})
  const watch = (field: Control) => {
    stopWatching.current()
    const save = () => void saveSoFar.current()
    field.addEventListener(pressedBeside, save)
    // Escape drops the typed text. It is caught early: the same key can close a dialog around the field.
    const endKeys = onKeyLayer("first", ({ key }) => {
      if (key === "Escape" && !completion.isOpen()) typed.current = null
    })
    stopWatching.current = () => {
      field.removeEventListener(pressedBeside, save)
      endKeys()
    }
  }

  useEffect(() => () => stopWatching.current(), [])
  useFieldEnd({ leave: () => void commit(), hide: () => void commitSoFar() })
  const forget = useKeptText(own, keptAs)

  useEffect(() => {
    if (refused === null || keepRejectedDraft) return
    const timer = setTimeout(() => setRefused(null), refusalTime)
    return () => clearTimeout(timer)
  }, [refused, keepRejectedDraft])

  const takeField: RefCallback<Control> = useCallback(field => {
    own.current = field as HTMLInputElement
    if (!field || !(autoFocus || autoSelect)) return
    field.focus()
    if (autoSelect) field.select()
    else field.setSelectionRange(field.value.length, field.value.length)
  }, [])

  const text = draft ?? value
  const control = {
    ref: takeField,
    value: text,
    "aria-label": label,
    "aria-invalid": refused !== null || undefined,
    // Whoever presses something else has ended renaming.
    "data-keeps-focus": autoSelect ? undefined : "",
    autoComplete: "off",
    dir: "auto",
    enterKeyHint: "done",
    ...(input.inputMode === "url" && { autoCapitalize: "none", autoCorrect: "off" }),
    ...input,
    onChange: ({ target, nativeEvent }: ChangeEvent<Control>) => {
      if (wrap) joinLines(target)
      edit(target.value)
      // A text that has come back is refused again, and so shows why.
      if (keptAs && target !== document.activeElement) void commit()
      if (!(nativeEvent as InputEvent).isComposing) complete(target)
    },
    onCompositionEnd: ({ currentTarget }: CompositionEvent<Control>) => complete(currentTarget),
    onSelect: ({ currentTarget }: SyntheticEvent<Control>) => {
      if (completion.isOpen()) complete(currentTarget)
    },
    onFocus: ({ currentTarget }: FocusEvent<Control>) => {
      watch(currentTarget)
      onFocus?.()
    },
    onBlur: async ({ currentTarget }: FocusEvent<Control>) => {
      stopWatching.current()
      completion.close()
      // The browser restores the focus together with that of the window.
      if (!document.hasFocus()) return commitSoFar()
      const isAccepted = await commit()
      // A user who is back in the field by now goes on writing there.
      if (!isAccepted || document.activeElement !== currentTarget) {
        onDone?.()
        if (isClosedByKey.current) {
          setTimeout(() => document.activeElement === document.body && resumeWriting(caret))
        }
      }
      isClosedByKey.current = false
    },
    onKeyDown: (event: KeyboardEvent<HTMLElement>) => {
      if (isComposingKey(event.nativeEvent)) return
      if (event.key === "Escape") edit(null)
      else if (event.key !== "Enter") return
      event.preventDefault()
      isClosedByKey.current = (autoFocus || autoSelect) && !(event.key === "Enter" && onEnter)
      event.currentTarget.blur()
      if (event.key === "Enter") onEnter?.(event.currentTarget)
    },
  } as const
  return (
    <span className={classNames("block min-w-0", emoji && "relative", className)}>
      {wrap ? (
        // An invisible copy of the text gives the text area its height.
        <span
          data-text={`${text || input.placeholder || ""} `}
          className="grid *:col-start-1 *:row-start-1 after:invisible after:col-start-1 after:row-start-1 after:min-w-0 after:whitespace-pre-wrap after:wrap-anywhere after:content-[attr(data-text)]"
        >
          <textarea
            rows={1}
            {...control}
            onPaste={pasteOneLine}
            // The padding has room for the letters of fonts that reach below the line, which would be cut off.
            className={classNames(
              "-mb-[0.2em] block w-full min-w-0 resize-none overflow-hidden pb-[0.2em] bg-transparent wrap-anywhere outline-none placeholder:text-muted-foreground",
              inputClassName,
            )}
          />
        </span>
      ) : (
        <input {...control} className={inputClassName} />
      )}
      {completion.list}
      {refused !== null && errorFor && (
        <span
          role="alert"
          className="mt-1 block font-sans text-compact font-normal tracking-normal text-warning"
        >
          {errorFor(refused)}
        </span>
      )}
    </span>
  )
}
