/** The properties of a note below its title, as a table or collapsed into one line. */
import {
  ChevronDown,
  ChevronUp,
  GripVertical,
  Plus,
  RefreshCw,
  Settings2,
  Shapes,
} from "lucide-react"
import { type ComponentProps, Fragment, type ReactNode, useState } from "react"
import { openSettingsDialog } from "#core/navigation/dialogs/dialogStores.ts"
import { lazyComponentKeepLoaded } from "#core/navigation/dialogs/lazyComponents.tsx"
import { shortcutHint } from "#core/navigation/keys/shortcutKeys.ts"
import { dailyNoteDay } from "#core/navigation/notes/journalDays.ts"
import { setPropertiesToggled, usePropertiesCollapsed } from "#data/prefs/editorPrefs.ts"
import { editClass } from "#data/undo/classSteps.ts"
import { labelled } from "#model/i18n/punctuation.ts"
import { formatNumber, translate } from "#model/i18n/translate.ts"
import { movePropertyBeside } from "#model/objects/classEditing.ts"
import { classLabel, classLabelWithUnit, propertyLabel } from "#model/objects/classLabels.ts"
import {
  classDefinition,
  classProperties,
  hasNotes,
  isCustomClass,
  otherNoteClasses,
  visibleProperties,
} from "#model/objects/classRegistry.ts"
import { isLive, type ObjectRecord } from "#model/objects/objectRecord.ts"
import { HintTooltip } from "#shared/controls/HintTooltip.tsx"
import { IconButton } from "#shared/controls/IconButton.tsx"
import { useDragReorder } from "#shared/controls/useDragReorder.ts"
import { hasCoarsePointerOnly } from "#shared/lib/platform.ts"
import { PropertySettingsPopover } from "../classEditor/PropertySettingsPopover.tsx"
import { type PageSlotContext, renderPageSlots } from "../page/PageSlots.tsx"
import { useOpenedProperty } from "./openedProperty.ts"
import { DayPeriodInline, DayPeriodRows } from "./PeriodButtons.tsx"
import { PropertyGrid, PropertyName, PropertyRow, valueClass } from "./PropertyGrid.tsx"
import { PropertyValue, propertyIcon } from "./propertyKindViews.tsx"
import "./properties.css"
import { ClassIcon, classIconColor } from "#core/navigation/classLooks/classAppearance.tsx"
import { updateObjectFields } from "#data/objects/updateObject.ts"
import { isLabelProperty } from "#model/objects/propertyKinds.ts"
import { iterationDays, selectedOptions } from "#model/objects/propertyValues.ts"
import { templateKeyOf } from "#model/objects/templateKeys.ts"
import {
  Menu,
  MenuContent,
  MenuItem,
  MenuLabel,
  MenuSeparator,
  MenuTrigger,
} from "#shared/controls/Menu.tsx"
import { classNames } from "#shared/lib/classNames.ts"
import { TagChip, useLiveTags } from "../links/Tags.tsx"
import { LabelValue } from "./LabelValue.tsx"

/**
 * Until the menu's module has loaded, the plain name and icon stand in its place, so the row keeps
 * its label.
 */
const PropertyNameMenu = lazyComponentKeepLoaded(
  async () => (await import("../classEditor/PropertyNameMenu.tsx")).PropertyNameMenu,
  ({ property }) => <PropertyName name={propertyLabel(property)} icon={propertyIcon(property)} />,
)

const footClass =
  "col-span-full -ms-1.5 inline-flex items-center gap-1.5 justify-self-start rounded-sm px-1.5 py-1 text-xs text-muted-foreground hover:bg-accent aria-expanded:bg-accent touch:min-h-11"

/**
 * Passes on the props it gets, so a wrapping trigger can attach its handlers. className comes last
 * and keeps the look fixed.
 */
const AddPropertyButton = (props: ComponentProps<"button">) => (
  <button type="button" {...props} className={footClass}>
    <Plus aria-hidden className="size-3.5" />
    {translate("objectTypes.addProperty")}
  </button>
)

interface PropertyAreaProps {
  readonly object: ObjectRecord
  readonly context: PageSlotContext
}

/**
 * Chooses between the collapsed line and the table. The table has the type row first, then the
 * periods of a daily note, the rows from page slots, and the properties. Drawing a value is left
 * to PropertyValue; this component decides which rows appear and whether the class can be edited
 * from here.
 */
export const PropertyArea = ({ object, context }: PropertyAreaProps) => {
  const { id, objectClassId: classId } = object
  const isCollapsed = usePropertiesCollapsed(object)
  const properties = classProperties(classId)
  const [isAllShown, setAllShown] = useState(false)
  const openedProperty = useOpenedProperty(id)
  const definition = classDefinition(classId)
  // Editing here changes the class, not just this object. The flag turns on the name menu, the
  // drag handle and the button that adds a property. Classes that aren't custom, objects that
  // aren't live and devices with only a coarse pointer get none of them.
  const isEditable = definition?.custom === true && isLive(object) && !hasCoarsePointerOnly()
  // A drop names two properties and a side. The move is passed as a function of the class, so it
  // doesn't build on the definition this render saw.
  const drag = useDragReorder<HTMLDivElement>(
    (dragged, target, after) =>
      void editClass(classId, now => movePropertyBeside(now, dragged, target, after)),
  )
  // Has to stay below the hooks above: returning earlier would change how many run when the view
  // is toggled, which React forbids. A class without properties skips the collapsed line, just as
  // its table has no collapse button.
  if (isCollapsed && properties.length) return <CollapsedMeta object={object} />

  const filled = visibleProperties(object)
  const all = visibleProperties(object, true)
  // Filters the full list instead of adding to the short one, so an opened property appears at its
  // usual place. With A, B and C in the full list, A and C in the short one and B opened, the
  // result is A, B, C. `includes` compares by identity, so both lists need to hold the same
  // property objects.
  const visible = all.filter(
    property => property.id === openedProperty || filled.includes(property),
  )
  const day = dailyNoteDay(object)
  // The foot button counts against all properties of the class: with 7 of them and 4 visible it
  // offers 3 more. Showing all doesn't change `visible`, so the button stays and then offers to
  // show less.
  return (
    <PropertyGrid ref={drag.list}>
      <PropertyRow name={translate("appSidebar.type")} icon={Shapes} property="type">
        <ClassLabel object={object} />
        <span className="ms-auto flex opacity-0 transition-opacity touch:-my-[7px] touch:-me-4 group-focus-within/property:opacity-100 group-hover/property:opacity-100 touch:opacity-100">
          {hasNotes(classId) && (
            <IconButton
              size="sm"
              label={translate("objectTypes.typeSettings")}
              onClick={() => openSettingsDialog("types", classId)}
            >
              <Settings2 aria-hidden className="size-3.5" />
            </IconButton>
          )}
          {properties.length > 0 && (
            <IconButton
              size="sm"
              label={translate("propertyList.collapse")}
              keys={shortcutHint("pageProps")}
              aria-expanded
              className="not-hover:bg-transparent!"
              onClick={() => setPropertiesToggled(id, true)}
            >
              <ChevronUp aria-hidden className="size-3.5" />
            </IconButton>
          )}
        </span>
      </PropertyRow>
      {day && <DayPeriodRows date={day} />}
      {renderPageSlots("propertyRows", context, { object })}
      {(isAllShown ? all : visible).map(property => {
        const name = propertyLabel(property)
        // The row beside which the dragged one would land; the marker also says on which side.
        const isTarget = drag.marker?.id === property.id
        // Without editing, the row gets neither a drag id nor a handle. The handle is left out of
        // the tab order, as it reacts to the pointer only.
        return (
          <PropertyRow
            key={property.id}
            name={name}
            icon={propertyIcon(property)}
            property={property.id}
            label={isEditable && <PropertyNameMenu def={definition} property={property} />}
            dragId={isEditable ? property.id : undefined}
            marker={isTarget ? (drag.marker?.after ? "after" : "before") : undefined}
            handle={
              isEditable && (
                <button
                  type="button"
                  tabIndex={-1}
                  aria-label={translate("objectTypes.dragProperty", { name })}
                  className="absolute inset-y-0 -start-5 grid w-4.5 cursor-grab place-items-center text-muted-foreground opacity-0 group-hover/property:opacity-60"
                  onPointerDown={event => drag.start(event, property.id)}
                >
                  <GripVertical aria-hidden className="size-3.5" />
                </button>
              )
            }
          >
            <PropertyValue object={object} property={property} />
          </PropertyRow>
        )
      })}
      {visible.length < properties.length && (
        <button
          type="button"
          aria-expanded={isAllShown}
          onClick={() => setAllShown(!isAllShown)}
          className={footClass}
        >
          {isAllShown
            ? translate("objectTypes.showLess")
            : translate("objectTypes.moreProperties", {
                count: properties.length - visible.length,
              })}
        </button>
      )}
      {isEditable && (
        <PropertySettingsPopover classId={classId}>
          <AddPropertyButton />
        </PropertySettingsPopover>
      )}
    </PropertyGrid>
  )
}

// The type of the note, with a menu to change it

interface ClassLabelProps {
  readonly object: ObjectRecord
  /** With an outline, for places where nothing else shows that it is a button. */
  readonly outlined?: boolean
}

/**
 * Shows the class of the object, as text or as a button with a menu. The table uses it in its
 * first row, the collapsed line with an outline. A choice in the menu writes the new class id to
 * the object.
 */
const ClassLabel = ({ object, outlined = false }: ClassLabelProps) => {
  const { id, objectClassId: classId, properties } = object
  const targets = otherNoteClasses(classId)
  // Marks where the separator goes. With two built-in targets followed by two custom ones, it
  // stands above the third entry. If a custom one comes first, the index check keeps a line from
  // appearing right under the heading.
  const firstOwn = targets.find(isCustomClass)
  // The properties go into the template key too, so two objects of one class may show different
  // names.
  const type = classLabelWithUnit(templateKeyOf(classId, properties))
  const look = classNames(
    valueClass,
    outlined && "touch-area relative min-h-6 border border-border px-2",
  )
  // Drawn once for both forms, so they differ only in what wraps them.
  const content = (
    <>
      <ClassIcon classId={classId} className={classNames("size-3.5", classIconColor(classId))} />
      {type}
    </>
  )
  if (!targets.length) {
    return (
      <span data-value="" className={look}>
        {content}
      </span>
    )
  }
  return (
    <Menu>
      <MenuTrigger asChild>
        <button
          type="button"
          aria-label={translate("objectHeader.changeType", { type })}
          className={classNames(look, "hover:bg-accent aria-expanded:bg-accent")}
        >
          {content}
        </button>
      </MenuTrigger>
      <MenuContent>
        <MenuLabel>{translate("objectHeader.convertTo")}</MenuLabel>
        {targets.flatMap((target, index) => [
          index > 0 && target === firstOwn && <MenuSeparator key="separator" />,
          <MenuItem
            key={target}
            data-convert-target={target}
            onSelect={() => void updateObjectFields(id, { objectClassId: target })}
          >
            <ClassIcon classId={target} className={classIconColor(target)} />
            {classLabel(target)}
          </MenuItem>,
        ])}
      </MenuContent>
    </Menu>
  )
}

// The collapsed properties: one unobtrusive line below the title

const CollapsedMeta = ({ object }: { readonly object: ObjectRecord }) => {
  // Called whether or not tags are shown, as hooks can't be conditional; the result is used only
  // if a tags property is visible.
  const liveTags = useLiveTags(object)
  const { properties } = object
  const day = dailyNoteDay(object)
  const visible = visibleProperties(object)
  const shows = (kind: string) => visible.some(property => property.kind === kind)
  // Labels without a chosen option stay out of the line and count towards `more` instead.
  const labels = visible
    .filter(isLabelProperty)
    .filter(property => selectedOptions(properties, property).length)
  const tags = shows("tags") ? liveTags : []
  const { length: iterations } = shows("iteration") ? iterationDays(properties) : []
  // How many visible properties the line leaves out. Tags and iterations count as one property
  // each, however many values they have. With 6 visible properties, 2 labels shown, 3 tags and 4
  // days, it is 6 - 2 - 1 - 1 = 2.
  const more = visible.length - labels.length - Number(tags.length > 0) - Number(iterations > 0)
  const label = translate("propertyList.expand")
  // Empty when nothing is left out; the button then shows its arrow alone and is named by the
  // label only.
  const words = more > 0 ? translate("objectTypes.moreProperties", { count: more }) : ""
  // Holds the possible parts in the order they appear. Those without content are falsy and are
  // filtered out before the dividers are placed, so no divider stands at an edge or next to
  // another. The type is an element in every case and so stays first.
  const segments: Record<string, ReactNode> = {
    type: (
      <>
        <ClassLabel object={object} outlined />
        {labels.map(property => (
          <LabelValue key={property.id} plain object={object} property={property} />
        ))}
      </>
    ),
    day: day && <DayPeriodInline date={day} />,
    tags: tags.length > 0 && tags.map(id => <TagChip key={id} id={id} />),
    iterations: iterations > 0 && (
      <span className="inline-flex items-center gap-1.5">
        <RefreshCw aria-hidden className="size-3.5" />
        {translate("propertyList.iterations", { count: iterations })}
      </span>
    ),
  }
  // The number of properties left out is in the button twice: as words, and for touch in a short
  // form such as +2. Pressing it sets the toggle to false, the opposite of the collapse button in
  // the table.
  return (
    <div
      data-meta=""
      data-collapsed=""
      className="@container flex flex-wrap items-center gap-x-2.5 gap-y-1 text-compact text-muted-foreground touch:gap-x-1.5 touch:gap-y-2 *:data-label-picker:relative *:data-label-picker:touch-area"
    >
      {Object.entries(segments)
        .filter(([, content]) => content)
        .map(([name, content], index) => (
          <Fragment key={name}>
            {index > 0 && <span aria-hidden className="meta-divider" />}
            {content}
          </Fragment>
        ))}
      <HintTooltip label={label} keys={shortcutHint("pageProps")}>
        <button
          type="button"
          aria-label={words ? labelled(label, words) : label}
          aria-expanded={false}
          onClick={() => setPropertiesToggled(object.id, false)}
          // On a phone it stands half beside the column, or a day would need a second line for it.
          className="touch-area relative inline-flex min-h-6 items-center gap-1 rounded-sm px-1.5 hover:bg-accent touch:-my-2.5 touch:-me-4.5 touch:min-h-11 touch:gap-0.5 touch:px-0"
        >
          <span className="touch:hidden">{words}</span>
          <span className="hidden touch:inline">{more > 0 && `+${formatNumber(more)}`}</span>
          <ChevronDown aria-hidden className="size-3.5" />
        </button>
      </HintTooltip>
    </div>
  )
}
