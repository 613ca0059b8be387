/**
 * The caret to come: one may begin to write before there is a line to write in, by a press, a key, or by
 * opening the application. Until the caret stands, a field out of sight has the focus: what is typed is text
 * from the first key on, and a phone shows its keyboard at once. The caret comes as soon as its pane shows
 * the note, and takes along what was typed; when it doesn't come, the note has that all the same.
 */
import type { EditorView } from "prosemirror-view"
import { journalNotes, routeDay } from "#core/navigation/notes/journalDays.ts"
import type { RouterState } from "#core/navigation/routes/createRouter.ts"
import { getRouter } from "#core/navigation/routes/router.ts"
import { objectIdOfPath, zoomIdOfPath } from "#core/navigation/routes/routes.ts"
import { rereadMarks } from "#data/bodies/bodyLoading.ts"
import { offlineStore } from "#data/bodies/offlineBodies.ts"
import { lastEmptyTailBlock } from "#model/blocks/blockSpecs.ts"
import { todayString } from "#model/dates/timeZone.ts"
import { translate } from "#model/i18n/translate.ts"
import { firstLineOf } from "#model/ops/blockContent.ts"
import { tellHand } from "#model/store/hand.ts"
import {
  type CaretRequest,
  type EditingState,
  isPanelPane,
  notePane,
  type ResolvedPane,
  resolvePane,
  resolveRedirect,
} from "#model/store/outlineState.ts"
import { outlineStore, setEditing, whenNotesRead } from "#model/store/outlineStore.ts"
import { focusPageTop } from "#shared/controls/focusPlace.ts"
import { attributeSelector, isInRightPanel } from "#shared/lib/domAttributes.ts"
import { pageOfFreeSpace } from "#shared/lib/freeSpace.ts"
import { afterWord, makeHiddenField, showBehind } from "#shared/lib/hiddenField.ts"
import { isComposingKey } from "#shared/lib/keyLayers.ts"
import { isInText } from "#shared/lib/keyOwner.ts"
import { isInside, onOutsidePress } from "#shared/lib/overlays.ts"
import { atPageEnd } from "#shared/lib/pageEnd.ts"
import { pause } from "#shared/lib/pause.ts"
import { undoRedoKey } from "../keys/undoRedoKey.ts"
import { isOnItsWay, writeAtEnd } from "./endOfText.ts"
import { forgetFirstWords, takeFirstField } from "./firstField.ts"
import { typeText } from "./typedKeys.ts"
import { type AwaitedNote, writeAtOnce, writeTypedText } from "./typedText.ts"

/** Where the caret goes once the pane shows the note. */
export interface Destination {
  readonly pane: string
  /**
   * "typed" is the end of the text, but a new line there only comes with the first letter: whoever just
   * reads leaves the note as it is. An id stands for the line with it.
   */
  readonly line: "first" | "end" | "typed" | Pick<EditingState, "id" | "cell">
  readonly caret?: CaretRequest
}

export interface ComingCaret {
  /** For when it won't come. */
  readonly leave: () => void
  /** Whoever has turned to another text since wants to write there, and not here. */
  readonly isLast: () => boolean
  /** For when it is known only later where the note will show. */
  readonly goTo: (destination: Destination) => void
}

interface Coming {
  readonly caret: ComingCaret
  readonly field: HTMLTextAreaElement
  readonly note: AwaitedNote
  /** The note or, until that is made, its day or the path of the page that waits for it. */
  page: string | null
  readonly endPlaces: () => void
  /** Null where somebody else places the caret. */
  to: Destination | null
}

let coming: Coming | null = null
let last: ComingCaret | null = null

export const isCaretComing = (): boolean => coming !== null

export const hasTypedAhead = (): boolean => Boolean(coming?.field.value)

/** Resolves when something is typed for it. */
export const typedAhead = (): Promise<unknown> =>
  new Promise(resolve => {
    if (hasTypedAhead()) resolve(null)
    else coming?.field.addEventListener("input", resolve, { once: true })
  })

/** For a block without text: the next keys are not for the expected one. */
export const leaveComingCaret = (): void => coming?.caret.leave()

/** A note that is being made has no address yet. */
export const isPageOf = (path: string, page: string | null): boolean => {
  const { objects, redirects } = outlineStore.getState()
  const objectId = objectIdOfPath(path)
  if (!page) return true
  if (objectId) return resolveRedirect(objectId, redirects) === resolveRedirect(page, redirects)
  const day = routeDay(path, null, todayString())
  const noteId = day && journalNotes({ objects, redirects }).get(day)
  return day !== null && [path, day, noteId].includes(page)
}

/**
 * Whoever goes elsewhere leaves the caret behind: its text may come much later, and the next letters are for
 * another. On the way to its own page it goes along.
 */
const leaveWithPage = ({ location }: RouterState, before: RouterState): void => {
  const { pathname } = location
  const isInMain = coming && !isPanelPane(coming.to?.pane ?? "main")
  if (!isInMain || pathname === before.location.pathname) return
  if (!isPageOf(pathname, coming!.page)) leaveComingCaret()
}

// Arriving

const freeLineInSight = ({ objectId, tree, scope }: ResolvedPane): string | null => {
  // From the empty line that stands in for a text the caret would go into the first line of that.
  if (isOnItsWay(objectId)) return null
  const line = lastEmptyTailBlock(tree, scope)
  return line && document.querySelector(attributeSelector("blockId", line)) && line
}

/** The page may show the whole note before it shows the block that its address names, with another end. */
const isZoomComing = ({ pane, scope }: ResolvedPane): boolean => {
  const zoomId = pane === "main" ? zoomIdOfPath(getRouter().state.location.pathname) : null
  return zoomId !== null && zoomId !== scope
}

/** Puts the caret into the text, if that is there; the editor then takes the letters over. */
const arrive = (): void => {
  const { editing } = outlineStore.getState()
  if (!coming?.to || editing) return
  const { field, page, to } = coming
  const { pane, line, caret = "end" } = to
  const shown = resolvePane(outlineStore.getState(), pane)
  if (!shown || shown.objectId !== page || isZoomComing(shown)) return
  if (line === "end" || (line === "typed" && field.value)) {
    writeAtEnd(pane, line === "end" ? caret : "end")
    return
  }
  const id =
    line === "first"
      ? firstLineOf(shown.tree, shown.scope)
      : line === "typed"
        ? freeLineInSight(shown)
        : line.id
  const cell = typeof line === "object" && line.cell
  if (id && shown.tree.blocks.has(id)) setEditing({ id, caret, pane, ...(cell && { cell }) })
  // Without a line the caret has nowhere to go; where a certain one is missing, another may follow.
  else if (line === "first") coming.caret.leave()
}

/** Not in the middle of the change that the store tells of. */
const arriveSoon = (): void => queueMicrotask(arrive)

// The last two say that a text has come, which may be the one that stands there already.
for (const store of [outlineStore, rereadMarks, offlineStore]) {
  store.subscribe(() => {
    if (coming?.to) arriveSoon()
  })
}

const learnId = async (expected: Coming): Promise<void> => {
  try {
    expected.page = expected.note.id ? await expected.note.id() : expected.note.idNow()
    if (coming === expected) arrive()
  } catch {
    // Whoever makes the note says so.
  }
}

// The field

const makeField = (beside: Element): HTMLTextAreaElement => {
  const field = takeFirstField() ?? makeHiddenField()
  // To ask for the place of the whole page would lay it out, which holds up its first lines.
  const { left, top, width, height } =
    beside === document.body ? new DOMRect() : beside.getBoundingClientRect()
  Object.assign(field.style, { left: `${left}px`, top: `${top}px` })
  // Lies over a pressed button, so that the second press of a double click doesn't take the focus.
  if (beside.matches("button")) {
    field.style.width = `${width}px`
    field.style.height = `${height}px`
  }
  return field
}

/** With nothing typed there is nothing to indent: Tab leads to the controls of the page, as from any field. */
const leaveByTab = (): void => {
  const name = isPanelPane(coming?.to?.pane ?? "main") ? "panelScroll" : "scroll"
  const page = document.querySelector<HTMLElement>(attributeSelector(name))
  leaveComingCaret()
  tellHand({ type: "screen" })
  if (page) focusPageTop(page)
}

const onKey = (event: KeyboardEvent): void => {
  const field = event.target as HTMLTextAreaElement
  if (event.key === "Tab" && !field.value && !isComposingKey(event)) {
    leaveByTab()
    return
  }
  const isTab = event.key === "Tab" && !event.shiftKey
  if (isTab) event.preventDefault()
  // Escape calls off a word there, and nothing else.
  if (isComposingKey(event)) return
  if (isTab) field.setRangeText("\t", field.selectionStart, field.selectionEnd, "end")
  // With nothing typed the keys are those of the notes.
  const step = field.value ? null : undoRedoKey(event)
  if (step) event.preventDefault()
  // While notes are busy the step waits, and so does the caret.
  const isCaretLeft = step ? !outlineStore.getState().mergeBusy : event.key === "Escape"
  if (isCaretLeft) leaveComingCaret()
  step?.()
}

/** Stands in the page until the application is drawn, and nothing else can be pressed by then. */
const isSkeleton = (target: EventTarget | null): boolean =>
  target instanceof Element && target.closest(".skeleton-page") !== null

/** Free space is that of its page's text: the field keeps the focus, and the caret comes at the end. */
const isForText = (event: Event, { to }: Coming): boolean => {
  if (!to) return false
  const page = pageOfFreeSpace(event.target)
  const isItsPage = page !== null && isInRightPanel(page) === isPanelPane(to.pane)
  if (!isItsPage && !isSkeleton(event.target)) return false
  event.preventDefault()
  return true
}

const listen = (expected: Coming): void => {
  const { field, caret } = expected
  field.addEventListener("keydown", onKey)
  field.addEventListener("input", arrive)
  // Another text that is pressed takes the caret, but not what was typed for this one.
  const endPresses = onOutsidePress(
    event => {
      if (coming === expected && isForText(event, expected)) return
      endPresses()
      caret.leave()
    },
    { ref: { current: field } },
  )
  field.addEventListener("blur", ({ relatedTarget }) => {
    // Whoever comes back to the window goes on in it, and so does who looks something up first.
    const isBack = !document.hasFocus() || isInside(relatedTarget, ["dialog", "editorPopup"])
    if (!isBack) caret.leave()
  })
}

/** Answers what was typed, unless that has found its place. */
const drop = (expected: Coming): string => {
  if (coming !== expected) return ""
  coming = null
  expected.endPlaces()
  expected.field.remove()
  return expected.field.value
}

interface Expectation {
  /** For those who hear the page. */
  readonly label?: string | null
  readonly to?: Destination
  readonly page?: string | null
  /** The text that the letters go on with, for when they wait so long that one looks for them. */
  readonly behind?: Element | null
}

/** To be called in the event itself; `beside` is what was pressed. */
export const expectCaret = (
  beside: Element,
  note: AwaitedNote,
  { label = beside.textContent, to, page = null, behind }: Expectation = {},
): ComingCaret => {
  leaveComingCaret()
  // The line that was left may be drawn anew, and would take the letters.
  if (to) setEditing(null)
  const caret: ComingCaret = {
    leave: () => {
      const text = drop(expected)
      if (text) void writeTypedText(text, note, () => forgetFirstWords(field))
    },
    isLast: () => {
      const { activeElement } = document
      return last === caret && (activeElement === field || !isInText(activeElement))
    },
    goTo: destination => {
      expected.to = destination
      if (coming === expected) arrive()
    },
  }
  const field = makeField(beside)
  const endPlaces = getRouter().store.subscribe(leaveWithPage)
  const expected: Coming = { caret, field, note, page, to: to ?? null, endPlaces }
  coming = expected
  last = caret
  field.ariaLabel = label
  listen(expected)
  if (!field.isConnected) document.body.append(field)
  if (behind) showBehind(field, behind)
  field.focus({ preventScroll: true })
  void learnId(expected)
  return caret
}

/** What is drawn inside a note, as its tabs, comes later than that. */
const longestDrawing = 3000

/** Goes on in a line that is drawn anew; where that doesn't show any more, at the end of its note. */
export const expectLine = (note: AwaitedNote, { pane, id, cell, caret }: EditingState): void => {
  const line = { id, ...(cell && { cell }) }
  const to = { pane, line, caret: { unscrolled: caret } }
  const coming = expectCaret(document.body, note, { label: translate("blockMenu.text"), to })
  const goOnAtEnd = async () => {
    await whenNotesRead()
    await pause(longestDrawing)
    coming.goTo({ pane: notePane(pane), line: "typed" })
  }
  void goOnAtEnd()
}

/** Moves the focus, once an input method has finished in the field, and writes what stands there. */
export const takeTyped = (focus: () => void, write: (text: string) => void): void => {
  const taken = coming
  if (!taken) {
    focus()
    return
  }
  const { field } = taken
  afterWord(field, () => {
    if (coming !== taken) return
    const { value } = field
    coming = null
    taken.endPlaces()
    focus()
    field.remove()
    // Blocks are drawn right now, and keys may draw others.
    queueMicrotask(() => {
      if (value) write(value)
      forgetFirstWords(field)
    })
  })
}

export const focusWithKeys = (view: EditorView, focus: () => void): void =>
  takeTyped(focus, text => typeText(view, text))

const writeWhileLeaving = (): void => {
  const expected = coming
  const text = expected && drop(expected)
  if (text) writeAtOnce(text, expected.note, () => forgetFirstWords(expected.field))
}
atPageEnd("take", writeWhileLeaving)
