/*
 * Draws the round trip of a task's check mark: the block's kind decides whether it is checked, and
 * a click dispatches the opposite kind for this one block. No state is kept here, so the mark
 * follows the store.
 */
import { translate } from "#model/i18n/translate.ts"
import { dispatch } from "#model/store/outlineStore.ts"
import { keepFocus } from "#shared/controls/keepFocus.ts"
import type { RowContext } from "../rowKind.ts"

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
