/*
 * Shows the toolbar for the selected rows: the count with a button that clears it, a button to
 * select the rest, three menus and a trash button. It keeps no state: the count, the choices and
 * the callbacks come from the caller, and a click goes straight to one of those callbacks. A menu
 * with no entries gives way to a button whose tooltip says why.
 */
import { X } from "lucide-react"
import type { ReactNode } from "react"
import { translate } from "#model/i18n/translate.ts"
import { Button } from "#shared/controls/Button.tsx"
import { HintTooltip } from "#shared/controls/HintTooltip.tsx"
import { Menu, MenuContent, MenuTrigger } from "#shared/controls/Menu.tsx"
import { FloatingActionBar } from "../lists/FloatingActionBar.tsx"
import {
  BulkFieldMenu,
  ConvertTargetMenu,
  LayoutChoiceMenu,
  noFieldsHint,
  type SelectionActions,
} from "./selectionActions.tsx"

interface BatchBarProps {
  readonly count: number
  /** There is more to select. */
  readonly isPartial: boolean
  /**
   * Spread whole into each of the three menus, and its empty lists decide which menus show a hint
   * instead.
   */
  readonly selection: SelectionActions
  readonly onClear: () => void
  readonly onSelectAll: () => void
  readonly onTrash: () => void
}

/**
 * A hint replaces the whole menu, so there is nothing to open. The button is marked with
 * aria-disabled rather than disabled, since a disabled button gets no focus or pointer events and
 * the tooltip would never show.
 */
const BarMenu = ({
  label,
  hint,
  children,
}: {
  readonly label: string
  /** Why it can't be opened. */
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

/**
 * The layout menu passes null as its hint, as its choices don't depend on what is selected.
 */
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
