/** A row that one has pressed stays in its place until one presses elsewhere; all else shows at once. */
import { type RefObject, useEffect, useMemo, useReducer, useRef } from "react"
import { isInside, type OverlayName } from "#shared/lib/overlays.ts"

/** The field for new rows counts as one. Its id is empty. */
const rowSelector = "[data-row], [data-task-row], [data-new-row]"

/** A row's menu belongs to it. Whatever else opens one was pressed before. */
const popups: readonly OverlayName[] = ["popper", "dialog", "alertdialog"]

/**
 * What the list was made from when each of these rows was pressed, by the id of the row. A list that
 * sorts and filters them by that keeps their places. `place` names what is shown.
 */
export const useSteadyRows = <Data>(
  data: Data,
  place: string,
  list: RefObject<Element | null>,
): Map<string, Data> => {
  const [stay, leave] = useReducer((count: number) => count + 1, 0)
  const pressed = useMemo(() => new Map<string, Data>(), [place, stay])
  const latest = useRef({ data, pressed })
  latest.current = { data, pressed }
  useEffect(() => {
    let isElsewhere = false
    const press = ({ target }: Event) => {
      const row = target instanceof Element ? target.closest<HTMLElement>(rowSelector) : null
      const isHere = row !== null && list.current?.contains(row)
      isElsewhere = !isHere && !isInside(target, popups)
      if (!isHere) return
      const { data, pressed } = latest.current
      const id = row.dataset.row ?? row.dataset.taskRow ?? ""
      if (!pressed.has(id)) pressed.set(id, data)
    }
    const end = new AbortController()
    const { signal } = end
    addEventListener("pointerdown", press, { capture: true, signal })
    addEventListener("keydown", press, { capture: true, signal })
    // Only when the press is over, or the rows would carry away what is pressed.
    addEventListener("click", () => isElsewhere && latest.current.pressed.size && leave(), {
      signal,
    })
    // What is dragged goes where it is dropped.
    addEventListener("dragstart", () => latest.current.pressed.clear(), { signal })
    return () => end.abort()
  }, [list])
  return pressed
}
