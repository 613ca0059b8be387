/** How rows are selected: by their box, by a press once some are selected, and by the row menu. */
import { type MouseEvent, type ReactNode, useRef } from "react"
import { translate } from "#model/i18n/translate.ts"
import type { ObjectRecord } from "#model/objects/objectRecord.ts"
import { Checkbox } from "#shared/controls/Checkbox.tsx"

/** What a list does with selected rows; absent where rows can't be selected. */
export interface RowPicks {
  readonly selected: ReadonlySet<string>
  /** `wholeSet`: a box that stands for all or for a group was pressed. */
  readonly set: (ids: readonly string[], isOn: boolean, wholeSet?: boolean) => void
  readonly onMenu: (object: ObjectRecord, event: MouseEvent) => void
  /** The button with the actions of one row. */
  readonly actionsOf: (object: ObjectRecord) => ReactNode
}

/** The part of it that concerns one row. */
export interface RowPick {
  readonly rowKey: string
  readonly checked: boolean
  /** Whether anything is selected, asked at a press: rows are not drawn again for it. */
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

/** Out of sight until something is selected, or the pointer or the focus is there. */
export const PickBox = ({ label, checked, disabled = false, onPick }: PickBoxProps) => (
  <Checkbox
    aria-label={label}
    checked={checked}
    disabled={disabled}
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
  /** The press of a context menu takes the selected text away before the menu comes. */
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
