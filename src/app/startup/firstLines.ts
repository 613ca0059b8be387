import { isNewDevice } from "#data/account/accountSwitch.ts"
import { firstSyncStore } from "#data/sync/firstSync.ts"
import { whenNotesRead } from "#model/store/outlineStore.ts"
import { pause } from "#shared/lib/pause.ts"

/** How long to wait at most, since a page without a note never shows lines. */
const patienceMs = 6000

/**
 * Resolves when the first lines are shown. On a new device the first note needs the whole
 * connection and processor, so other things wait for this.
 */
export const firstLinesShown = async (): Promise<void> => {
  const end = Date.now() + patienceMs
  while (!document.querySelector("[data-block-text]") && Date.now() < end) await pause(100)
}

/**
 * Resolves when the first note is drawn. Things below the text, or counts over all notes, take long
 * in a large library and wait for this.
 */
export const firstNoteDrawn = async (): Promise<void> => {
  await whenNotesRead()
  // In a background tab the browser draws no frames, hence the time limit.
  const frame = new Promise(resolve => requestAnimationFrame(() => setTimeout(resolve)))
  await Promise.race([frame, pause(200)])
}

/** Resolves when a new device has downloaded its notes; at once on any other device. */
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
