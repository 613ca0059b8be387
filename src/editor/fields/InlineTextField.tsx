import {
  type ChangeEvent,
  type ClipboardEvent,
  type ComponentProps,
  type CompositionEvent,
  type KeyboardEvent,
  type ReactNode,
  type RefCallback,
  type SyntheticEvent,
  useCallback,
  useEffect,
  useRef,
  useState,
} from "react"
import { useFieldEnd } from "#shared/controls/keptFields.ts"
import { useWayBack } from "#shared/controls/useFocusReturn.tsx"
import { classNames } from "#shared/lib/classNames.ts"
import { isComposingKey, onKeyLayer } from "#shared/lib/keyLayers.ts"
import { useEmojiCompletion } from "./useEmojiCompletion.tsx"

/** How long a refused text is explained before the field forgets about it. */
const refusalTime = 2000

export interface InlineTextFieldProps
  extends Pick<ComponentProps<"input">, "placeholder" | "inputMode" | "readOnly" | "maxLength"> {
  readonly label: string
  /** The stored text. */
  readonly value: string
  /** Gets what was typed once the field is left; false refuses it. */
  readonly onCommit: (text: string) => boolean | Promise<boolean>
  readonly onFocus?: () => void
  /** The field was left with the Enter key: the caret has gone nowhere yet. */
  readonly onEnter?: (field: HTMLElement) => void
  /** The field was left, and what was typed is settled. */
  readonly onDone?: () => void
  /** Says under the field why a text was refused. */
  readonly errorFor?: (refused: string) => ReactNode
  /** A refused text stays to be mended. */
  readonly keepRejectedDraft?: boolean
  readonly allowEmpty?: boolean
  /** Completes the names of emoji behind a colon. */
  readonly emoji?: boolean
  /** Long texts go on in the next line, and the field grows. The text stays one paragraph. */
  readonly wrap?: boolean
  /** Both take the focus when the field appears. */
  readonly autoSelect?: boolean
  readonly autoFocus?: boolean
  readonly className?: string | undefined
  readonly inputClassName?: string | undefined
}

type Control = HTMLInputElement | HTMLTextAreaElement

const asOneLine = (text: string) => text.replace(/\s*[\r\n]+\s*/g, " ")

/** The caret stays behind what was pasted; a new value from outside would send it to the end. */
const joinLines = (field: Control): void => {
  if (!/[\r\n]/.test(field.value)) return
  const { length } = asOneLine(field.value.slice(0, field.selectionEnd ?? undefined))
  field.value = asOneLine(field.value)
  field.setSelectionRange(length, length)
}

/** What the browser itself has put there it can also undo. */
const pasteOneLine = (event: ClipboardEvent): void => {
  const text = event.clipboardData.getData("text/plain")
  const isMended = /[\r\n]/.test(text) && document.execCommand("insertText", false, asOneLine(text))
  if (isMended) event.preventDefault()
}

/** Text that is edited where it stands. What was typed is committed when the field is left. */
export const InlineTextField = ({
  label,
  value,
  onCommit,
  onFocus,
  onEnter,
  onDone,
  errorFor,
  keepRejectedDraft = false,
  allowEmpty = false,
  emoji = false,
  wrap = false,
  autoSelect = false,
  autoFocus = false,
  className,
  inputClassName,
  ...input
}: InlineTextFieldProps) => {
  /** Shown in place of the value. */
  const [draft, setDraft] = useState<string | null>(null)
  const [refused, setRefused] = useState<string | null>(null)
  /** What was typed and not yet handed over. */
  const typed = useRef<string | null>(null)

  const edit = (text: string | null) => {
    typed.current = text
    setDraft(text)
    setRefused(null)
  }

  const { memory, goBack } = useWayBack()
  const isLeftByKey = useRef(false)

  const completion = useEmojiCompletion(edit)
  const complete = (field: Control) => {
    if (emoji) completion.update(field)
  }

  const isChange = (text: string | null): text is string =>
    text !== null && text.trim() !== value.trim() && (allowEmpty || text.trim() !== "")

  const commit = async () => {
    const text = typed.current
    typed.current = null
    const isAccepted = !isChange(text) || (await onCommit(text))
    // Somebody went on typing meanwhile.
    if (typed.current !== null) return
    if (isAccepted || !errorFor) {
      setDraft(null)
      return
    }
    typed.current = keepRejectedDraft ? text : null
    setDraft(typed.current)
    setRefused(text)
  }

  /** Whoever comes back to the window goes on in the text as it was left, blanks and all. */
  const commitSoFar = async () => {
    const text = typed.current
    const isAccepted = !isChange(text) || (await onCommit(text))
    if (isAccepted && typed.current === text) typed.current = null
  }
  // What was handed over so may be changed elsewhere before anybody comes back.
  useEffect(() => {
    if (typed.current === null) setDraft(shown => (shown?.trim() === value.trim() ? shown : null))
  }, [value])

  /** A dialog that closes with the Escape key takes the field away before it gets the key itself. */
  const stopEscape = useRef(() => {})
  const watchEscape = () => {
    stopEscape.current()
    stopEscape.current = onKeyLayer("first", ({ key }) => {
      if (key === "Escape" && !completion.isOpen()) typed.current = null
    })
  }

  useEffect(() => () => stopEscape.current(), [])
  useFieldEnd({ leave: () => void commit(), hide: () => void commitSoFar() })

  useEffect(() => {
    if (refused === null || keepRejectedDraft) return
    const timer = setTimeout(() => setRefused(null), refusalTime)
    return () => clearTimeout(timer)
  }, [refused, keepRejectedDraft])

  const takeFocus: RefCallback<Control> = useCallback(field => {
    if (!field || !(autoFocus || autoSelect)) return
    field.focus()
    if (autoSelect) field.select()
    else field.setSelectionRange(field.value.length, field.value.length)
  }, [])

  const text = draft ?? value
  const control = {
    ref: takeFocus,
    value: text,
    "aria-label": label,
    "aria-invalid": refused !== null || undefined,
    autoComplete: "off",
    dir: "auto",
    enterKeyHint: "done",
    ...(input.inputMode === "url" && { autoCapitalize: "none", autoCorrect: "off" }),
    ...input,
    onChange: ({ target, nativeEvent }: ChangeEvent<Control>) => {
      if (wrap) joinLines(target)
      edit(target.value)
      if (!(nativeEvent as InputEvent).isComposing) complete(target)
    },
    onCompositionEnd: ({ currentTarget }: CompositionEvent<Control>) => complete(currentTarget),
    onSelect: ({ currentTarget }: SyntheticEvent<Control>) => {
      if (completion.isOpen()) complete(currentTarget)
    },
    onFocus: () => {
      watchEscape()
      onFocus?.()
    },
    onBlur: async () => {
      stopEscape.current()
      completion.close()
      // The browser gives the focus back with the window.
      if (!document.hasFocus()) return commitSoFar()
      await commit()
      onDone?.()
      // Who was writing goes on there, once the field is gone.
      if (isLeftByKey.current) setTimeout(goBack)
      isLeftByKey.current = false
    },
    onKeyDown: (event: KeyboardEvent<HTMLElement>) => {
      if (isComposingKey(event.nativeEvent)) return
      if (event.key === "Escape") edit(null)
      else if (event.key !== "Enter") return
      event.preventDefault()
      isLeftByKey.current = (autoFocus || autoSelect) && !(event.key === "Enter" && onEnter)
      event.currentTarget.blur()
      if (event.key === "Enter") onEnter?.(event.currentTarget)
    },
  } as const
  return (
    <span className={classNames("block min-w-0", emoji && "relative", className)}>
      {(autoFocus || autoSelect) && memory}
      {wrap ? (
        // The copy behind the text area gives it its height.
        <span
          data-text={`${text || input.placeholder || ""} `}
          className="grid *:col-start-1 *:row-start-1 after:invisible after:col-start-1 after:row-start-1 after:min-w-0 after:whitespace-pre-wrap after:wrap-anywhere after:content-[attr(data-text)]"
        >
          <textarea
            rows={1}
            {...control}
            onPaste={pasteOneLine}
            className={classNames(
              "block w-full min-w-0 resize-none overflow-hidden bg-transparent wrap-anywhere outline-none placeholder:text-muted-foreground",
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
