/** The menus of what can be done with selected objects; bar and rows show the same. */
import type { ReactNode } from "react"
import { ClassIcon, classIconColor } from "#core/navigation/classLooks/classAppearance.tsx"
import { translate } from "#model/i18n/translate.ts"
import { classLabel, propertyLabel } from "#model/objects/classLabels.ts"
import { isCustomClass } from "#model/objects/classRegistry.ts"
import { propertyIcon } from "#objects/properties/propertyKindViews.tsx"
import { MenuItem, MenuSeparator } from "#shared/controls/Menu.tsx"
import type { BulkField } from "./bulkFields.ts"
import { type LayoutChoice, layoutChoiceLabel, layoutChoices } from "./layoutPlan.ts"

/**
 * Worked out from the selection at the time of asking. The callbacks only receive a choice;
 * whether it is confirmed first or written at once is decided behind them.
 */
export interface SelectionActions {
  readonly fields: readonly BulkField[]
  readonly convertTargets: readonly string[]
  /** The selected objects are of several types. */
  readonly isMixed: boolean
  readonly onField: (field: BulkField) => void
  readonly onConvert: (classId: string) => void
  readonly onLayout: (choice: LayoutChoice) => void
}

/**
 * Meant for an empty field list: several types may simply share nothing, which calls for other
 * words than one type with nothing to edit.
 */
export const noFieldsHint = ({ isMixed }: SelectionActions): string =>
  translate(isMixed ? "bulkEdit.noFieldsMixed" : "bulkEdit.noFields")

export const BulkFieldMenu = ({ fields, onField }: SelectionActions): ReactNode =>
  fields.map(field => {
    // The capital letter matters, as JSX would take a lowercase name for an HTML element.
    const Icon = propertyIcon(field.property)
    return (
      <MenuItem key={field.key} onSelect={() => onField(field)}>
        <Icon aria-hidden />
        {propertyLabel(field.property)}
      </MenuItem>
    )
  })

/**
 * Sets the custom classes apart with one separator, which relies on the targets listing them after
 * the builtin ones. For two builtin classes and then two custom ones it stands before the third
 * item. If a custom class comes first, there is no separator, as nothing stands above it.
 */
export const ConvertTargetMenu = ({ convertTargets, onConvert }: SelectionActions): ReactNode => {
  const firstOwn = convertTargets.find(isCustomClass)
  return convertTargets.flatMap((id, index) => [
    index > 0 && id === firstOwn && <MenuSeparator key="separator" />,
    <MenuItem key={id} onSelect={() => onConvert(id)}>
      <ClassIcon classId={id} className={classIconColor(id)} />
      {classLabel(id)}
    </MenuItem>,
  ])
}

/**
 * Needs no details of the selection, since the choices are the same for any notes.
 */
export const LayoutChoiceMenu = ({ onLayout }: Pick<SelectionActions, "onLayout">): ReactNode =>
  layoutChoices.map(choice => (
    <MenuItem key={choice} onSelect={() => onLayout(choice)}>
      {layoutChoiceLabel(choice)}
    </MenuItem>
  ))
