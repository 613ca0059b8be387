/** Bringing back an earlier version of a note is a step of undo like every other deed. */
import { showUndoToast } from "#data/undo/undoToasts.ts"
import type { DataChangeKind } from "#model/store/outlineState.ts"
import { sameValue } from "#shared/lib/sameValue.ts"
import {
  loadHistoryPoints,
  loadHistorySnapshot,
  restoreHistoryPoint,
  type VersionChange,
} from "./historyRequests.ts"
import type { HistorySnapshot } from "./historySnapshot.ts"

interface NoteVersion {
  readonly objectId: string
  readonly at: string
}

/** The server sends the lines in any order. */
const contentOf = ({ title, blocks }: HistorySnapshot) => ({
  title,
  blocks: Object.fromEntries(blocks.map(block => [block.id, block])),
})

const versions: DataChangeKind<NoteVersion> = {
  async move({ objectId, at }, to) {
    const [present] = await loadHistoryPoints(objectId)
    const [left, now] = await Promise.all([
      loadHistorySnapshot(objectId, at),
      loadHistorySnapshot(objectId, present?.at ?? at),
    ])
    // Another device has written in the note since.
    if (!sameValue(contentOf(left), contentOf(now))) return "noLongerFits"
    await restoreHistoryPoint(objectId, to.at)
    return "done"
  },
}

export const addVersionStep = (
  objectId: string,
  message: string,
  { before, after }: VersionChange,
): void =>
  showUndoToast({
    message,
    objectId,
    kind: versions,
    undo: { objectId, at: before },
    redo: { objectId, at: after },
  })
