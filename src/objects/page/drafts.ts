/** Drafts are texts for days and paths whose note could not be made, for instance because the disk is full. */
import { idAtPageEnd } from "#data/objects/byTitle.ts"
import { dailyNoteIdNow } from "#data/objects/datedNotes.ts"
import { type AwaitedNote, writeTypedText } from "#editor/nextWord/typedText.ts"
import { isDayString } from "#model/dates/dayMath.ts"
import { classIds } from "#model/objects/builtinClasses.ts"
import { createStateStore } from "#model/store/stateStore.ts"
import { atPageEnd } from "#shared/lib/pageEnd.ts"
import { PersistentMap } from "#shared/lib/persistentMap.ts"

/**
 * The drafts by the day or path of their note. An empty draft only means that the note could not be
 * created.
 */
export const draftsStore = createStateStore<{ readonly drafts: PersistentMap<string> }>({
  drafts: PersistentMap.empty(),
})

export const setDraft = (place: string, text: string | null): void =>
  draftsStore.setState(({ drafts }) => ({
    drafts: text === null ? drafts.delete(place) : drafts.set(place, text),
  }))

/** Without a text this only marks that the note could not be created. */
export const addToDraft = (place: string, text = ""): void =>
  setDraft(place, (draftsStore.getState().drafts.get(place) ?? "") + text)

export const noteIdAt = (place: string): string =>
  isDayString(place) ? dailyNoteIdNow(place) : idAtPageEnd(place, classIds.page)

/**
 * For `expectCaret`: a note that is being created. If that fails, the typed text becomes a draft.
 */
export const noteAt = (
  place: string,
  id: () => Promise<string>,
  idNow = () => noteIdAt(place),
): AwaitedNote => ({ id, idNow, keep: text => addToDraft(place, text) })

/**
 * Writes all drafts when the page is hidden or closed, as phones end hidden pages without notice.
 * The next page then creates the notes, once there is space. If the user comes back to this page,
 * the drafts are there again.
 */
const writeWhileLeaving = (): void => {
  for (const [place, text] of draftsStore.getState().drafts) {
    if (!text) continue
    setDraft(place, null)
    void writeTypedText(
      { text },
      { idNow: () => noteIdAt(place), keep: () => addToDraft(place, text) },
    )
  }
}
atPageEnd("take", writeWhileLeaving, writeWhileLeaving)

/** Writes the draft into the note when that has been created after all. */
export const writeDraft = async (place: string, objectId: string): Promise<void> => {
  const text = draftsStore.getState().drafts.get(place)
  setDraft(place, null)
  if (!text) return
  const keep = () => addToDraft(place, text)
  await writeTypedText({ text }, { idNow: () => objectId, keep })
}
