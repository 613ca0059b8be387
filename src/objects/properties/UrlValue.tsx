/** A web address: read, followed and copied, or typed. */
import { Copy, ExternalLink } from "lucide-react"
import { useEffect, useRef, useState } from "react"
import { copyText } from "#core/navigation/links/linkSharing.ts"
import { labelled } from "#model/i18n/punctuation.ts"
import { translate } from "#model/i18n/translate.ts"
import { isHttpUrl } from "#model/links/httpUrl.ts"
import { propertyLabel } from "#model/objects/classLabels.ts"
import type { ObjectRecord } from "#model/objects/objectRecord.ts"
import type { PropertyDefinition } from "#model/objects/propertyKinds.ts"
import { IconButton } from "#shared/controls/IconButton.tsx"
import { textOf } from "#shared/lib/textOf.ts"
import { showErrorToast } from "#shared/lib/toasts.ts"
import { InlineTextField } from "../fields/InlineTextField.tsx"
import { refusalReason } from "../fields/refusalReason.ts"
import { valueClass } from "./PropertyGrid.tsx"
import { shortenUrl } from "./propertyText.ts"
import { writePropertyValue } from "./writePropertyValue.ts"

/**
 * Shows a stored address as a button with copy and open beside it, and turns into a text field
 * when the button is pressed or nothing is stored. The field hands its text to commit, which
 * checks and writes it and notes in isRefused whether it was taken. When the field is done,
 * endEditing reads that note and either closes the field or leaves it open. Both notes are refs,
 * because they are read by later callbacks and shouldn't cause a render.
 */
interface UrlValueProps {
  readonly object: ObjectRecord
  readonly property: PropertyDefinition
}

/**
 * Hidden by opacity alone, so the controls keep their place and can still be reached with the
 * keyboard. The hover is that of the whole PropertyRow, which carries group/property.
 */
const besideClass =
  "opacity-0 group-hover/property:opacity-100 focus-visible:opacity-100 touch:opacity-100"

/**
 * If the text is a proper address, the write itself was refused and the general reason applies.
 * Otherwise the form of the address is at fault.
 */
const reasonFor = (refused: string): string =>
  isHttpUrl(refused.trim()) ? refusalReason() : translate("objectTypes.invalidUrl")

export const UrlValue = ({ object, property }: UrlValueProps) => {
  const value = object.properties[property.id]
  const stored = textOf(value)
  const [isEditing, setEditing] = useState(false)
  const name = propertyLabel(property)
  const address = stored.trim()

  const isThere = useRef(true)
  useEffect(() => {
    // Set again here and not only in useRef, because Strict Mode runs the cleanup once and then
    // the effect anew. Without this the ref would stay false on a mounted page.
    isThere.current = true
    return () => {
      isThere.current = false
    }
  }, [])
  /** What was typed last was not taken, and stays to be mended. */
  const isRefused = useRef(false)
  const commit = async (typed: string) => {
    const text = typed.trim()
    // Empty text passes, since it removes the value. "acme.example" has no scheme and fails, so it
    // is never written.
    const isAddress = !text || isHttpUrl(text)
    isRefused.current = !(
      isAddress && (await writePropertyValue(object, property, text || undefined))
    )
    // Whoever has left the page still learns what became of the address.
    if (!isAddress && !isThere.current) showErrorToast(reasonFor(text), { description: text })
    // False makes the field keep the draft and ask reasonFor why.
    return !isRefused.current
  }
  // After a refusal the field stays open. The note is then cleared, so that a later end without a
  // new refusal, as by Escape, closes it.
  const endEditing = () => {
    setEditing(isRefused.current)
    isRefused.current = false
  }

  // An empty property skips this view even when it isn't being edited, as there is nothing to
  // read, follow or copy.
  if (stored && !isEditing) {
    return (
      <span data-value="" className="flex max-w-full min-w-0 items-center gap-1">
        <button
          type="button"
          aria-label={labelled(name, stored)}
          onClick={() => setEditing(true)}
          className={`${valueClass} min-w-0 hover:bg-accent`}
        >
          <span className="truncate">{isHttpUrl(stored) ? shortenUrl(address) : stored}</span>
        </button>
        <IconButton
          size="sm"
          label={translate("linkHover.copy")}
          className={besideClass}
          onClick={() => void copyText(address, translate("linkHover.copied"))}
        >
          <Copy aria-hidden className="size-3.5" />
        </IconButton>
        {isHttpUrl(stored) && (
          <a
            href={address}
            target="_blank"
            rel="noopener noreferrer"
            aria-label={translate("linkHover.open")}
            title={translate("linkHover.open")}
            className={`inline-grid size-6.5 place-items-center rounded-sm text-muted-foreground hover:bg-accent touch:size-11 ${besideClass}`}
          >
            <ExternalLink aria-hidden className="size-3.5" />
          </a>
        )}
      </span>
    )
  }
  // Takes the focus only after a press on the button. A field that is there merely because the
  // value is missing must not draw the caret to itself when the page opens.
  return (
    <InlineTextField
      label={name}
      value={stored}
      inputMode="url"
      placeholder={translate("propertyList.empty")}
      allowEmpty
      autoFocus={isEditing}
      onCommit={commit}
      keepRejectedDraft
      errorFor={reasonFor}
      // Half an address that was left with the window is no mistake yet.
      onFocus={() => {
        // Coming back to the field starts a new attempt, so an earlier refusal no longer decides
        // whether it stays open.
        isRefused.current = false
      }}
      onDone={endEditing}
      className="w-full"
      inputClassName="field-plain"
    />
  )
}

/** In a row that does something else when it is pressed. */
export const UrlText = ({ value }: { readonly value: string }) =>
  isHttpUrl(value) ? (
    <a
      href={value.trim()}
      target="_blank"
      rel="noopener noreferrer"
      title={value.trim()}
      onClick={event => event.stopPropagation()}
      className="truncate underline-offset-4 hover:underline"
    >
      {shortenUrl(value.trim())}
    </a>
  ) : (
    <span className="truncate">{value}</span>
  )
