/** Keeps the rows of a view in their places while one of them is being edited. */
import { type RefObject, useEffect, useMemo, useState } from "react"
import { isLive } from "#model/objects/objectRecord.ts"
import type { OutlineState } from "#model/store/outlineState.ts"
import { useOutlineStore } from "#model/store/useOutlineStore.ts"
import type { ViewGroup } from "./viewGroups.ts"

type Groups = readonly ViewGroup[]

interface HeldRows {
  /** The id of the object whose row is being edited. */
  readonly id: string
  readonly groups: Groups
  readonly view: string
}

/** The groups with the objects as they are now. */
const renewed = (groups: Groups, objects: OutlineState["objects"]): Groups =>
  groups.map(group => ({
    ...group,
    objects: group.objects.flatMap(({ id }) => {
      const object = objects.get(id)
      return object && isLive(object) ? [object] : []
    }),
  }))

/**
 * A press or a key in a row holds the order until one leaves the row. Otherwise a new value by which the
 * view sorts, groups or filters would carry the row away from under the pointer. `view` names what is
 * shown: another view begins with its own order.
 */
export const useSteadyRows = (
  groups: Groups,
  view: string,
  list: RefObject<Element | null>,
): Groups => {
  const [held, setHeld] = useState<HeldRows | null>(null)
  const isHeld = held?.view === view
  const objects = useOutlineStore(state => (isHeld ? state.objects : null))
  const shown = useMemo(
    () => (isHeld && objects ? renewed(held.groups, objects) : groups),
    [isHeld, held, objects, groups],
  )
  const id = isHeld ? held.id : null

  useEffect(() => {
    const isRow = (state: string) =>
      id !== null && Boolean(list.current?.querySelector(`[data-row="${id}"]${state}`))
    const hasPointer = () => isRow(":hover")
    const hasPopup = () => isRow(":is([data-has-menu], :has([aria-expanded=true]))")
    let hadPointer = hasPointer()
    const follow = () => {
      const isLeft = hadPointer && !hasPointer()
      hadPointer = hasPointer()
      // The pointer also leaves the row for the menu that it has opened there.
      if (isLeft && !hasPopup()) setHeld(null)
    }
    const press = ({ target }: Event) => {
      const pressed = target instanceof Element && target.closest<HTMLElement>("[data-row]")
      if (pressed && list.current?.contains(pressed)) {
        const next = pressed.dataset.row!
        if (next !== id) setHeld({ id: next, groups: shown, view })
      } else if (!hasPopup()) setHeld(null)
    }
    const end = new AbortController()
    const options = { capture: true, signal: end.signal }
    if (id) addEventListener("pointermove", follow, options)
    addEventListener("pointerdown", press, options)
    addEventListener("keydown", press, options)
    return () => end.abort()
  }, [id, shown, view, list])
  return shown
}
