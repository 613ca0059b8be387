/** Keeps the rows of a list in their places while a hand works in them. */
import { type RefObject, useEffect, useReducer, useRef } from "react"
import { flushSync } from "react-dom"
import { isLive } from "#model/objects/objectRecord.ts"
import { outlineStore } from "#model/store/outlineStore.ts"
import { useOutlineStore } from "#model/store/useOutlineStore.ts"
import { focusFirst, rememberPlace } from "./focusPlace.ts"

const rowSelector = ":is([data-row], [data-task-row])"

const openPopup = `${rowSelector}:is([data-has-menu], :has([aria-haspopup][aria-expanded=true]))`

type List = RefObject<Element | null>

const rowAt = ({ target }: Event, list: List): HTMLElement | null => {
  const row = target instanceof Element ? target.closest<HTMLElement>(rowSelector) : null
  return row && list.current?.contains(row) ? row : null
}

const idOf = ({ dataset }: HTMLElement): string => (dataset.row ?? dataset.taskRow)!

/** After this time without a movement, a press or a key, the hand rests. */
const restMs = 2500

interface Held<Rows> {
  readonly rows: Rows
  readonly place: string
  /** The id of the object whose row was pressed last. */
  readonly id: string
  /** Rows of the trash aren't. */
  readonly wasLive: boolean
}

const isLiveIn = (objects: ReturnType<typeof outlineStore.getState>["objects"], id: string) => {
  const object = objects.get(id)
  return object !== undefined && isLive(object)
}

/**
 * A press or a key in a row holds what is shown around it, until the hand rests or goes on elsewhere.
 * `place` names what is shown: another page begins with its own state.
 */
export const useSteadyView = <Rows>(rows: Rows, place: string, list: List): Rows => {
  // No state, since drawing the list again during a press could replace the pressed button.
  const held = useRef<Held<Rows> | null>(null)
  const [, draw] = useReducer((count: number) => count + 1, 0)
  // Whoever deletes a row wants to see it go.
  const isDeleted = useOutlineStore(
    ({ objects }) => held.current?.wasLive === true && !isLiveIn(objects, held.current.id),
  )
  const isHeld = held.current?.place === place && !isDeleted
  const shown = isHeld ? held.current!.rows : rows
  const latest = useRef({ rows: shown, place })
  latest.current = { rows: shown, place }
  useEffect(() => {
    if (!isHeld) held.current = null
  })

  useEffect(() => {
    let rest: ReturnType<typeof setTimeout>
    let isElsewhere = false
    const hasPopup = () => Boolean(list.current?.querySelector(openPopup))
    const release = () => {
      clearTimeout(rest)
      if (!held.current) return
      held.current = null
      const { activeElement, body } = document
      const hasFocus =
        activeElement?.matches(":focus-visible") && list.current?.contains(activeElement)
      const findNext = hasFocus ? rememberPlace(activeElement!) : null
      flushSync(draw)
      if (findNext && document.activeElement === body) focusFirst(findNext())
    }
    const wait = () => {
      clearTimeout(rest)
      if (held.current) rest = setTimeout(() => (hasPopup() ? wait() : release()), restMs)
    }
    const press = (event: Event) => {
      const row = rowAt(event, list)
      isElsewhere = !row && !hasPopup()
      if (row) {
        const id = idOf(row)
        const wasLive = isLiveIn(outlineStore.getState().objects, id)
        held.current = { id, wasLive, ...latest.current }
      }
      if (isElsewhere && event.type === "keydown") release()
      wait()
    }
    const end = new AbortController()
    const options = { capture: true, passive: true, signal: end.signal }
    for (const type of ["pointerdown", "keydown"]) addEventListener(type, press, options)
    for (const type of ["pointermove", "scroll"]) addEventListener(type, wait, options)
    // Only when a press is over, or the rows would carry away the button that is pressed.
    addEventListener("click", () => isElsewhere && release(), { signal: end.signal })
    // A card that was dropped moves at once.
    addEventListener("dragend", release, options)
    return () => {
      clearTimeout(rest)
      end.abort()
    }
  }, [list])
  return shown
}

/** Nobody sees that a row has moved and presses it in less time than this. */
const reactionMs = 300

interface PlacedRow {
  readonly id: string
  readonly x: number
  readonly y: number
  readonly width: number
  readonly height: number
}

/** The rows with their places in the list, whatever the page is scrolled to. */
const placedRows = (list: Element): PlacedRow[] => {
  const { left, top } = list.getBoundingClientRect()
  return [...list.querySelectorAll<HTMLElement>(rowSelector)].map(row => {
    const { x, y, width, height } = row.getBoundingClientRect()
    return { id: idOf(row), x: x - left, y: y - top, width, height }
  })
}

const boxesOf = (row: Element) => [...row.querySelectorAll<HTMLElement>("[role=checkbox]")]

/**
 * Leads a press on a checkbox to the row that stood there a moment ago, at which it was aimed. Rows may
 * move just before the press, as when the hand has rested or another device has added one.
 */
const useAimedTicks = (shown: unknown, list: List): void => {
  const places = useRef({ before: [] as PlacedRow[], now: [] as PlacedRow[], changedAt: 0 })
  useEffect(() => {
    places.current = { ...places.current, before: places.current.now, changedAt: performance.now() }
    // Measured once the change is painted, or it would be laid out twice.
    let timer: ReturnType<typeof setTimeout>
    const frame = requestAnimationFrame(() => {
      timer = setTimeout(() => {
        if (list.current) places.current.now = placedRows(list.current)
      })
    })
    return () => {
      cancelAnimationFrame(frame)
      clearTimeout(timer)
    }
  }, [shown, list])
  useEffect(() => {
    /** The id of the row that was meant, if another one was hit. */
    let missed: string | null = null
    const aim = (event: PointerEvent) => {
      missed = null
      const row = rowAt(event, list)
      if (!row) return
      const { before, changedAt } = places.current
      if (performance.now() - changedAt > reactionMs) {
        places.current.now = placedRows(list.current!)
        return
      }
      const { left, top } = list.current!.getBoundingClientRect()
      const [x, y] = [event.clientX - left, event.clientY - top]
      const aimed = before.find(
        each => x >= each.x && x < each.x + each.width && y >= each.y && y < each.y + each.height,
      )
      missed = aimed && aimed.id !== idOf(row) ? aimed.id : null
    }
    const press = (event: MouseEvent) => {
      const box = event.target instanceof Element && event.target.closest("[role=checkbox]")
      const row = rowAt(event, list)
      if (missed === null || !event.detail || !box || !row) return
      event.preventDefault()
      event.stopPropagation()
      const rows = [...list.current!.querySelectorAll<HTMLElement>(rowSelector)]
      const meant = rows.find(each => idOf(each) === missed)
      if (meant) boxesOf(meant)[boxesOf(row).indexOf(box as HTMLElement)]?.click()
    }
    const end = new AbortController()
    const options = { capture: true, signal: end.signal }
    addEventListener("pointerdown", aim, options)
    addEventListener("click", press, options)
    return () => end.abort()
  }, [list])
}

/**
 * Keeps the rows of a list as they are while a hand works in them. Otherwise a task that is ticked would
 * leave, and the next press would hit another one than the user sees. Rows show their objects as they
 * are now.
 */
export const useSteadyRows = <Rows>(rows: Rows, place: string, list: List): Rows => {
  const shown = useSteadyView(rows, place, list)
  useAimedTicks(shown, list)
  return shown
}
