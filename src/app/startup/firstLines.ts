import { readDbOwner } from "#data/account/accountSwitch.ts"
import { firstSyncStore } from "#data/sync/firstSync.ts"
import { pause } from "#shared/lib/pause.ts"

/** A screen without a note has no lines to wait for. */
const patienceMs = 6000

/**
 * On a new device the first note needs the whole line and the whole processor: what can wait, waits until
 * its lines are there.
 */
export const firstLinesShown = async (): Promise<void> => {
  const end = Date.now() + patienceMs
  while (!document.querySelector("[data-block-text]") && Date.now() < end) await pause(100)
}

/** Over at once on a device that holds notes already. */
export const firstDownload = async (): Promise<void> => {
  if (readDbOwner() !== null) return
  await new Promise<void>(resolve => {
    const end = firstSyncStore.subscribe(({ endedAt }) => {
      if (endedAt === null) return
      end()
      resolve()
    })
  })
}
