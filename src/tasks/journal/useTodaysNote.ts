import { type RefObject, useEffect, useState } from "react"
import { ensureTodayOnceCaughtUp } from "#data/objects/datedNotes.ts"
import { showSaveFailure } from "#data/objects/recordChanges.ts"
import { createdHere } from "#data/saving/creations.ts"
import { firstSyncStore } from "#data/sync/firstSync.ts"
import { syncStatusStore } from "#data/sync/syncStatusStore.ts"
import { expectCaret, isCaretExpected, isLastBegun, typedAhead } from "#editor/surface/typeAhead.ts"
import { translate } from "#model/i18n/translate.ts"
import { outlineStore } from "#model/store/outlineStore.ts"
import { noteAt } from "#objects/page/StartWriting.tsx"
import { pause } from "#shared/lib/pause.ts"

/** Nothing on the page has the focus, so that typed keys would be commands. */
export const isIdle = (): boolean =>
  document.activeElement === document.body && !outlineStore.getState().selection

/** The first download of a device may cover the page, and then has the focus until it is over. */
const isCovered = (): boolean => document.activeElement?.closest("[data-first-sync]") != null

export const whenUncovered = async (): Promise<void> => {
  while (isCovered()) await pause(16)
}

const isAfterFirstDownload = (): boolean =>
  firstSyncStore.getState().startedAt !== null && (isIdle() || isCovered())

/** How long whoever writes may wait for what the other devices did: the letters show only in the note. */
const longestWait = 1000
/** While the server answers: a day that was planned on another device would get a second note. */
const longestDownload = 5000

const writingWaits = async (): Promise<void> => {
  await typedAhead()
  const start = Date.now()
  await pause(longestWait)
  const isServerThere = () => {
    const { connected, connecting } = syncStatusStore.getState()
    return connected || connecting
  }
  while (isServerThere() && Date.now() < start + longestDownload) await pause(100)
}

/**
 * Makes today's note where it is missing, the only one that is made without being asked for; after a
 * failure not again. Whoever has begun nothing else writes in it from the first key on: `onBegun` then
 * hears of the note.
 */
export const useTodaysNote = (
  missingDay: string | null,
  page: RefObject<HTMLElement | null>,
  onBegun: (noteId: string) => void,
): void => {
  const [failedDay, setFailedDay] = useState<string | null>(null)
  const day = missingDay === failedDay ? null : missingDay
  useEffect(() => {
    if (!day) return
    const note = noteAt(day, async () => {
      const noteId = await creation
      if (!noteId) throw new Error("the day's note was removed on another device")
      return noteId
    })
    let isOthers = false
    let leaveCaret: (() => void) | null = null
    let begin = () => {}
    const isExpected = new Promise<void>(resolve => {
      begin = resolve
    })
    const expect = () => {
      if (isOthers || !page.current) return
      leaveCaret = expectCaret(page.current, note, translate("journal.startWriting"))
      begin()
    }
    const expectWhenUncovered = async () => {
      await whenUncovered()
      if (isIdle()) expect()
    }
    void expectWhenUncovered()
    const creation = ensureTodayOnceCaughtUp(day, isExpected.then(writingWaits))
    creation.then(
      noteId => {
        const isNew = noteId !== undefined && createdHere.has(noteId)
        const isAwaited = leaveCaret && isLastBegun(leaveCaret) && isCaretExpected()
        const isWanted = isAwaited || isAfterFirstDownload()
        if (!isNew || !isWanted) {
          isOthers = true
          leaveCaret?.()
          return
        }
        // The note has yet to be drawn, and letters would be commands until then.
        if (!isCaretExpected()) expect()
        onBegun(noteId)
      },
      error => {
        leaveCaret?.()
        showSaveFailure(error)
        setFailedDay(day)
      },
    )
  }, [day, page, onBegun])
}
