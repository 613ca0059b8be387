/** The properties of a type, in the order in which its notes show them. */
import { Info, Plus, X } from "lucide-react"
import { useState } from "react"
import { editClass } from "#data/undo/classSteps.ts"
import { translate } from "#model/i18n/translate.ts"
import { type ClassDefinition, isOfficialProperty } from "#model/objects/classDefinitions.ts"
import {
  isEditableProperty,
  movePropertyTo,
  removeBuiltinProperty,
  setPropertyVisibility,
} from "#model/objects/classEditing.ts"
import { propertyKindLabel, propertyLabel, visibilityLabel } from "#model/objects/classLabels.ts"
import { isLabelProperty, type PropertyDefinition } from "#model/objects/propertyKinds.ts"
import { Button } from "#shared/controls/Button.tsx"
import { IconButton } from "#shared/controls/IconButton.tsx"
import { Popover, PopoverContent, PopoverTrigger } from "#shared/controls/Popover.tsx"
import { PropertyVisibilityMenu } from "../classEditor/ChoiceMenu.tsx"
import { PropertySettings } from "../classEditor/PropertySettings.tsx"
import { PropertySettingsPopover } from "../classEditor/PropertySettingsPopover.tsx"
import { useRowMoves } from "../classEditor/useRowMoves.tsx"
import { propertyIcon } from "../properties/propertyKindViews.tsx"

/**
 * The order of the checks decides the text. An official property is named as such even if it has
 * options; of the others, a label property with three options shows its kind, a dot and the text
 * for a count of 3, and the rest show the kind alone.
 */
const kindText = (property: PropertyDefinition): string => {
  if (isOfficialProperty(property)) return translate("objectTypes.kindOfficial")
  const kind = propertyKindLabel(property)
  if (!isLabelProperty(property)) return kind
  const count = property.options.length
  return `${kind} · ${translate("objectTypes.optionsCount", { count })}`
}

/**
 * Returns a fragment, so that icon, name and kind become flex items of the button or span around
 * them. That parent must therefore carry textClass, which sets the row layout and the gaps. On
 * narrow screens the kind is hidden to leave room for the name.
 */
const PropertyText = ({ property }: { readonly property: PropertyDefinition }) => {
  const Icon = propertyIcon(property)
  return (
    <>
      <Icon aria-hidden className="flex-none text-muted-foreground" />
      <span className="truncate">{propertyLabel(property)}</span>
      <span className="min-w-0 truncate text-xs text-muted-foreground max-md:hidden">
        {kindText(property)}
      </span>
    </>
  )
}

interface PropertyProps {
  readonly def: ClassDefinition
  readonly property: PropertyDefinition
}

/**
 * Shared by rows that open settings and rows that do not, so their names line up. The text takes
 * the width left over by the controls and may shrink below its own length.
 */
const textClass = "flex min-h-9 min-w-0 flex-1 items-center gap-2 rounded-md px-1.5 text-start"

const PropertyEditButton = ({ def, property }: PropertyProps) => {
  // The open state is held here rather than left to the popover, because PropertySettings must be
  // able to close it through onClose.
  const [isOpen, setOpen] = useState(false)
  return (
    <Popover open={isOpen} onOpenChange={setOpen}>
      <PopoverTrigger
        data-edit-property={property.id}
        className={`${textClass} hover:bg-accent aria-expanded:bg-accent`}
      >
        <PropertyText property={property} />
      </PopoverTrigger>
      <PopoverContent
        label={translate("objectTypes.editProperty")}
        className="w-80 overflow-hidden p-0!"
      >
        <PropertySettings def={def} property={property} onClose={() => setOpen(false)} />
      </PopoverContent>
    </Popover>
  )
}

/**
 * Needs no definition of the type, since nothing in this row can be changed: the visibility is
 * plain text where OwnRows has a menu.
 */
const FixedRow = ({ property }: Pick<PropertyProps, "property">) => (
  <div data-property-row={propertyLabel(property)} className="flex items-center gap-2">
    <span className={textClass}>
      <PropertyText property={property} />
    </span>
    <span className="text-compact text-muted-foreground">
      {visibilityLabel(property.visibility)}
    </span>
  </div>
)

/**
 * Each change in these rows is a function given to editClass, which applies it to the definition
 * it passes in. The properties of this render serve for drawing and for telling useRowMoves the
 * current order.
 */
const OwnRows = ({ def }: { readonly def: ClassDefinition }) => {
  // The id of the type is renamed because id means the property's own id inside the loop below.
  const { id: classId, properties } = def
  // The hook gets the ids in drawn order and reports a move as an id and an index. Its list ref,
  // row props, grip and move buttons must all be placed in the markup below, as they belong to the
  // same moves.
  const moves = useRowMoves(
    properties.map(({ id }) => id),
    (id, index) => void editClass(classId, now => movePropertyTo(now, id, index)),
  )
  return (
    <div ref={moves.list} data-property-list="" className="grid grid-cols-1">
      {properties.map(property => {
        // As the key, the id keeps a row's element and its open popover when the order or the name
        // changes. The name is used for labels and the row attribute. Whether a row opens settings
        // and whether it has a remove button are two separate checks, so neither follows from the
        // other.
        const { id } = property
        const name = propertyLabel(property)
        return (
          <div key={id} data-property-row={name} {...moves.rowProps(id)}>
            {moves.grip(id)}
            {isEditableProperty(def, property) ? (
              <PropertyEditButton def={def} property={property} />
            ) : (
              <span className={textClass}>
                <PropertyText property={property} />
              </span>
            )}
            {isOfficialProperty(property) && (
              <IconButton
                size="sm"
                label={translate("objectTypes.removeOfficial", { name })}
                onClick={() => void editClass(classId, now => removeBuiltinProperty(now, id))}
              >
                <X aria-hidden className="size-3.5" />
              </IconButton>
            )}
            <PropertyVisibilityMenu
              property={property}
              onChange={visibility =>
                void editClass(classId, now => setPropertyVisibility(now, id, visibility))
              }
            />
            <span className="flex">{moves.moveButtons(id, name)}</span>
          </div>
        )
      })}
    </div>
  )
}

export const TypeProperties = ({ def }: { readonly def: ClassDefinition }) => {
  // With no properties, a custom type shows just the add button; the message about an empty list
  // belongs to the other branch.
  if (def.custom) {
    return (
      <>
        <OwnRows def={def} />
        <PropertySettingsPopover classId={def.id}>
          <Button look="outline" className="mt-2">
            <Plus aria-hidden />
            {translate("objectTypes.addProperty")}
          </Button>
        </PropertySettingsPopover>
      </>
    )
  }
  // Types that are not custom get a notice and fixed rows, without grips, menus or buttons. The
  // length is tested with a negation, so that a count of 0 gives the message and not the digit.
  return (
    <>
      <p className="mb-2 flex gap-2 text-compact text-muted-foreground">
        <Info aria-hidden className="mt-0.5 flex-none" />
        {translate("objectTypes.officialNotice")}
      </p>
      <div data-property-list="">
        {def.properties.map(property => (
          <FixedRow key={property.id} property={property} />
        ))}
        {!def.properties.length && (
          <p className="text-muted-foreground">{translate("objectTypes.noProperties")}</p>
        )}
      </div>
    </>
  )
}
