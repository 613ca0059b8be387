/** The editor of a property's value, by what kind of property it is. */
import { useState } from "react"
import { translate } from "#model/i18n/translate.ts"
import { useLanguage } from "#model/i18n/useLanguage.ts"
import { propertyLabel } from "#model/objects/classLabels.ts"
import type { ObjectRecord } from "#model/objects/objectRecord.ts"
import {
  isLabelProperty,
  isObjectProperty,
  type PropertyDefinition,
} from "#model/objects/propertyKinds.ts"
import { Checkbox } from "#shared/controls/Checkbox.tsx"
import { useFieldValue } from "#shared/controls/useFieldValue.ts"
import { classNames } from "#shared/lib/classNames.ts"
import { textOf } from "#shared/lib/textOf.ts"
import { InlineTextField } from "../fields/InlineTextField.tsx"
import { refusalReason } from "../fields/refusalReason.ts"
import { AliasesEditor } from "../links/AliasesEditor.tsx"
import { ObjectLinksValue } from "../links/ObjectLinks.tsx"
import { TagsRow } from "../links/Tags.tsx"
import { IterationValue } from "./IterationValue.tsx"
import { LabelValue } from "./LabelValue.tsx"
import { formatDateTime, readNumber } from "./propertyText.ts"
import { taskPropertyEditorKey, taskPropertyRenderers } from "./taskPropertyEditors.ts"
import { UrlValue } from "./UrlValue.tsx"
import { writePropertyValue } from "./writePropertyValue.ts"

/**
 * Picks an editor for a property and connects it to the stored object. PropertyValueByKind takes
 * the kinds that have an editor of their own and hands the rest to PropertyValue, which looks at
 * label and object properties, then at the id for task properties, and last at the kind. The text,
 * number, date and checkbox editors read from object.properties and write through
 * writePropertyValue, with undefined for an emptied field. Text, numbers and descriptions are
 * written when the field commits, a day already while it is typed.
 */
interface PropertyValueProps {
  readonly object: ObjectRecord
  readonly property: PropertyDefinition
}

const storedText = ({ object, property }: PropertyValueProps): string =>
  textOf(object.properties[property.id])

/** Words that could not be saved stay in the field, with the reason. */
const keepsWords = { keepRejectedDraft: true, errorFor: refusalReason }

/**
 * Blank text is stored as undefined, not as an empty string: "  " trims to "", which is falsy. The
 * result of the write goes back to the field, which needs it to know whether to keep the draft.
 */
const TextValue = (props: PropertyValueProps) => (
  <InlineTextField
    {...keepsWords}
    label={propertyLabel(props.property)}
    value={storedText(props)}
    placeholder={translate("propertyList.empty")}
    allowEmpty
    className="w-full"
    onCommit={text => writePropertyValue(props.object, props.property, text.trim() || undefined)}
    inputClassName="field-plain"
  />
)

const NumberValue = ({ object, property }: PropertyValueProps) => {
  const value = object.properties[property.id]
  // Anything but a number counts as missing here, while 0 is kept and shown as "0".
  const stored = typeof value === "number" ? String(value) : ""
  return (
    <InlineTextField
      label={propertyLabel(property)}
      value={stored}
      inputMode="decimal"
      placeholder={translate("propertyList.empty")}
      allowEmpty
      keepRejectedDraft
      errorFor={() => translate("objectTypes.notANumber")}
      onCommit={text => {
        // A blank field gives undefined, which passes the NaN check below and removes the value.
        // Text such as "about 1815" gives NaN and is never written.
        const number = text.trim() ? readNumber(text) : undefined
        // False tells the field that the draft was refused, so it stays there with the reason from
        // errorFor.
        return !Number.isNaN(number) && writePropertyValue(object, property, number)
      }}
      inputClassName="field-plain tabular-nums"
    />
  )
}

/** While somebody types the year 2026, the field goes through the years 2, 20 and 202. */
const isWholeYear = (day: string): boolean => day >= "1000"

/**
 * Saves during typing, but only days that are complete. Typing 2026 over a year passes through
 * "0002-03-15", "0020-03-15" and "0202-03-15", which sort below "1000" as text; "2026-03-15" is
 * the first to be saved. A year left at 0202 is dropped on blur, and the stored day shows again.
 */
const DateValue = (props: PropertyValueProps) => {
  // A date input takes only the form yyyy-mm-dd, so a time after the day is cut off:
  // "2026-03-15T10:00" becomes "2026-03-15".
  const stored = storedText(props).slice(0, 10)
  /** Empty as well while a part of it is missing. */
  const [typed, setTyped] = useState<string | null>(null)
  // The ?? matters: null means that nobody is typing and the stored day counts, whereas "" is a
  // draft that is empty and must not fall back to it.
  const isEmpty = !(typed ?? stored)
  const field = useFieldValue(typed ?? stored)
  // An empty day is written as undefined, so clearing the field removes the value.
  const save = (day: string) =>
    void writePropertyValue(props.object, props.property, day || undefined)
  return (
    <span className="relative">
      <input
        ref={field}
        type="date"
        aria-label={propertyLabel(props.property)}
        onChange={({ target: { value, validity } }) => {
          // The draft is set even when it isn't saved. Otherwise the field would be tied to the
          // stored day while a year is half typed.
          setTyped(value)
          const isReady = value ? isWholeYear(value) : !validity.badInput
          if (isReady) save(value)
        }}
        onBlur={({ target: { validity } }) => {
          // Browsers tell of the first part that is deleted, not of the others.
          if (typed === "" && stored && !validity.badInput) save("")
          setTyped(null)
        }}
        onKeyDown={event => {
          // Leaving the field runs onBlur, so Enter ends the draft in the same way as a click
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
 * A missing value shows as unchecked. Unchecking writes false rather than removing the value.
 */
const CheckboxValue = ({ object, property }: PropertyValueProps) => (
  <Checkbox
    aria-label={propertyLabel(property)}
    checked={object.properties[property.id] === true}
    onCheckedChange={checked => void writePropertyValue(object, property, checked === true)}
  />
)

/**
 * These times are fields of the object itself, not entries in its properties. The cast holds
 * because PropertyValue renders this for the two kinds it names and no others.
 */
const TimeValue = ({ object, property }: PropertyValueProps) => (
  <span className="text-muted-foreground tabular-nums">
    {formatDateTime(object[property.kind as "createdAt" | "lastUpdated"], useLanguage())}
  </span>
)

export const PropertyValue = ({ object, property }: PropertyValueProps) => {
  if (isLabelProperty(property)) return <LabelValue object={object} property={property} />
  if (isObjectProperty(property)) return <ObjectLinksValue object={object} property={property} />
  // Task properties are known by id, so this has to come before the switch, which would otherwise
  // give them the plain editor of their kind.
  const taskKey = taskPropertyEditorKey(property.id)
  if (taskKey) {
    const Editor = taskPropertyRenderers[taskKey]
    // A task property without a renderer shows nothing instead of falling through to the switch.
    return Editor ? <Editor object={object} property={property} /> : null
  }
  const props = { object, property }
  switch (property.kind) {
    case "url":
      // With the stored address in the key, a saved change or another object mounts the editor
      // afresh. That closes the field and forgets an earlier refusal.
      return <UrlValue key={`${object.id}:${storedText(props)}`} {...props} />
    case "createdAt":
    case "lastUpdated":
      return <TimeValue {...props} />
    case "checkbox":
      return <CheckboxValue {...props} />
    case "date":
      return <DateValue {...props} />
    case "number":
      return <NumberValue {...props} />
    default:
      return <TextValue {...props} />
  }
}

/**
 * Needs no property definition, since the write asks only for the id. A blank description is
 * removed, as in TextValue.
 */
const DescriptionValue = ({ object }: { readonly object: ObjectRecord }) => (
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

export const PropertyValueByKind = ({ object, property }: PropertyValueProps) => {
  switch (property.kind) {
    case "description":
      return <DescriptionValue object={object} />
    case "tags":
      return <TagsRow object={object} />
    case "aliases":
      // The key gives each object its own editor, so that nothing half typed moves along to the
      // next object.
      return <AliasesEditor key={object.id} objectId={object.id} />
    case "iteration":
      return <IterationValue object={object} />
    default:
      return <PropertyValue object={object} property={property} />
  }
}
