/** The name of a property below a note's title, with a menu for the property. */
import { Copy, Eye, Pencil, Settings2, Trash2, X } from "lucide-react"
import { type ComponentProps, useState } from "react"
import { editClass } from "#data/undo/classSteps.ts"
import { translate } from "#model/i18n/translate.ts"
import { type ClassDefinition, isOfficialProperty } from "#model/objects/classDefinitions.ts"
import {
  isEditableProperty,
  removeBuiltinProperty,
  setPropertyVisibility,
} from "#model/objects/classEditing.ts"
import { propertyLabel, visibilityLabel } from "#model/objects/classLabels.ts"
import {
  type PropertyDefinition,
  type PropertyVisibility,
  visibilities,
} from "#model/objects/propertyKinds.ts"
import {
  Menu,
  MenuContent,
  MenuItem,
  MenuLabel,
  MenuRadioGroup,
  MenuRadioItem,
  MenuSeparator,
  MenuSub,
  MenuSubContent,
  MenuSubTrigger,
  MenuTrigger,
} from "#shared/controls/Menu.tsx"
import { Popover, PopoverAnchor, PopoverContent } from "#shared/controls/Popover.tsx"
import { PropertyName } from "../properties/PropertyGrid.tsx"
import { propertyIcon } from "../properties/propertyKindViews.tsx"
import {
  confirmDeleteProperty,
  duplicatePropertyAndSave,
  useConfirmClassChange,
} from "./ConfirmClassChange.tsx"
import { PropertySettings } from "./PropertySettings.tsx"

/**
 * Both values come from the parent's render. Edits below pass the class id to editClass and work
 * on the definition it hands to the callback as now, not on this def.
 */
interface PropertyNameMenuProps {
  readonly def: ClassDefinition
  readonly property: PropertyDefinition
}

/**
 * The native button has a property attribute of its own, so that is left out of the type to let
 * property be a definition. The remaining props are spread last: the handlers and aria state that
 * MenuTrigger and PopoverAnchor merge in through asChild have to end up on the real button, and
 * they win over the defaults set here.
 */
const NameButton = ({
  property,
  ...props
}: Omit<ComponentProps<"button">, "property"> & Pick<PropertyNameMenuProps, "property">) => {
  const name = propertyLabel(property)
  return (
    <button
      type="button"
      // Tab only stops at the values, so that they can be filled in quickly. The settings of the
      // type have the same menu for the keyboard.
      tabIndex={-1}
      data-property-name={property.id}
      aria-label={translate("objectTypes.propertyMenu", { name })}
      aria-haspopup="menu"
      className="-mx-1.5 inline-flex min-h-7 min-w-0 items-center rounded-sm px-1.5 hover:bg-accent aria-expanded:bg-accent"
      {...props}
    >
      <PropertyName name={name} icon={propertyIcon(property)} />
    </button>
  )
}

/** The property whose settings are open below the name; after a duplication that is the copy. */
interface OpenSettings {
  /**
   * An id and not the definition itself, so that the settings follow later changes of the class
   * through the lookup in def.properties.
   */
  readonly propertyId: string
  /**
   * Makes PropertySettings start with the name selected. True for renaming, for a fresh copy and
   * after a switch, false for plain editing.
   */
  readonly naming: boolean
}

/**
 * The menu and the popover hang on the same button. Choosing rename, edit or duplicate stores an
 * id in settings, which opens the popover in the place of the menu. The menu starts open because
 * this component is first mounted by the click that asked for it.
 */
const OpenedMenu = ({ def, property }: PropertyNameMenuProps) => {
  const { id } = property
  const [settings, setSettings] = useState<OpenSettings | null>(null)
  // The dialog is rendered beside the menu and not in its content, so it outlives the closing of
  // the menu by the item that called ask.
  const { ask, dialog } = useConfirmClassChange()
  // Decides whether the popover is open. With settings null the id is undefined and nothing
  // matches. After a duplication the id of the copy may be known before def contains it; the
  // popover then stays closed until a render brings the copy. If the shown property is deleted,
  // the lookup fails and the popover closes.
  const shown = def.properties.find(other => other.id === settings?.propertyId)
  const name = propertyLabel(property)
  // Guards renaming, editing, duplicating and deleting. Visibility is outside this check and can
  // be changed for other properties too, while removing an official property has its own
  // condition.
  const isEditable = isEditableProperty(def, property)
  // Replaces both fields together, so the naming flag of an earlier opening can't carry over to
  // another property.
  const open = (propertyId: string, naming: boolean) => setSettings({ propertyId, naming })

  return (
    <Popover open={shown !== undefined} onOpenChange={isOpen => !isOpen && setSettings(null)}>
      <Menu defaultOpen>
        <PopoverAnchor asChild>
          <MenuTrigger asChild>
            <NameButton property={property} />
          </MenuTrigger>
        </PopoverAnchor>
        <MenuContent className="max-w-72">
          <MenuLabel className="truncate">{name}</MenuLabel>
          {isEditable && (
            <>
              <MenuItem data-rename-property="" onSelect={() => open(id, true)}>
                <Pencil aria-hidden />
                {translate("objectTypes.renameProperty")}
              </MenuItem>
              <MenuItem data-edit-property="" onSelect={() => open(id, false)}>
                <Settings2 aria-hidden />
                {translate("objectTypes.editProperty")}
              </MenuItem>
            </>
          )}
          <MenuSub>
            <MenuSubTrigger>
              <Eye aria-hidden />
              {translate("objectTypes.visibility")}
            </MenuSubTrigger>
            <MenuSubContent>
              <MenuRadioGroup
                value={property.visibility}
                onValueChange={value =>
                  void editClass(def.id, now =>
                    setPropertyVisibility(now, id, value as PropertyVisibility),
                  )
                }
              >
                {visibilities.map(visibility => (
                  <MenuRadioItem key={visibility} value={visibility}>
                    {visibilityLabel(visibility)}
                  </MenuRadioItem>
                ))}
              </MenuRadioGroup>
            </MenuSubContent>
          </MenuSub>
          {isEditable && (
            <>
              <MenuItem
                data-duplicate-property=""
                onSelect={() => open(duplicatePropertyAndSave(def, property), true)}
              >
                <Copy aria-hidden />
                {translate("objectTypes.duplicateProperty")}
              </MenuItem>
              <MenuSeparator />
              <MenuItem
                destructive
                data-delete-property=""
                onSelect={() => confirmDeleteProperty(def, property, ask)}
              >
                <Trash2 aria-hidden />
                {translate("objectTypes.deleteProperty")}
              </MenuItem>
            </>
          )}
          {isOfficialProperty(property) && (
            <>
              <MenuSeparator />
              <MenuItem
                onSelect={() => void editClass(def.id, now => removeBuiltinProperty(now, id))}
              >
                <X aria-hidden />
                {translate("objectTypes.removeOfficial", { name })}
              </MenuItem>
            </>
          )}
        </MenuContent>
      </Menu>
      <PopoverContent
        label={translate("objectTypes.editProperty")}
        className="w-80 overflow-hidden p-0!"
      >
        {shown && (
          <PropertySettings
            key={shown.id}
            def={def}
            property={shown}
            naming={settings?.naming ?? false}
            onClose={() => setSettings(null)}
            onSwitch={propertyId => open(propertyId, true)}
          />
        )}
      </PopoverContent>
      {dialog}
    </Popover>
  )
}

/** The menu is only built when it is first opened, since a type may have forty properties. */
export const PropertyNameMenu = (props: PropertyNameMenuProps) => {
  // Goes from false to true once and isn't reset, so after the first click the full menu stays
  // mounted and its trigger handles later clicks.
  const [wasOpened, setOpened] = useState(false)
  // The swap happens on the first click. OpenedMenu renders its own NameButton in the same place
  // and opens by default, so one click is enough to see the menu.
  if (wasOpened) return <OpenedMenu {...props} />
  // Until then a property costs one button, without the hooks, menu and popover of OpenedMenu. The
  // button looks the same in both states because both use NameButton.
  return <NameButton property={props.property} onClick={() => setOpened(true)} />
}
