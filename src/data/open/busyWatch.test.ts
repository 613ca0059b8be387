/*
 * Runs the watch on fake timers with a database whose queries stay open until `answer` is called,
 * and follows the shown reason from none to "busy", then "resync", and to the end of the message.
 */
import { expect, test, vi } from "vitest"
import { firstSyncOverlayPhase, firstSyncStore } from "../sync/firstSync.ts"
import { type SyncDatabase, setDatabaseFactory } from "../sync/syncDatabase.ts"
import { startConnectAndBusyWatch } from "./busyWatch.ts"

test("a database that doesn't answer for a second while many changes arrive is told of", async () => {
  vi.useFakeTimers()
  const status = { connected: true, connecting: false, downloading: true }
  const receiving = (totalOperations: number) => ({
    ...status,
    downloadProgress: { downloadedOperations: 10, totalOperations },
  })
  let answer = () => {}
  let listener: ((status: object) => void) | undefined
  const database = {
    currentStatus: status,
    connect: async () => {},
    waitForStatus: async () => {},
    get: () => new Promise<void>(resolve => (answer = resolve)),
    registerListener: ({ statusChanged }: { statusChanged: (status: object) => void }) => {
      listener = statusChanged
      return () => {
        listener = undefined
      }
    },
  }
  setDatabaseFactory(() => database as unknown as SyncDatabase)
  startConnectAndBusyWatch()

  // The first probe starts at 1000 ms and is answered at 1900, before it would count as busy at
  // 2000. The second starts at 2000 and stays open, so the database is busy from 3000 on.
  await vi.advanceTimersByTimeAsync(1900)
  answer()
  await vi.advanceTimersByTimeAsync(1000)
  expect(firstSyncStore.getState().reason).toBeNull()
  await vi.advanceTimersByTimeAsync(1200)
  // 57 operations are below the limit of 1000, so nothing is shown although the database is busy.
  listener!(receiving(57))
  expect(firstSyncStore.getState().reason).toBeNull()
  listener!(receiving(2000))
  expect(firstSyncStore.getState().reason).toBe("busy")
  listener!(receiving(9000))
  expect(firstSyncStore.getState()).toMatchObject({ reason: "resync", done: 10, total: 9000 })
  answer()
  // No time passes here; the probe only gets to go on after its answer.
  await vi.advanceTimersByTimeAsync(0)
  expect(listener).toBeUndefined()
  expect(firstSyncOverlayPhase(firstSyncStore.getState(), Date.now() + 5000)).toBe("none")
})
