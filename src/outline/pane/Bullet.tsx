import { translate } from "#model/i18n/translate.ts"
import { hasCoarsePointerOnly } from "#shared/lib/platform.ts"
import { startBulletDrag } from "../drag/bulletDrag.ts"
import type { RowContext } from "../kinds/rowKind.ts"

interface BulletProps extends RowContext {
  readonly number: number
  /** There are blocks under it that aren't shown. */
  readonly isFolded: boolean
  /** Only to hold on to, without a dot. */
  readonly isGrip: boolean
}

/** Stands before the text: a dot, or the number in a list. */
export const Bullet = ({ id, markerClass, openMenu, number, isFolded, isGrip }: BulletProps) => (
  <button
    type="button"
    tabIndex={-1}
    aria-label={`${number ? `${number}. ` : ""}${translate("blockRow.zoomInDragToMove")}`}
    title={hasCoarsePointerOnly() ? undefined : translate("blockRow.bulletHint")}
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
