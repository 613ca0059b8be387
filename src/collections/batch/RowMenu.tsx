/** What can be done with one row, and with the selection that it belongs to. */
import { Ellipsis } from "lucide-react"
import { type ReactNode, useRef } from "react"
import { openObjectFrom, openObjectInBackgroundTab } from "#core/navigation/links/linkClicks.tsx"
import { copyNoteWebLink } from "#core/navigation/links/linkSharing.ts"
import { openInPanel } from "#core/navigation/tabs/panel.ts"
import { translate } from "#model/i18n/translate.ts"
import type { ObjectRecord } from "#model/objects/objectRecord.ts"
import { IconButton } from "#shared/controls/IconButton.tsx"
import { Menu, MenuContent, MenuItem, MenuSeparator, MenuTrigger } from "#shared/controls/Menu.tsx"
import { MenuSub, MenuSubContent, MenuSubTrigger } from "#shared/controls/MenuSub.tsx"
import {
  BulkFieldMenu,
  ConvertTargetMenu,
  LayoutChoiceMenu,
  noFieldsHint,
  type SelectionActions,
} from "./selectionActions.tsx"

/**
 * RowMenuItems reads these once for each render, so the wording, the submenus and the trash item
 * of one menu all rest on the same state.
 */
export interface RowMenuActions {
  readonly selected: ReadonlySet<string>
  readonly selection: SelectionActions
  /**
   * Asked only about a row outside the selection. For a selected row, trashing acts on the whole
   * selection and leaves protected objects out there.
   */
  readonly isProtected: (object: ObjectRecord) => boolean
  /** The whole selection when the row belongs to it. */
  readonly onTrash: (object: ObjectRecord) => void
}

interface RowActionsButtonProps {
  readonly object: ObjectRecord
  /** As they are when the menu opens. */
  readonly actions: () => RowMenuActions
}

interface RowMenuItemsProps extends RowActionsButtonProps {
  /** Where the view stands decides where the object opens. */
  readonly anchor: () => Element | null
}

/**
 * With a hint, the submenu gives way to a disabled item that carries the hint as its title, so the
 * action stays visible along with the reason why it can't be used. Null means that there is
 * something to choose.
 */
const SubMenu = ({
  label,
  hint,
  children,
}: {
  readonly label: string
  /** Why there is nothing in it. */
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

/**
 * Serves both the button of a row and the menu at the pointer. The first four items concern this
 * object alone; the bulk submenus appear only if the row is part of the selection, since they act
 * on all selected objects.
 */
export const RowMenuItems = ({ object, anchor, actions }: RowMenuItemsProps) => {
  const { id } = object
  const { selected, selection, isProtected, onTrash } = actions()
  const isSelected = selected.has(id)
  // The size of the selection even when this row lies outside it, so isSelected has to be checked
  // before the number is shown. With 3 rows selected, a selected row offers to move 3, while any
  // other row offers to move just itself.
  const count = selected.size
  // The anchor is called when an item is chosen, not while rendering, because the element behind
  // it may not exist yet at that point.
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

/**
 * Hands the actions on as a function instead of calling it, so the row needs no new props when the
 * selection changes.
 */
export const RowActionsButton = ({ object, actions }: RowActionsButtonProps) => {
  // Gives openObjectFrom an element inside this row, from which it can tell where the view stands.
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
