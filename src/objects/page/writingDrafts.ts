/** Drafts: what was typed for notes that could not be made, on a full disk for example. */
import { writeTypedText } from "#editor/surface/typeAhead.ts"
import { createStateStore } from "#model/store/stateStore.ts"
import { PersistentMap } from "#shared/lib/persistentMap.ts"

/** By the day or the path that the note is for. An empty draft says that it could not be made. */
export const draftsStore = createStateStore<{ readonly drafts: PersistentMap<string> }>({
  drafts: PersistentMap.empty(),
})

export const setDraft = (place: string, text: string | null): void =>
  draftsStore.setState(({ drafts }) => ({
    drafts: text === null ? drafts.delete(place) : drafts.set(place, text),
  }))

/** With no text it only tells that the note could not be made. */
export const addToDraft = (place: string, text = ""): void =>
  setDraft(place, (draftsStore.getState().drafts.get(place) ?? "") + text)

/** For `expectCaret`: writes what was typed into the note, or keeps it when there is none. */
export const writeOrKeep =
  (place: string, noteId: () => Promise<string>) =>
  async (text: string): Promise<void> => {
    try {
      await writeTypedText(await noteId(), text)
    } catch {
      addToDraft(place, text)
    }
  }

/** Once the note is there after all. */
export const writeDraft = async (place: string, objectId: string): Promise<void> => {
  const text = draftsStore.getState().drafts.get(place)
  setDraft(place, null)
  if (text) await writeOrKeep(place, async () => objectId)(text)
}
