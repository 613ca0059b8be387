import { flushSync } from "react-dom"
import { objectPath } from "#core/navigation/links/linkForms.ts"
import { getRouter, navigateToHref, navigateToObject } from "#core/navigation/routes/router.ts"
import { searchQuery } from "#core/navigation/routes/routes.ts"
import { loadBody } from "#data/bodies/bodyLoading.ts"
import { findOrCreateTitled, resolveOrCreateId } from "#data/objects/byTitle.ts"
import { expectCaret, isCaretExpected, takeCaretAlong } from "#editor/surface/typeAhead.ts"
import { toastFailure } from "#model/errors/issueText.ts"
import { firstLineOf } from "#model/ops/blockContent.ts"
import { outlineStore, setEditing, showInMain } from "#model/store/outlineStore.ts"
import { joinTitlePath, titlePathSteps } from "#model/titles/titlePaths.ts"
import { addToDraft, noteAt } from "./StartWriting.tsx"

/** The caret goes into the note that was just begun, before the browser paints it. */
const beginWriting = async (objectId: string, leaveCaret: () => void): Promise<void> => {
  const isWanted = () => getRouter().state.location.pathname === objectPath(objectId)
  await loadBody(objectId)
  // Who has pressed another line meanwhile writes there.
  const isElsewhere = outlineStore.getState().editing !== null && !isCaretExpected()
  if (!isWanted() || isElsewhere) {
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

/**
 * Opens the note of that title, day or period. A new one is written in at once: to be called in the
 * event itself, since what is typed from then on is its text. When it can't be made, the page of its
 * title keeps both.
 */
export const openOrCreateTitled = async (title: string, classId: string): Promise<void> => {
  const { objects, saveState } = outlineStore.getState()
  // On a new device it is written only after the first download, and what is typed needs a place before.
  const isInstant = saveState === "loading"
  let leaveCaret: (() => void) | null = null
  const place = joinTitlePath(titlePathSteps(title).map(({ label }) => label))
  // The popup that the title was typed in has just been closed, and holds on to the focus until drawn.
  flushSync(() => {})
  try {
    const creation = isInstant
      ? Promise.resolve(resolveOrCreateId(title, classId))
      : findOrCreateTitled(title, classId).then(({ id }) => id)
    leaveCaret = expectCaret(
      document.activeElement ?? document.body,
      noteAt(
        place,
        () => creation,
        () => resolveOrCreateId(title, classId),
      ),
      title,
    )
    const id = await creation
    if (objects.has(id)) {
      leaveCaret()
      navigateToObject(id)
    } else await openAndWrite(id, leaveCaret)
  } catch (error) {
    toastFailure(error)
    addToDraft(place)
    // The draft takes the focus over from the expected caret, with what was typed by then.
    if (leaveCaret) takeCaretAlong(leaveCaret)
    navigateToHref(`/path${searchQuery({ p: place })}`)
  }
}
