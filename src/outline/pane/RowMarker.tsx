import { translate } from "#model/i18n/translate.ts"
import { dispatch } from "#model/store/outlineStore.ts"
import { keepFocus } from "#shared/controls/keepFocus.ts"
import { startBulletDrag } from "../drag/bulletDrag.ts"
import type { KindWidgetContext } from "../state/blockRegistries.ts"
import { useOutlineContext } from "../state/outlineContext.ts"

interface RowMarkerProps extends KindWidgetContext {
  /**
   * 0 if there is no number to show; the button then stays empty and data-number is left out.
   */
  readonly number: number
  /** There are blocks under it that aren't shown. */
  readonly isFolded: boolean
  /** Paragraphs of a document have no bullets. */
  readonly isDocument: boolean
}

/** What stands before the text: a bullet, a number or a checkbox. */
export const RowMarker = ({
  id,
  block: { kind },
  markerClass,
  openMenu,
  number,
  isFolded,
  isDocument,
}: RowMarkerProps) => {
  const { pane } = useOutlineContext()
  if (kind === "divider") return <span className={markerClass} />
  if (kind === "todo" || kind === "done") {
    const isDone = kind === "done"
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
  // A number rules out the grip: with number 2 a block gets "2." even in a document. Without one,
  // tabs get a grip everywhere, and in a document so does each kind that reaches this line except
  // bullet.
  const isGrip = !number && (kind === "tabs" || (isDocument && kind !== "bullet"))
  return (
    <button
      type="button"
      tabIndex={-1}
      aria-label={translate("blockRow.zoomInDragToMove")}
      data-bullet={isGrip ? "grip" : ""}
      data-number={number || undefined}
      data-folded={isFolded ? "" : undefined}
      className={`${markerClass} row-bullet`}
      onMouseDown={event => startBulletDrag(event, id)}
      onContextMenu={openMenu}
    >
      {number ? <span>{number}.</span> : null}
    </button>
  )
}
