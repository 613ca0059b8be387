/*
 * Shows one colour as a picker, a label and a text field. The parent holds the colour: the picker
 * reports each change at once, while the text field keeps what is typed as a draft and reports it
 * on blur, if it is a hex colour. Enter takes the same way through blur, and Escape drops the
 * draft.
 */
import { TriangleAlert } from "lucide-react"
import { useState } from "react"
import { translate } from "#model/i18n/translate.ts"
import { classNames } from "#shared/lib/classNames.ts"
import { isHexColor, opaqueHex } from "#shared/lib/theme/hexColor.ts"

interface ThemeColorRowProps {
  readonly label: string
  readonly value: string
  readonly onChange: (color: string) => void
  /** It is hard to read with another colour. */
  readonly warn?: boolean
  /** The label is the name of a token. */
  readonly mono?: boolean
  /** The user set it. */
  readonly edited?: boolean
}

/**
 * The picker reports six digits, and what follows them in `value` is added again: if `#11223380`
 * is changed to `#445566`, the parent gets `#44556680`.
 */
export const ThemeColorRow = ({
  label,
  value,
  onChange,
  warn = false,
  mono = false,
  edited = false,
}: ThemeColorRowProps) => {
  // Null means that nothing is being typed, so the field follows `value`. An empty text is a draft
  // too and leaves the field empty.
  const [draft, setDraft] = useState<string | null>(null)
  const finish = () => {
    const typed = draft?.trim()
    if (isHexColor(typed)) onChange(typed)
    // Also done when the text was no colour; the field then shows the last value again.
    setDraft(null)
  }
  return (
    <div data-color-row="" className="flex min-h-8 items-center gap-2">
      <input
        type="color"
        aria-label={label}
        value={opaqueHex(value)}
        // The picker knows no transparency, so the token keeps its own.
        onChange={event => onChange(event.target.value + value.slice(7))}
        className="size-6 flex-none cursor-pointer rounded-md border-0 bg-transparent p-0 [&::-webkit-color-swatch]:border [&::-webkit-color-swatch]:border-solid [&::-webkit-color-swatch]:border-control"
      />
      <span
        className={classNames(
          "min-w-0 flex-1 truncate",
          mono && "font-mono text-xs",
          edited && "font-semibold",
        )}
      >
        {label}
      </span>
      {warn && (
        <TriangleAlert
          role="img"
          aria-label={translate("themeMenu.lowContrast")}
          className="size-4 flex-none text-warning"
        />
      )}
      <input
        type="text"
        spellCheck={false}
        aria-label={label}
        value={draft ?? value}
        onChange={event => setDraft(event.target.value)}
        onBlur={finish}
        onKeyDown={event => {
          if (event.key === "Enter") event.currentTarget.blur()
          if (event.key !== "Escape") return
          // Keeps handlers further up from acting on the same key press.
          event.stopPropagation()
          setDraft(null)
        }}
        className="field h-7! w-24! flex-none font-mono text-xs!"
      />
    </div>
  )
}
