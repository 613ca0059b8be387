import { type ComponentProps, useRef, useState } from "react"
import { TextInput, useFieldValue } from "#shared/controls/Field.tsx"
import { useFieldEnd } from "#shared/controls/keptFields.ts"

interface DraftInputProps
  extends Omit<ComponentProps<"input">, "value" | "onChange" | "onFocus" | "onBlur"> {
  readonly value: string
  /** Whether the text may be saved while somebody types. */
  readonly isSettled: (text: string) => boolean
  readonly onSave: (text: string) => void
  /** What is left there is meant, settled or not. */
  readonly savesOnLeave?: boolean
}

/**
 * Fields for times, days and numbers report what is half typed: "17:00" begins as "01:00", the year
 * 2026 as 2. So a field shows what is typed as long as it has the focus, and saves what holds.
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
