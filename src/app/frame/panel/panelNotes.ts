/** Which notes the views of the panel are about. */
import { usePanelNoteTarget } from "#core/navigation/notes/currentNote.ts"
import { isLive, type ObjectRecord } from "#model/objects/objectRecord.ts"
import { isBlockTemplate } from "#model/objects/templateKeys.ts"
import { graphCenterStore } from "#model/store/graphCenter.ts"
import { useOutlineStore, useStateStore } from "#model/store/useOutlineStore.ts"

const useLiveObject = (id: string | null | undefined): ObjectRecord | null => {
  const object = useOutlineStore(({ objects }) => (id ? objects.get(id) : undefined))
  return object && isLive(object) ? object : null
}

export const canBeViewed = (object: ObjectRecord | null): object is ObjectRecord =>
  object !== null && !isBlockTemplate(object)

/** The note in the main area, which has none while it shows the global graph. */
export const usePanelMainNote = (): ObjectRecord | null => {
  const { path, id } = usePanelNoteTarget()
  return useLiveObject(path === "/graph" ? null : id)
}

/** Where the panel's graph stands on its walk. */
export const useWalkCenter = (): ObjectRecord | null =>
  useLiveObject(useStateStore(graphCenterStore, ({ center }) => center))
