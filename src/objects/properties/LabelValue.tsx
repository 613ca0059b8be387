/** The chosen options of a label property, and the menu that chooses others. */
import type { ComponentProps } from "react"
import { joinItems, labelled } from "#model/i18n/punctuation.ts"
import { translate } from "#model/i18n/translate.ts"
import { isEditableProperty } from "#model/objects/classEditing.ts"
import { optionWords, propertyLabel } from "#model/objects/classLabels.ts"
import { classDefinition } from "#model/objects/classRegistry.ts"
import type { ObjectRecord } from "#model/objects/objectRecord.ts"
import type { LabelProperty } from "#model/objects/propertyKinds.ts"
import { linkedIdsOf, selectedOptions, toggleOption } from "#model/objects/propertyValues.ts"
import { outlineStore } from "#model/store/outlineStore.ts"
import { HintTooltip } from "#shared/controls/HintTooltip.tsx"
import {
  Menu,
  MenuCheckboxItem,
  MenuContent,
  MenuItem,
  MenuLabel,
  MenuRadioGroup,
  MenuRadioItem,
  MenuSeparator,
  MenuTrigger,
} from "#shared/controls/Menu.tsx"
import { classNames } from "#shared/lib/classNames.ts"
import { hasCoarsePointerOnly } from "#shared/lib/platform.ts"
import { LabelChip } from "#shared/objectDisplay/LabelChip.tsx"
import type { SaveChoice } from "./LabelOptions.tsx"
import { LabelOptionsPicker } from "./LabelOptionsPicker.tsx"
import { EmptyValue, valueClass } from "./PropertyGrid.tsx"
import { writePropertyValue } from "./valueEditors.tsx"

interface LabelValueProps {
  readonly object: ObjectRecord
  readonly property: LabelProperty
  /** Set where the name of the property isn't beside the value, as in the cell of a table. */
  readonly plain?: boolean
}

/**
 * Draws one of three forms: text for a locked property, a searchable picker where options may be
 * created, and otherwise a menu. The last two share the same button and `save`, so a choice is
 * written the same way in both.
 */
export const LabelValue = ({ object, property, plain = false }: LabelValueProps) => {
  const selected = selectedOptions(object.properties, property)
  const look = classNames(valueClass, plain && "-ms-0.5 min-h-6! px-0.5!")
  // A locked value is a span without a button, and shows the first option only, even if more are
  // stored.
  if (property.locked) {
    return (
      <span data-label-locked={property.id} data-value="" className={look}>
        {selected[0] ? <LabelChip option={selected[0]} /> : <EmptyValue />}
      </span>
    )
  }
  const name = propertyLabel(property)
  const ids = selected.map(({ id }) => id)
  /**
   * Applies the change to the stored value, since that may have changed after the view was drawn.
   */
  const save: SaveChoice = change => {
    // The fallback covers an object that the store doesn't hold.
    const { properties } = outlineStore.getState().objects.get(object.id) ?? object
    void writePropertyValue(object, property, change(linkedIdsOf(properties, property)))
  }
  // The entry for clearing passes null instead of an id.
  const choose = (id: string | null) => save(now => toggleOption(now, property, id))
  const definition = classDefinition(object.objectClassId)
  // Looked up by id in the class definition, so a property that the class doesn't list can't offer
  // new options.
  const own = definition?.properties.find(({ id }) => id === property.id)
  // Creating an option changes the class, so the class and its own property must be found and
  // editable. Devices with only a coarse pointer get the menu, where existing options can be
  // chosen but none created.
  const canCreate =
    definition !== undefined &&
    own !== undefined &&
    isEditableProperty(definition, own) &&
    !hasCoarsePointerOnly()

  // Goes into the accessible name of the button after the name of the property. With nothing to
  // add, the label is the property's name alone.
  const chosen = joinItems(selected.map(option => optionWords(option)))
  // In a table, several options may be cut to their first letters.
  const label = chosen ? labelled(name, chosen) : name
  // Called as a function and not used as a component: a component defined here would be a new type
  // on each render, and React would mount the button anew. className comes after the props, so
  // they can't replace the look.
  const trigger = (props: ComponentProps<"button">) => (
    <button
      type="button"
      aria-label={label}
      data-label-picker={property.id}
      data-empty={ids.length ? undefined : ""}
      {...props}
      className={classNames(look, !plain && "flex-wrap", "hover:bg-accent")}
    >
      {selected.length ? (
        selected.map(option => <LabelChip key={option.id} option={option} />)
      ) : (
        <EmptyValue {...(!plain && { hint: translate("propertyList.select") })} />
      )}
    </button>
  )

  if (canCreate) {
    return (
      <LabelOptionsPicker
        object={object}
        property={property}
        name={name}
        selected={ids}
        save={save}
        trigger={trigger({})}
        hint={plain ? label : undefined}
      />
    )
  }
  const button = <MenuTrigger asChild>{trigger({})}</MenuTrigger>
  // Multiple options are checkboxes that cancel the select event, so the menu stays open for more;
  // a single option is a radio group. Both hand an id to `choose`, which works on the stored ids
  // and not on the check marks. The clear entry is disabled while nothing is chosen.
  return (
    <Menu>
      {plain ? <HintTooltip label={label}>{button}</HintTooltip> : button}
      <MenuContent className="max-w-72">
        {!property.options.length && <MenuLabel>{translate("objectTypes.noOptionsYet")}</MenuLabel>}
        {property.multiple ? (
          property.options.map(option => (
            <MenuCheckboxItem
              key={option.id}
              checked={ids.includes(option.id)}
              onSelect={event => event.preventDefault()}
              onCheckedChange={() => choose(option.id)}
            >
              <LabelChip option={option} />
            </MenuCheckboxItem>
          ))
        ) : (
          <MenuRadioGroup value={ids[0] ?? ""} onValueChange={choose}>
            {property.options.map(option => (
              <MenuRadioItem key={option.id} value={option.id}>
                <LabelChip option={option} />
              </MenuRadioItem>
            ))}
          </MenuRadioGroup>
        )}
        <MenuSeparator />
        <MenuItem disabled={!ids.length} onSelect={() => choose(null)}>
          {translate("propertyList.clear")}
        </MenuItem>
      </MenuContent>
    </Menu>
  )
}
