/** Selects rows by their checkbox, by a press once some are selected, and by the menu of a row. */
import { type MouseEvent, type ReactNode, useRef } from "react"
import { translate } from "#model/i18n/translate.ts"
import type { ObjectRecord } from "#model/objects/objectRecord.ts"
import { Checkbox } from "#shared/controls/Checkbox.tsx"

/** What a list needs for selected rows. Absent if its rows can't be selected. */
export interface RowPicks {
  readonly selected: ReadonlySet<string>
  /** `wholeSet` means that the checkbox of a group or of the whole list was pressed. */
  readonly set: (ids: readonly string[], isOn: boolean, wholeSet?: boolean) => void
  readonly onMenu: (object: ObjectRecord, event: MouseEvent) => void
  /** The button that opens the actions for one row. */
  readonly actionsOf: (object: ObjectRecord) => ReactNode
}

/** What one row needs to be selected. */
export interface RowPick {
  readonly rowKey: string
  readonly checked: boolean
  /** Whether any row is selected. This is a function, so that rows aren't drawn again when it changes. */
  readonly isPicking: () => boolean
  readonly onPick: (rowKey: string, shift: boolean) => void
  readonly onMenu: RowPicks["onMenu"]
  readonly actionsOf: RowPicks["actionsOf"]
}

interface PickBoxProps {
  readonly label: string
  readonly checked: boolean | "indeterminate"
  readonly disabled?: boolean
  readonly onPick: (shift: boolean) => void
}

/** A checkbox that is hidden until a row is selected, or until the pointer or the focus is there. */
export const PickBox = ({ label, checked, disabled = false, onPick }: PickBoxProps) => (
  <Checkbox
    aria-label={label}
    checked={checked}
    disabled={disabled}
    data-pick=""
    className="pick-box"
    onMouseDown={event => {
      if (event.shiftKey) event.preventDefault()
    }}
    onClick={event => {
      event.stopPropagation()
      onPick(event.shiftKey)
    }}
  />
)

interface RowPickBoxProps {
  readonly object: ObjectRecord
  readonly pick: RowPick
}

export const RowPickBox = ({ object: { title }, pick }: RowPickBoxProps) => (
  <PickBox
    label={translate("batchTrash.select", { title })}
    checked={pick.checked}
    onPick={shift => pick.onPick(pick.rowKey, shift)}
  />
)

const controls =
  'a, button, input, textarea, select, [role="combobox"], [role="checkbox"], [contenteditable="true"]'
const ownMenus =
  'a[href], input, textarea, [contenteditable="true"], [contenteditable=""], [contenteditable="plaintext-only"]'

const isControl = ({ target }: MouseEvent) => (target as Element).closest(controls) !== null

const hasSelectedText = (row: Element): boolean => {
  const selection = document.getSelection()
  return Boolean(selection?.toString().trim()) && selection!.containsNode(row, true)
}

export const useRowPickHandlers = (object: ObjectRecord, pick: RowPick | undefined) => {
  /** Whether the row had selected text. The press for a context menu clears that before the menu opens. */
  const hadText = useRef(false)
  if (!pick) return {}
  return {
    onClick: (event: MouseEvent) => {
      if (!pick.isPicking() || event.metaKey || event.ctrlKey || isControl(event)) return
      pick.onPick(pick.rowKey, event.shiftKey)
    },
    onMouseDown: (event: MouseEvent) => {
      const opensMenu = event.button === 2 || (event.button === 0 && event.ctrlKey)
      hadText.current = opensMenu && hasSelectedText(event.currentTarget)
      if (event.shiftKey && pick.isPicking() && !isControl(event)) event.preventDefault()
    },
    onContextMenu: (event: MouseEvent) => {
      const isOthers = (event.target as Element).closest(ownMenus) !== null
      if (isOthers || hadText.current || hasSelectedText(event.currentTarget)) return
      event.preventDefault()
      pick.onMenu(object, event)
    },
  }
}
