/** The fields in which plain values of properties are edited. */
import { useState } from "react"
import { translate } from "#model/i18n/translate.ts"
import { useLanguage } from "#model/i18n/useLanguage.ts"
import { propertyLabel } from "#model/objects/classLabels.ts"
import type { ObjectRecord } from "#model/objects/objectRecord.ts"
import type { PropertyDefinition } from "#model/objects/propertyKinds.ts"
import { Checkbox } from "#shared/controls/Checkbox.tsx"
import { useFieldValue } from "#shared/controls/Field.tsx"
import { classNames } from "#shared/lib/classNames.ts"
import { textOf } from "#shared/lib/textOf.ts"
import { InlineTextField } from "../fields/InlineTextField.tsx"
import { refusalReason } from "../fields/refusalReason.ts"
import { formatDateTime, readNumber } from "./propertyText.ts"
import { writePropertyValue } from "./writePropertyValue.ts"

export interface PropertyValueProps {
  readonly object: ObjectRecord
  readonly property: PropertyDefinition
}

const storedText = ({ object, property }: PropertyValueProps): string =>
  textOf(object.properties[property.id])

/** Words that could not be saved stay in the field, with the reason. */
const keepsWords = { keepRejectedDraft: true, errorFor: refusalReason }

export const TextValue = (props: PropertyValueProps) => (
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

export const NumberValue = ({ object, property }: PropertyValueProps) => {
  const value = object.properties[property.id]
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
        const number = text.trim() ? readNumber(text) : undefined
        return !Number.isNaN(number) && writePropertyValue(object, property, number)
      }}
      inputClassName="field-plain tabular-nums"
    />
  )
}

/** While somebody types the year 2026, the field goes through the years 2, 20 and 202. */
const isWholeYear = (day: string): boolean => day >= "1000"

export const DateValue = (props: PropertyValueProps) => {
  const stored = storedText(props).slice(0, 10)
  /** Empty as well while a part of it is missing. */
  const [typed, setTyped] = useState<string | null>(null)
  const isEmpty = !(typed ?? stored)
  const field = useFieldValue(typed ?? stored)
  const save = (day: string) =>
    void writePropertyValue(props.object, props.property, day || undefined)
  return (
    <span className="relative">
      <input
        ref={field}
        type="date"
        aria-label={propertyLabel(props.property)}
        onChange={({ target: { value, validity } }) => {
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
