import { flushSync } from "react-dom"
import { openObjectFrom } from "#core/navigation/links/linkClicks.tsx"
import { objectPath } from "#core/navigation/links/linkForms.ts"
import { getRouter, navigateToHref, navigateToObject } from "#core/navigation/routes/router.ts"
import { searchQuery } from "#core/navigation/routes/routes.ts"
import { activePanelTab, panelPaneKey, panelStore } from "#core/navigation/tabs/panel.ts"
import { findOrCreateTitled, idAtPageEnd, resolveOrCreateId } from "#data/objects/byTitle.ts"
import { areTitlesKnown, titlesKnown } from "#data/objects/findObjects.ts"
import { type ComingCaret, expectCaret } from "#editor/nextWord/comingCaret.ts"
import { rememberCaretOfPage } from "#editor/nextWord/returningCaret.ts"
import { type AwaitedNote, existingNote } from "#editor/nextWord/typedText.ts"
import { toIssue } from "#model/errors/appError.ts"
import { issueText, toastFailure } from "#model/errors/issueText.ts"
import { translate } from "#model/i18n/translate.ts"
import { outlineStore } from "#model/store/outlineStore.ts"
import { joinTitlePath, titlePathSteps } from "#model/titles/titlePaths.ts"
import { isInRightPanel } from "#shared/lib/domAttributes.ts"
import { showErrorToast } from "#shared/lib/toasts.ts"
import { addToDraft, noteAt } from "./drafts.ts"

/** Opens the note. `caret` is set when the user goes on writing in it. */
export const openAndWrite = async (
  objectId: string,
  caret: ComingCaret | null,
  { replace = false } = {},
): Promise<void> => {
  const path = objectPath(objectId)
  try {
    await getRouter().navigate({ href: path, replace })
    if (getRouter().state.location.pathname !== path) caret?.leave()
  } catch (error) {
    console.error(error)
    caret?.leave()
  }
}

/** Opens the note on the side of the window where the element is. */
const openAndWriteFrom = async (
  element: Element | null,
  objectId: string,
  caret: ComingCaret,
): Promise<void> => {
  if (!isInRightPanel(element)) return openAndWrite(objectId, caret)
  openObjectFrom(element)(objectId)
  const pane = panelPaneKey(activePanelTab(panelStore.getState())?.id ?? "")
  caret.goTo({ ...inMain, pane })
}

const inMain = { pane: "main", line: "empty" } as const

interface CaretOfNew extends ComingCaret {
  /**
   * Whether to open the note: not if the user is writing elsewhere by now, or has gone to another
   * page.
   */
  readonly isAwaited: (objectId?: string) => boolean
}

const placeNow = (): string => getRouter().state.location.pathname

const expectCaretOfNew = (note: AwaitedNote): CaretOfNew => {
  const askedAt = placeNow()
  rememberCaretOfPage()
  // Until the note is made, its caret belongs to this page. Whoever leaves that writes elsewhere.
  const caret = expectCaret(note, { to: inMain, page: askedAt })
  const isAwaited = (objectId?: string) =>
    caret.isLast() && [askedAt, objectId && objectPath(objectId)].includes(placeNow())
  return { ...caret, isAwaited }
}

/**
 * Opens a note that is still being created, on the side of the window with the element. Must be
 * called within the event, since all keys from then on are text for the note. Fails if the note
 * can't be created.
 */
export const openWhileMade = async (
  title: string,
  creation: Promise<string>,
  element: Element | null = null,
): Promise<void> => {
  // Draws the popup with the request as closed, since it keeps the focus until then.
  flushSync(() => {})
  const caret = expectCaretOfNew(noteAt(title, () => creation))
  try {
    const objectId = await creation
    if (caret.isAwaited(objectId)) return await openAndWriteFrom(element, objectId, caret)
    caret.leave()
  } catch (error) {
    caret.leave()
    throw error
  }
}

/**
 * Opens a note that was just created, on the side of the window with the element. Further keys are
 * text for it.
 */
export const openCreated = (element: Element | null, objectId: string): void => {
  const caret = expectCaretOfNew(existingNote(objectId))
  openAndWriteFrom(element, objectId, caret).catch(error => {
    console.error(error)
    caret.leave()
  })
}

/**
 * Opens the note, day or period with the title, or creates it. Must be called within the event,
 * since all keys from then on are text for a new note. If it can't be created, the page of its
 * title keeps the text as a draft.
 */
export const openOrCreateTitled = async (title: string, classId: string): Promise<void> => {
  const { saveState } = outlineStore.getState()
  // While the notes are being read, the id is used without waiting for the write. On a new device
  // that happens only after the first download, and the typed text needs a place before.
  const isInstant = saveState === "loading" && areTitlesKnown()
  let { objects } = outlineStore.getState()
  const findOrCreate = async () => {
    await titlesKnown()
    ;({ objects } = outlineStore.getState())
    return (await findOrCreateTitled(title, classId)).id
  }
  let caret: CaretOfNew | null = null
  const place = joinTitlePath(titlePathSteps(title).map(({ label }) => label))
  // Draws the popup with the title as closed, since it keeps the focus until then.
  flushSync(() => {})
  try {
    const creation = isInstant ? Promise.resolve(resolveOrCreateId(title, classId)) : findOrCreate()
    caret = expectCaretOfNew(
      noteAt(
        place,
        () => creation,
        () => idAtPageEnd(title, classId),
      ),
    )
    const id = await creation
    const isAwaited = caret.isAwaited(id)
    if (isAwaited && !objects.has(id)) return await openAndWrite(id, caret)
    caret.leave()
    if (isAwaited) navigateToObject(id)
  } catch (error) {
    addToDraft(place)
    const openDraft = () => navigateToHref(`/path${searchQuery({ p: place })}`)
    if (caret && !caret.isAwaited()) {
      caret.leave()
      const action = { label: translate("batchTrash.open"), run: openDraft }
      showErrorToast(issueText(toIssue(error)), { action })
      return
    }
    toastFailure(error)
    // The draft takes over the focus and the text that was typed until now.
    openDraft()
  }
}
