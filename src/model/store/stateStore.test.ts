/*
 * Checks how the store delivers changes when a subscriber sets state again or throws during a
 * notification.
 */
import { expect, test, vi } from "vitest"
import { createStateStore } from "./stateStore.ts"

test("every subscriber sees every change once and in order, though one of them changes the state", () => {
  const store = createStateStore({ count: 0, doubled: 0 })
  const seen: Record<"early" | "late", string[]> = { early: [], late: [] }
  const record = (name: "early" | "late") =>
    store.subscribe((state, previous) => {
      seen[name].push(`${previous.count},${previous.doubled} > ${state.count},${state.doubled}`)
    })
  record("early")
  // Setting state here starts a nested notification, before `late` has heard of the first change.
  // It still gets both, since each subscriber walks the chain from its own place.
  store.subscribe(({ count }) => store.setState({ doubled: count * 2 }))
  const stop = record("late")
  store.setState({ count: 1 })
  const both = ["0,0 > 1,0", "1,0 > 1,2"]
  expect(seen).toEqual({ early: both, late: both })

  stop()
  // Equal values reach nobody, so `early` gains only the two entries from resetting `count`.
  store.setState(({ count }) => ({ count }))
  store.setState({ count: 0 })
  expect(seen).toEqual({ early: [...both, "1,2 > 0,2", "0,2 > 0,0"], late: both })
})

test("a subscriber that fails is reported and holds up nobody", () => {
  const tasks: (() => void)[] = []
  // Catches the rethrowing task, which would otherwise surface as an uncaught error outside the
  // test.
  vi.stubGlobal("queueMicrotask", (task: () => void) => tasks.push(task))
  const store = createStateStore({ count: 0 })
  const later = vi.fn()
  store.subscribe(() => {
    throw new Error("view")
  })
  store.subscribe(later)
  store.setState({ count: 1 })
  vi.unstubAllGlobals()
  expect(later).toHaveBeenCalledOnce()
  expect(tasks[0]).toThrow("view")
})
