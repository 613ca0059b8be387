import { isNewDevice } from "#data/account/accountSwitch.ts"
import { firstSyncStore } from "#data/sync/firstSync.ts"
import { notesRead } from "#model/store/outlineStore.ts"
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

/**
 * Resolves once the page has drawn its first note. What shows below the text, or counts over all notes,
 * takes long in a large library and comes after that.
 */
export const firstNoteDrawn = async (): Promise<void> => {
  await notesRead()
  // Frames are only drawn where somebody sees them.
  const frame = new Promise(resolve => requestAnimationFrame(() => setTimeout(resolve)))
  await Promise.race([frame, pause(200)])
}

/** Over at once on a device that holds notes already. */
export const firstDownload = async (): Promise<void> => {
  if (!isNewDevice) return
  await new Promise<void>(resolve => {
    const end = firstSyncStore.subscribe(({ endedAt }) => {
      if (endedAt === null) return
      end()
      resolve()
    })
  })
}
