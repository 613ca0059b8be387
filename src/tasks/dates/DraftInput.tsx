import { type ComponentProps, useRef, useState } from "react"
import { TextInput, useFieldValue } from "#shared/controls/Field.tsx"
import { useFieldEnd } from "#shared/controls/keptFields.ts"

interface DraftInputProps
  extends Omit<ComponentProps<"input">, "value" | "onChange" | "onFocus" | "onBlur"> {
  readonly value: string
  /** Whether the text is complete enough to be saved while the user still types. */
  readonly isSettled: (text: string) => boolean
  readonly onSave: (text: string) => void
  /** Saves the text when the focus leaves the field, even if it isn't settled. */
  readonly savesOnLeave?: boolean
}

/**
 * A field for a time, a day or a number that saves only complete values. Browsers also report half
 * typed ones: "17:00" begins as "01:00", and the year 2026 as 2.
 */
export const DraftInput = ({
  value,
  isSettled,
  onSave,
  savesOnLeave = false,
  ...input
}: DraftInputProps) => {
  const [draft, setDraft] = useState<string | null>(null)
  const field = useFieldValue(draft ?? value)
  const unsaved = useRef<string | null>(null)
  const leave = () => {
    const text = unsaved.current
    unsaved.current = null
    if (savesOnLeave && text !== null) onSave(text)
  }
  useFieldEnd({ leave })
  return (
    <TextInput
      ref={field}
      onChange={({ target }) => {
        setDraft(target.value)
        const holds = isSettled(target.value)
        unsaved.current = holds ? null : target.value
        if (holds) onSave(target.value)
      }}
      onBlur={() => {
        leave()
        setDraft(null)
      }}
      {...input}
    />
  )
}
