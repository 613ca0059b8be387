/*
 * Defines the rows for open and finished tasks, which share one checkbox as their marker. The
 * checkbox reads its state from the block's kind, and a click dispatches the other kind, after
 * which the row takes the other definition.
 */
import { plainLayout, type RowContext, type RowKind } from "../rowKind.ts"
import "./todo.css"
import { translate } from "#model/i18n/translate.ts"
import { dispatch } from "#model/store/outlineStore.ts"
import { keepFocus } from "#shared/controls/useFocusReturn.tsx"

export const TodoCheckbox = ({ id, block, pane, markerClass, openMenu }: RowContext) => {
  const isDone = block.kind === "done"
  return (
    <button
      type="button"
      role="checkbox"
      tabIndex={-1}
      aria-checked={isDone}
      aria-label={translate(isDone ? "blockRow.markAsIncomplete" : "blockRow.markAsComplete")}
      className={`${markerClass} row-check`}
      onMouseDown={keepFocus}
      onClick={() =>
        dispatch({ type: "setKind", ids: [id], kind: isDone ? "todo" : "done" }, undefined, pane)
      }
      onContextMenu={openMenu}
    />
  )
}

export const todo: RowKind = { marker: row => <TodoCheckbox {...row} />, hasHandle: true }

export const done: RowKind = { ...todo, layout: { ...plainLayout, text: "row-done" } }
