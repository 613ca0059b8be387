/** Input fields for simple values of properties. */

import { Copy, ExternalLink, X } from "lucide-react"
import { useEffect, useRef, useState } from "react"
import { lazyComponentKeepLoaded } from "#core/navigation/dialogs/lazyComponents.tsx"
import { ObjectLink, RouteLink } from "#core/navigation/links/linkClicks.tsx"
import { copyText } from "#core/navigation/links/linkSharing.ts"
import { journalNotes } from "#core/navigation/notes/journalDays.ts"
import { updateObjectFields } from "#data/objects/updateObject.ts"
import { InlineTextField } from "#editor/fields/InlineTextField.tsx"
import { lastDay } from "#model/dates/dateValue.ts"
import { labelled } from "#model/i18n/punctuation.ts"
import { translate } from "#model/i18n/translate.ts"
import { useLanguage } from "#model/i18n/useLanguage.ts"
import { isHttpUrl } from "#model/links/httpUrl.ts"
import { propertyLabel } from "#model/objects/classLabels.ts"
import type { ObjectRecord } from "#model/objects/objectRecord.ts"
import type { PropertyDefinition } from "#model/objects/propertyKinds.ts"
import { iterationDays, removeValue } from "#model/objects/propertyValues.ts"
import { useOutlineStore } from "#model/store/useOutlineStore.ts"
import { Checkbox } from "#shared/controls/Checkbox.tsx"
import { useFieldValue } from "#shared/controls/Field.tsx"
import { IconButton } from "#shared/controls/IconButton.tsx"
import { SkeletonLines } from "#shared/controls/Placeholders.tsx"
import { classNames } from "#shared/lib/classNames.ts"
import { textOf } from "#shared/lib/textOf.ts"
import { showErrorToast } from "#shared/lib/toasts.ts"
import { numberText, readTypedNumber } from "#shared/objectDisplay/numberText.ts"
import { formatDateTime, shortenUrl } from "#shared/objectDisplay/propertyText.ts"
import { refusalReason } from "../fields/refusalReason.ts"
import { AddValuePopover } from "./AddValuePopover.tsx"
import { AddValueButton, valueClass } from "./PropertyGrid.tsx"

/** Saves the value; undefined removes it. True when it was written. */
export const writePropertyValue = (
  object: Pick<ObjectRecord, "id">,
  property: Pick<PropertyDefinition, "id">,
  value: unknown,
): Promise<boolean> => updateObjectFields(object.id, { properties: { [property.id]: value } })

/**
 * The editors here get the whole object and the definition, and look the value up under the
 * property's id. They keep no copy of a saved value, so a change made elsewhere shows as soon as a
 * new object is passed in.
 */
export interface PropertyValueProps {
  readonly object: ObjectRecord
  readonly property: PropertyDefinition
}

const storedText = ({ object, property }: PropertyValueProps): string =>
  textOf(object.properties[property.id])

/** A text that could not be saved stays in the field, with the reason. */
const keepsWords = { keepRejectedDraft: true, errorFor: refusalReason }

/**
 * Text is trimmed before it is saved. Blank text becomes undefined, so clearing the field removes
 * the value rather than storing an empty text.
 */
export const TextValue = (props: PropertyValueProps) => (
  <InlineTextField
    {...keepsWords}
    label={propertyLabel(props.property)}
    value={storedText(props)}
    placeholder={translate("propertyList.empty")}
    allowEmpty
    wrap
    className="w-full"
    onCommit={text => writePropertyValue(props.object, props.property, text.trim() || undefined)}
    inputClassName="field-plain"
  />
)

/**
 * readTypedNumber answers with a number or, for unreadable text, with the reason as a string. The
 * field uses it twice: as errorFor to show the reason, and in onCommit to decide whether to write.
 */
export const NumberValue = ({ object, property }: PropertyValueProps) => {
  const value = object.properties[property.id]
  // A stored value that isn't a number shows as an empty field.
  const stored = typeof value === "number" ? numberText(value, property) : ""
  return (
    <InlineTextField
      key={object.id}
      keptAs={`${object.id} ${property.id}`}
      label={propertyLabel(property)}
      value={stored}
      inputMode="decimal"
      placeholder={translate("propertyList.empty")}
      allowEmpty
      keepRejectedDraft
      errorFor={readTypedNumber}
      className="w-full"
      onCommit={text => {
        // Blank text has to be caught before parsing, because here it means "remove the value" and
        // not "unreadable number".
        const number = text.trim() ? readTypedNumber(text) : undefined
        // A string is the reason for a refusal, so the result is false and nothing is written. The
        // check is on the type and not on truthiness, so that 0 is saved and undefined still gets
        // through to remove the value.
        return typeof number !== "string" && writePropertyValue(object, property, number)
      }}
      inputClassName="field-plain tabular-nums"
    />
  )
}

/**
 * Whether the typed year is complete: on the way to 2026 the field also has the years 2, 20 and
 * 202.
 */
const isWholeYear = (day: string): boolean => day >= "1000"

/**
 * Saves while the user types, as soon as the date is complete, and not only on leaving the field.
 * The draft in `typed` covers the stored value until blur, so unfinished input isn't overwritten
 * by what is stored.
 */
export const DateValue = (props: PropertyValueProps) => {
  // A date input takes only year, month and day, so a time after them is cut off:
  // "2026-03-05T14:30" becomes "2026-03-05".
  const stored = storedText(props).slice(0, 10)
  /**
   * The value in the field while the user edits it. Also empty while a part of the date is missing.
   */
  const [typed, setTyped] = useState<string | null>(null)
  // An empty draft counts as empty even if a date is stored, because ?? falls back to the stored
  // value only for null.
  const isEmpty = !(typed ?? stored)
  const field = useFieldValue(typed ?? stored)
  // The empty day is turned into undefined, which removes the property.
  const save = (day: string) =>
    void writePropertyValue(props.object, props.property, day || undefined)
  return (
    <span className="relative">
      <input
        ref={field}
        type="date"
        max={lastDay}
        aria-label={propertyLabel(props.property)}
        onChange={({ target: { value, validity } }) => {
          // The draft is set even when nothing is saved, because onBlur needs to know that the
          // field was last reported as empty.
          setTyped(value)
          // An empty value has two meanings, told apart by badInput: with parts still filled in it
          // is an unfinished date and is not saved; with none left the user has cleared the field,
          // and the date is removed. A filled value is compared as text, so "0202-05-01" waits and
          // "2026-05-01" is saved.
          const isReady = value ? isWholeYear(value) : !validity.badInput
          if (isReady) save(value)
        }}
        onBlur={({ target: { validity } }) => {
          // Browsers report an empty date when its first part is deleted, and nothing for the other
          // parts.
          if (typed === "" && stored && !validity.badInput) save("")
          // Back to the stored value. A draft that never became complete, such as one with the
          // year 0202, is dropped here.
          setTyped(null)
        }}
        onKeyDown={event => {
          // Leaving the field runs onBlur, so Enter finishes the edit in the same way as clicking
          // elsewhere.
          if (event.key === "Enter") event.currentTarget.blur()
        }}
        className={classNames(
          "field-plain peer w-fit! tabular-nums",
          !stored && "text-muted-foreground",
        )}
      />
      {isEmpty && (
        <span
          aria-hidden
          className="pointer-events-none absolute inset-y-0 start-1.5 flex items-center text-muted-foreground peer-focus:hidden"
        >
          {translate("propertyList.empty")}
        </span>
      )}
    </span>
  )
}

/**
 * Only a stored true is shown as checked. Unchecking writes false instead of removing the value,
 * so "unchecked" and "never set" remain different in the data.
 */
export const CheckboxValue = ({ object, property }: PropertyValueProps) => (
  <Checkbox
    aria-label={propertyLabel(property)}
    checked={object.properties[property.id] === true}
    onCheckedChange={checked => void writePropertyValue(object, property, checked === true)}
  />
)

export const TimeValue = ({ time }: { readonly time: number }) => (
  <span className="text-muted-foreground tabular-nums">{formatDateTime(time, useLanguage())}</span>
)

/**
 * The description is stored among the properties under a fixed id, so this editor needs no
 * definition. writePropertyValue asks only for an id for this reason.
 */
export const DescriptionValue = ({ object }: { readonly object: ObjectRecord }) => (
  <InlineTextField
    {...keepsWords}
    label={translate("objectHeader.shortDescription")}
    value={object.properties.description ?? ""}
    placeholder={translate("objectHeader.describeItInOneSentence")}
    allowEmpty
    wrap
    onCommit={text => writePropertyValue(object, { id: "description" }, text.trim() || undefined)}
    className="w-full"
    inputClassName="field-plain"
  />
)

// A web address as a link, with buttons to copy and edit it

interface UrlValueProps {
  readonly object: ObjectRecord
  readonly property: PropertyDefinition
}

/**
 * Shows a button when the pointer is over the surrounding element marked `group/property`, on
 * keyboard focus, or on touch devices. Opacity leaves the button in the layout and in the tab
 * order, so the row doesn't jump and the keyboard can reach it.
 */
const besideClass =
  "opacity-0 group-hover/property:opacity-100 focus-visible:opacity-100 touch:opacity-100"

/**
 * Tells apart the two ways an address can be refused: a valid one failed while being saved, and
 * anything else was never sent to be saved.
 */
const reasonFor = (refused: string): string =>
  isHttpUrl(refused.trim()) ? refusalReason() : translate("objectTypes.invalidUrl")

/**
 * Switches between a shortened address with buttons and a text field. propertyKindViews gives it a
 * key made of the object's id and the stored text, so a saved change mounts it anew, with editing
 * off and no refusal left over.
 */
export const UrlValue = ({ object, property }: UrlValueProps) => {
  const value = object.properties[property.id]
  const stored = textOf(value)
  const [isEditing, setEditing] = useState(false)
  const name = propertyLabel(property)
  const address = stored.trim()

  // A ref, because commit may still be running after the component is gone and then needs the
  // current answer, not the one from its render.
  const isThere = useRef(true)
  useEffect(() => {
    // Set again on each mount: in development, React's strict mode runs the cleanup and then the
    // effect once more, and the ref would otherwise stay false.
    isThere.current = true
    return () => {
      isThere.current = false
    }
  }, [])
  /**
   * Whether the last address was refused. The field then stays open, so that it can be corrected.
   */
  const isRefused = useRef(false)
  // Resolves to true if the address was saved or removed. For an invalid address nothing is
  // awaited, so isRefused is already set when the call returns its promise.
  const commit = async (typed: string) => {
    const text = typed.trim()
    // Empty text passes as an address, because it is the way to remove the value.
    const isAddress = !text || isHttpUrl(text)
    // The && keeps an invalid address from reaching the write. A write that answers false counts
    // as a refusal too.
    isRefused.current = !(
      isAddress && (await writePropertyValue(object, property, text || undefined))
    )
    // The user has left the page, and still has to learn that the address wasn't saved.
    if (!isAddress && !isThere.current) showErrorToast(reasonFor(text), { description: text })
    return !isRefused.current
  }
  // Relies on commit having recorded its result in isRefused. As a ref it can be read here without
  // waiting for another render.
  const endEditing = () => {
    setEditing(isRefused.current)
    // A refusal holds the field open once. Without the reset, ending the edit later without a new
    // commit would open it again.
    isRefused.current = false
  }

  // Stored text that isn't a web address is shown as well, in full and without the link to open
  // it, so that it can still be copied or corrected. Without a stored value the field is shown at
  // once.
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
  // Takes the focus only when the user opened it with the button. An empty property shows this
  // field from the start and must not pull the focus to itself.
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
      // Forgets a refusal that was caused by leaving the window with half an address.
      onFocus={() => {
        isRefused.current = false
      }}
      onDone={endEditing}
      className="w-full"
      inputClassName="field-plain"
    />
  )
}

/** For rows that react to a press themselves. */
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

// The days on which the object was worked on again

const IterationPicker = lazyComponentKeepLoaded(
  async () => (await import("#shared/controls/DayCalendars.tsx")).IterationPicker,
  () => <SkeletonLines label={translate("common.loading")} lines={1} />,
)

/**
 * Shows the days as chips and adds or removes them. The chips and the picker share `write`, which
 * replaces the whole list, so each caller has to pass all the days that should remain.
 */
export const IterationValue = ({ object }: { readonly object: ObjectRecord }) => {
  const notes = useOutlineStore(journalNotes)
  const [isOpen, setOpen] = useState(false)
  const days = iterationDays(object.properties)
  // An empty list is saved as undefined, so removing the last day removes the property.
  const write = (next: readonly string[]) =>
    void writePropertyValue(object, { id: "iteration" }, next.length ? next : undefined)
  return (
    <>
      {days.map(day => {
        // If the day has a journal note, the chip links to that object; otherwise it leads to the
        // day's journal route.
        const note = notes.get(day)
        return (
          <span key={day} className="value-chip group/chip tabular-nums">
            {note ? (
              <ObjectLink objectId={note}>{day}</ObjectLink>
            ) : (
              <RouteLink
                to={`/journal/${day}`}
                title={translate("iteration.showInCalendar", { date: day })}
              >
                {day}
              </RouteLink>
            )}
            <button
              type="button"
              data-remove=""
              aria-label={translate("iteration.remove", { date: day })}
              onClick={() => write(removeValue(days, day))}
            >
              <X aria-hidden />
            </button>
          </span>
        )
      })}
      <AddValuePopover
        open={isOpen}
        onOpenChange={setOpen}
        trigger={<AddValueButton empty={!days.length} hint={translate("iteration.add")} />}
        label={translate("iteration.add")}
        className="w-75 p-3 touch:w-80"
      >
        <IterationPicker dates={days} onChange={write} />
      </AddValuePopover>
    </>
  )
}
