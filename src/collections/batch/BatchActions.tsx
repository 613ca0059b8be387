/** The actions for selected rows, in the bar below the list and in the menu of a row. */
import { Ellipsis, X } from "lucide-react"
import { type ReactNode, useRef } from "react"
import { ClassIcon, classIconColor } from "#core/navigation/classLooks/classAppearance.tsx"
import { openObjectFrom, openObjectInBackgroundTab } from "#core/navigation/links/linkClicks.tsx"
import { copyNoteWebLink } from "#core/navigation/links/linkSharing.ts"
import { openInPanel } from "#core/navigation/tabs/panel.ts"
import { translate } from "#model/i18n/translate.ts"
import { classLabel, propertyLabel } from "#model/objects/classLabels.ts"
import { isCustomClass } from "#model/objects/classRegistry.ts"
import type { ObjectRecord } from "#model/objects/objectRecord.ts"
import { propertyIcon } from "#objects/properties/propertyKindViews.tsx"
import { Button } from "#shared/controls/Button.tsx"
import { HintTooltip } from "#shared/controls/HintTooltip.tsx"
import { IconButton } from "#shared/controls/IconButton.tsx"
import {
  Menu,
  MenuContent,
  MenuItem,
  MenuSeparator,
  MenuSub,
  MenuSubContent,
  MenuSubTrigger,
  MenuTrigger,
} from "#shared/controls/Menu.tsx"
import { type LayoutChoice, layoutChoiceLabel, layoutChoices } from "./BatchConfirms.tsx"
import type { BulkField } from "./bulkChanges.ts"

interface FloatingActionBarProps {
  /** The data attribute by which the bar can be found in the page. */
  readonly mark: string
  readonly children: ReactNode
}

/** Messages take about this much room at the lower edge of the window, in pixels. */
const toastRoom = 136

/** Messages, such as that of the last action, stand above the bar, unless they have room below it. */
const raiseToasts = (bar: HTMLElement | null) => {
  const { style } = document.documentElement
  const { top, bottom } = bar!.getBoundingClientRect()
  const isInTheWay = innerHeight - bottom < toastRoom
  style.setProperty("--action-bar", isInTheWay ? `${innerHeight - top + 12}px` : "0px")
  return () => void style.removeProperty("--action-bar")
}

/**
 * The bar with actions for selected rows. It stays above the lower edge of the
 * window while the list scrolls.
 */
export const FloatingActionBar = ({ mark, children }: FloatingActionBarProps) => (
  <div
    {...{ [mark]: "" }}
    className="pointer-events-none sticky bottom-4 z-20 mt-4 flex justify-center"
  >
    <div
      // Each time anew, since a short list moves the bar.
      ref={bar => raiseToasts(bar)}
      role="toolbar"
      className="floating float-in pointer-events-auto flex max-w-full flex-wrap items-center gap-1 p-1.5"
    >
      {children}
    </div>
  </div>
)

// The menus with actions for selected objects, which the bar and the rows share

export interface SelectionActions {
  readonly fields: readonly BulkField[]
  readonly convertTargets: readonly string[]
  /** Whether the selected objects are of several types. */
  readonly isMixed: boolean
  readonly onField: (field: BulkField) => void
  readonly onConvert: (classId: string) => void
  readonly onLayout: (choice: LayoutChoice) => void
}

const noFieldsHint = ({ isMixed }: SelectionActions): string =>
  translate(isMixed ? "bulkEdit.noFieldsMixed" : "bulkEdit.noFields")

const BulkFieldMenu = ({ fields, onField }: SelectionActions): ReactNode =>
  fields.map(field => {
    const Icon = propertyIcon(field.property)
    return (
      <MenuItem key={field.key} onSelect={() => onField(field)}>
        <Icon aria-hidden />
        {propertyLabel(field.property)}
      </MenuItem>
    )
  })

const ConvertTargetMenu = ({ convertTargets, onConvert }: SelectionActions): ReactNode => {
  const firstOwn = convertTargets.find(isCustomClass)
  return convertTargets.flatMap((id, index) => [
    index > 0 && id === firstOwn && <MenuSeparator key="separator" />,
    <MenuItem key={id} onSelect={() => onConvert(id)}>
      <ClassIcon classId={id} className={classIconColor(id)} />
      {classLabel(id)}
    </MenuItem>,
  ])
}

const LayoutChoiceMenu = ({ onLayout }: Pick<SelectionActions, "onLayout">): ReactNode =>
  layoutChoices.map(choice => (
    <MenuItem key={choice} onSelect={() => onLayout(choice)}>
      {layoutChoiceLabel(choice)}
    </MenuItem>
  ))

interface BatchBarProps {
  readonly count: number
  /** Whether there is more to select. */
  readonly isPartial: boolean
  readonly selection: SelectionActions
  readonly onClear: () => void
  readonly onSelectAll: () => void
  readonly onTrash: () => void
}

const BarMenu = ({
  label,
  hint,
  children,
}: {
  readonly label: string
  /** Why the menu can't be opened, or null if it can. */
  readonly hint: string | null
  readonly children: ReactNode
}) =>
  hint ? (
    <HintTooltip label={hint}>
      <Button look="quiet" size="sm" aria-disabled>
        {label}
      </Button>
    </HintTooltip>
  ) : (
    <Menu>
      <MenuTrigger asChild>
        <Button look="quiet" size="sm">
          {label}
        </Button>
      </MenuTrigger>
      <MenuContent side="top">{children}</MenuContent>
    </Menu>
  )

export const BatchBar = ({
  count,
  isPartial,
  selection,
  onClear,
  onSelectAll,
  onTrash,
}: BatchBarProps) => (
  <FloatingActionBar mark="data-batch-bar">
    <Button size="sm" title={translate("batchTrash.clear")} onClick={onClear}>
      {translate("batchTrash.selected", { count })}
      <X aria-hidden className="size-3.5" />
    </Button>
    {isPartial && (
      <Button look="quiet" size="sm" onClick={onSelectAll}>
        {translate("batchTrash.selectAll")}
      </Button>
    )}
    <BarMenu
      label={translate("bulkEdit.editProperty")}
      hint={selection.fields.length ? null : noFieldsHint(selection)}
    >
      <BulkFieldMenu {...selection} />
    </BarMenu>
    <BarMenu
      label={translate("bulkEdit.convertType")}
      hint={selection.convertTargets.length ? null : translate("bulkEdit.noConvertTargets")}
    >
      <ConvertTargetMenu {...selection} />
    </BarMenu>
    <BarMenu label={translate("bulkEdit.layout")} hint={null}>
      <LayoutChoiceMenu {...selection} />
    </BarMenu>
    <Button look="quiet" size="sm" className="text-destructive" onClick={onTrash}>
      {translate("batchTrash.moveToTrash")}
    </Button>
  </FloatingActionBar>
)

// The actions for one row, or for the selection that the row belongs to

export interface RowMenuActions {
  readonly selected: ReadonlySet<string>
  readonly selection: SelectionActions
  readonly isProtected: (object: ObjectRecord) => boolean
  /** Trashes the object, or the whole selection if the object belongs to it. */
  readonly onTrash: (object: ObjectRecord) => void
}

interface RowActionsButtonProps {
  readonly object: ObjectRecord
  /** The actions at the moment when the menu opens. */
  readonly actions: () => RowMenuActions
}

interface RowMenuItemsProps extends RowActionsButtonProps {
  /** An element of the view. The object opens in the half of the window that it is in. */
  readonly anchor: () => Element | null
}

const SubMenu = ({
  label,
  hint,
  children,
}: {
  readonly label: string
  /** Why the menu is empty, or null if it isn't. */
  readonly hint: string | null
  readonly children: ReactNode
}) =>
  hint ? (
    <MenuItem disabled title={hint}>
      {label}
    </MenuItem>
  ) : (
    <MenuSub>
      <MenuSubTrigger>{label}</MenuSubTrigger>
      <MenuSubContent>{children}</MenuSubContent>
    </MenuSub>
  )

export const RowMenuItems = ({ object, anchor, actions }: RowMenuItemsProps) => {
  const { id } = object
  const { selected, selection, isProtected, onTrash } = actions()
  const isSelected = selected.has(id)
  const count = selected.size
  return (
    <>
      <MenuItem onSelect={() => openObjectFrom(anchor())(id)}>
        {translate("batchTrash.open")}
      </MenuItem>
      <MenuItem onSelect={() => openObjectInBackgroundTab(id)}>
        {translate("batchTrash.openNewTab")}
      </MenuItem>
      <MenuItem onSelect={() => openInPanel(id)}>{translate("batchTrash.openRight")}</MenuItem>
      <MenuItem onSelect={() => void copyNoteWebLink(id)}>
        {translate("batchTrash.copyLink")}
      </MenuItem>
      {isSelected && (
        <>
          <MenuSeparator />
          <SubMenu
            label={translate("bulkEdit.editSelected", { count })}
            hint={selection.fields.length ? null : noFieldsHint(selection)}
          >
            <BulkFieldMenu {...selection} />
          </SubMenu>
          <SubMenu
            label={translate("bulkEdit.convertSelected", { count })}
            hint={selection.convertTargets.length ? null : translate("bulkEdit.noConvertTargets")}
          >
            <ConvertTargetMenu {...selection} />
          </SubMenu>
          <SubMenu label={translate("bulkEdit.layout")} hint={null}>
            <LayoutChoiceMenu {...selection} />
          </SubMenu>
        </>
      )}
      <MenuSeparator />
      <MenuItem
        destructive
        disabled={!isSelected && isProtected(object)}
        onSelect={() => onTrash(object)}
      >
        {isSelected && count > 1
          ? translate("batchTrash.moveSelected", { count })
          : translate("batchTrash.moveToTrash")}
      </MenuItem>
    </>
  )
}

export const RowActionsButton = ({ object, actions }: RowActionsButtonProps) => {
  const button = useRef<HTMLButtonElement>(null)
  return (
    <Menu>
      <MenuTrigger asChild>
        <IconButton
          ref={button}
          size="sm"
          label={translate("batchTrash.rowActions", { title: object.title })}
          className="row-action aria-expanded:opacity-100!"
        >
          <Ellipsis aria-hidden className="size-3.5" />
        </IconButton>
      </MenuTrigger>
      <MenuContent align="end">
        <RowMenuItems object={object} anchor={() => button.current} actions={actions} />
      </MenuContent>
    </Menu>
  )
}
