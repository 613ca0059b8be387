// @vitest-environment happy-dom
import { act } from "react"
import { createRoot } from "react-dom/client"
import { expect, test, vi } from "vitest"
import { bumpDataVersion, setSaveState } from "#model/store/outlineStore.ts"
import { dataStore } from "./dataStore.ts"
import { type GraphConnections, useGraphConnections } from "./graphConnections.ts"

vi.stubGlobal("IS_REACT_ACT_ENVIRONMENT", true)

/**
 * Both views add their renders here, so the last entry belongs to whichever rendered last.
 */
const shown: GraphConnections[] = []

const View = () => {
  shown.push(useGraphConnections())
  return null
}

test("a view keeps its links while they are the same, and when a load fails", async () => {
  // Only the timers of the pause are faked; promises still settle by themselves within act.
  vi.useFakeTimers({ toFake: ["setTimeout", "clearTimeout"] })
  const read = vi.spyOn(dataStore, "graphConnections")
  const link = { source: "a", target: "b", kind: "wiki" } as const
  read.mockResolvedValue({ connections: [link] })
  const root = createRoot(document.createElement("div"))
  const draw = () => act(async () => root.render([<View key="1" />, <View key="2" />]))

  await draw()
  // The store is still loading, so the effect returns before it reads.
  expect(read).not.toHaveBeenCalled()
  await act(async () => setSaveState("saved"))
  // Two views are drawn, but they share the cached promise of this data version.
  expect(read).toHaveBeenCalledTimes(1)
  expect(shown.at(-1)).toMatchObject({ connections: [link], ready: true })
  const { connections } = shown.at(-1)!
  const save = () => act(async () => bumpDataVersion())
  const pause = () => act(async () => vi.advanceTimersByTime(1000))
  // While the user types, saves follow each other quickly.
  await save()
  // The second save clears the timer that the first one started, so the pause ends in a single
  // read.
  await save()
  expect(read).toHaveBeenCalledTimes(1)
  await pause()
  expect(read).toHaveBeenCalledTimes(2)
  expect(shown.at(-1)!.connections).toBe(connections)

  // One rejection is enough for both views: their timers fire together, and the second takes the
  // promise that the first has just cached.
  read.mockRejectedValueOnce(new Error("no database"))
  await save()
  await pause()
  expect(shown.at(-1)).toMatchObject({ connections, ready: true, error: "no database" })
  // After an error the load starts without a pause. The failed promise has left the cache, so this
  // reads anew.
  await act(async () => shown.at(-1)!.retry())
  expect(shown.at(-1)!.error).toBe(undefined)
  await act(async () => root.unmount())
  vi.useRealTimers()
})
