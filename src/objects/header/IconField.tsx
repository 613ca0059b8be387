/*
 * A small form that accepts a typed icon and reports it to its caller, or reports null for
 * removal. The text is checked on each keystroke by the reader that is also used for stored icons,
 * and that result, not the raw text, is handed over.
 */
import { type FormEvent, useState } from "react"
import { translate } from "#model/i18n/translate.ts"
import { readIcon } from "#model/links/iconsAndCovers.ts"
import { Button } from "#shared/controls/Button.tsx"
import { TextField } from "#shared/controls/Field.tsx"

interface IconFieldProps {
  /** Null while there is none to remove. */
  readonly icon: string | null
  /** Null removes the icon. */
  readonly onSelect: (icon: string | null) => void
}

/** Takes an emoji from the keyboard of the system. */
export const IconField = ({ icon, onSelect }: IconFieldProps) => {
  const [text, setText] = useState("")
  // While the reader finds no icon in the text, the submit button is disabled and submitting does
  // nothing.
  const typed = readIcon({ properties: { icon: text } })
  const submit = (event: FormEvent) => {
    // Keeps the browser from sending the form itself, which would load the page anew.
    event.preventDefault()
    if (typed) onSelect(typed)
  }
  return (
    <form className="grid gap-2.5" onSubmit={submit}>
      <TextField
        label={translate("iconCover.emoji")}
        hint={translate("iconCover.emojiHint")}
        value={text}
        autoComplete="off"
        onChange={({ target }) => setText(target.value)}
      />
      <div className="flex justify-end gap-2">
        {icon && (
          <Button look="quiet" className="me-auto -ms-2" onClick={() => onSelect(null)}>
            {translate("iconCover.remove")}
          </Button>
        )}
        <Button type="submit" look="primary" disabled={!typed}>
          {translate("iconCover.useIcon")}
        </Button>
      </div>
    </form>
  )
}
