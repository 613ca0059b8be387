/**
 * From the first press or key in one of its rows on, a list keeps its rows in their places until one goes on
 * elsewhere; what one sorts, searches, adds, drags or deletes there shows at once.
 */
import { type RefObject, useEffect, useReducer, useRef } from "react"
import { derivedFromObjects } from "#model/objects/objectGroups.ts"
import { isLive, type ObjectRecord } from "#model/objects/objectRecord.ts"
import { useOutlineStore } from "#model/store/useOutlineStore.ts"
import { hasFinePointer } from "#shared/lib/platform.ts"

/** The field for new rows is one, too: it would move away from the caret with the others. */
const rowSelector = "[data-row], [data-task-row], [data-new-row]"
/** What marks a row or button whose menu is open. The menu counts as a part of it. */
const openMenu = "[data-has-menu], [aria-haspopup][aria-expanded=true]"

const isThere = (object: ObjectRecord | undefined) => object !== undefined && isLive(object)

/** Another value after each deletion. */
const lastDeletion = derivedFromObjects(
  () => ({}),
  (old, now) => isThere(old) && !isThere(now),
)

/** What moves rows from within one of them ends with this, as a drag does by itself. */
export const showRowsAnew = (): void => void dispatchEvent(new Event("dragend"))

interface Held<Rows> {
  readonly rows: Rows
  readonly place: string
  readonly deletion: unknown
  /** The latest rows at a press beside the rows, as on a filter. The next ones are the answer to it. */
  readonly before?: Rows
}

/** `place` names what is shown: another page begins with its own rows. */
export const useSteadyRows = <Rows>(
  rows: Rows,
  place: string,
  list: RefObject<Element | null>,
): Rows => {
  // No state, since drawing the list again during a press could replace the pressed button.
  const held = useRef<Held<Rows> | null>(null)
  const [, draw] = useReducer((count: number) => count + 1, 0)
  const deletion = useOutlineStore(({ objects }) => lastDeletion(objects))
  const { current } = held
  const isHeld =
    current?.place === place && current.deletion === deletion && (current.before ?? rows) === rows
  const shown = isHeld ? current.rows : rows
  const latest = useRef({ rows, place, deletion, shown })
  latest.current = { rows, place, deletion, shown }
  useEffect(() => {
    if (!isHeld) held.current = null
  })

  useEffect(() => {
    let isElsewhere = false
    const release = () => {
      if (!held.current) return
      held.current = null
      draw()
    }
    const follow = ({ target, type }: Event) => {
      if (!list.current || !(target instanceof Element)) return
      const isInside = list.current.contains(target)
      // Whoever works in the rows with a mouse may have left the caret elsewhere, and press Shift.
      const isMouseHere = type !== "pointerdown" && list.current.matches(":hover")
      // A key that nothing has the focus for, as after a menu was closed, leads nowhere.
      const isNowhere = type !== "pointerdown" && target === document.body
      isElsewhere = !isInside && !isMouseHere && !isNowhere && !list.current.querySelector(openMenu)
      if (!isInside || type === "keyup") return
      const { shown, ...now } = latest.current
      if (target.closest(rowSelector)) held.current = { ...now, rows: shown }
      else if (held.current) held.current = { ...held.current, before: now.rows }
    }
    const end = new AbortController()
    const { signal } = end
    for (const type of ["pointerdown", "keydown", "keyup"]) {
      addEventListener(type, follow, { capture: true, signal })
    }
    // Only when the press is over, or the rows would carry away what is pressed.
    for (const type of ["click", "keyup"]) {
      addEventListener(type, () => isElsewhere && release(), { signal })
    }
    addEventListener("dragend", release, { signal })
    // Who puts the phone away has left, too.
    const hide = () => document.hidden && !hasFinePointer() && release()
    document.addEventListener("visibilitychange", hide, { signal })
    return () => end.abort()
  }, [list])
  return shown
}
