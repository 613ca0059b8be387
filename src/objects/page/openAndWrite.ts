import { flushSync } from "react-dom"
import { openObjectFrom } from "#core/navigation/links/linkClicks.tsx"
import { objectPath } from "#core/navigation/links/linkForms.ts"
import { getRouter, navigateToHref, navigateToObject } from "#core/navigation/routes/router.ts"
import { searchQuery } from "#core/navigation/routes/routes.ts"
import { activePanelTab, panelPaneKey, panelStore } from "#core/navigation/tabs/panel.ts"
import { loadBody } from "#data/bodies/bodyLoading.ts"
import { findOrCreateTitled, resolveOrCreateId } from "#data/objects/byTitle.ts"
import {
  type AwaitedNote,
  existingNote,
  expectCaret,
  isCaretExpected,
  isLastBegun,
  takeCaretAlong,
} from "#editor/surface/typeAhead.ts"
import { toastFailure } from "#model/errors/issueText.ts"
import { firstLineOf } from "#model/ops/blockContent.ts"
import { outlineStore, setEditing, showInMain } from "#model/store/outlineStore.ts"
import { joinTitlePath, titlePathSteps } from "#model/titles/titlePaths.ts"
import { whenPaneShows } from "#outline/commands/partPanes.ts"
import { isInRightPanel } from "#shared/lib/domAttributes.ts"
import { addToDraft, noteAt } from "./StartWriting.tsx"

/** The caret goes into the note that was just begun, before the browser paints it. */
const beginWriting = async (objectId: string, leaveCaret: () => void): Promise<void> => {
  const isWanted = () => getRouter().state.location.pathname === objectPath(objectId)
  await loadBody(objectId)
  // Who has pressed another line meanwhile writes there.
  const isInLine = outlineStore.getState().editing !== null && !isCaretExpected()
  if (!isWanted() || isInLine || !isLastBegun(leaveCaret)) {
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

/** A second at most: the panel may be closed, or show another note by then. */
const longestDrawing = 60

/** In the half of the window that the element stands in. */
const openAndWriteFrom = async (
  element: Element | null,
  objectId: string,
  leaveCaret: () => void,
): Promise<void> => {
  if (!isInRightPanel(element)) return openAndWrite(objectId, leaveCaret)
  openObjectFrom(element)(objectId)
  const pane = panelPaneKey(activePanelTab(panelStore.getState())?.id ?? "")
  await loadBody(objectId)
  const write = () => {
    const tree = outlineStore.getState().trees.get(objectId)
    const first = tree && firstLineOf(tree)
    const isExpected = isCaretExpected() && isLastBegun(leaveCaret)
    if (first === undefined || !isExpected) leaveCaret()
    else setEditing({ id: first, caret: "end", pane })
  }
  whenPaneShows(pane, objectId, write, leaveCaret, longestDrawing)
}

/** The page of a note that was begun before may still come, and must not take the focus from this one. */
const expectCaretOfNew = (title: string, note: AwaitedNote): (() => void) => {
  const leaveCaret = expectCaret(document.activeElement ?? document.body, note, title)
  takeCaretAlong(leaveCaret)
  return leaveCaret
}

/**
 * Opens a note that is being made, at that element: to be called in the event itself, since what is typed
 * from then on is its text. Fails when it can't be made.
 */
export const openWhileMade = async (
  title: string,
  creation: Promise<string>,
  element: Element | null = null,
): Promise<void> => {
  // The popup that asked for it has just been closed, and holds on to the focus until drawn.
  flushSync(() => {})
  const note = noteAt(title, () => creation)
  const leaveCaret = expectCaretOfNew(title, note)
  try {
    const objectId = await creation
    if (isLastBegun(leaveCaret)) await openAndWriteFrom(element, objectId, leaveCaret)
  } catch (error) {
    leaveCaret()
    throw error
  }
}

/** Opens a note that was just made at that element; what is typed next is its text. */
export const openCreated = (element: Element | null, objectId: string): void => {
  const leaveCaret = expectCaret(document.body, existingNote(objectId), null)
  openAndWriteFrom(element, objectId, leaveCaret).catch(error => {
    console.error(error)
    leaveCaret()
  })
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
    leaveCaret = expectCaretOfNew(
      title,
      noteAt(
        place,
        () => creation,
        () => resolveOrCreateId(title, classId),
      ),
    )
    const id = await creation
    if (!isLastBegun(leaveCaret)) return
    if (objects.has(id)) {
      leaveCaret()
      navigateToObject(id)
    } else await openAndWrite(id, leaveCaret)
  } catch (error) {
    toastFailure(error)
    addToDraft(place)
    if (leaveCaret && !isLastBegun(leaveCaret)) return
    // The draft takes the focus over from the expected caret, with what was typed by then.
    navigateToHref(`/path${searchQuery({ p: place })}`)
  }
}
