import { flushSync } from "react-dom"
import { objectPath } from "#core/navigation/links/linkForms.ts"
import { getRouter } from "#core/navigation/routes/router.ts"
import { loadBody } from "#data/notes/bodyLoading.ts"
import { takeCaretAlong } from "#editor/surface/typeAhead.ts"
import { firstLineOf } from "#model/ops/blockContent.ts"
import { outlineStore, setEditing, showInMain } from "#model/store/outlineStore.ts"

/** The caret goes into the note that was just begun, before the browser paints it. */
const beginWriting = async (objectId: string, leaveCaret: () => void): Promise<void> => {
  const isWanted = () => getRouter().state.location.pathname === objectPath(objectId)
  await loadBody(objectId)
  if (!isWanted()) {
    leaveCaret()
    return
  }
  const tree = outlineStore.getState().trees.get(objectId)
  const first = tree && firstLineOf(tree)
  if (first === undefined) return leaveCaret()
  // While the notes are still being read, the page shows it only later, and would take the caret away.
  showInMain(objectId)
  flushSync(() => setEditing({ id: first, caret: "end", pane: "main" }))
}

/** `leaveCaret`, from `expectCaret`, is there when the note was begun here and is to be written in. */
export const openAndWrite = async (
  objectId: string,
  leaveCaret: (() => void) | null,
  { replace = false } = {},
): Promise<void> => {
  if (leaveCaret) takeCaretAlong(leaveCaret)
  try {
    await getRouter().navigate({ href: objectPath(objectId), replace })
    if (leaveCaret) await beginWriting(objectId, leaveCaret)
  } catch (error) {
    console.error(error)
    leaveCaret?.()
  }
}
