/**
 * What is typed, pressed or pasted before there is a line for it goes into that line later. From the press to
 * the line:
 * 1. An invisible field has the focus from the press on (`expectCaret`), so that no letter is lost and phones
 *    show their keyboard at once. The page shows its caret where the line will be (`ComingLine.tsx`). While the
 *    application itself still loads, the page's first script has made the field (`firstField.ts`). It holds
 *    letters, whole pastes and keys for formats (`heldText.ts`).
 * 2. Once its pane shows the note, the caret goes into the line (`arrival.ts`).
 * 3. The editor takes the focus and what was held (`focusWithHeldText`), and handles it like keys and pastes
 *    of this moment (`typedKeys.ts`).
 * 4. If the caret can't come, since the user has gone elsewhere or closes the page, the text is written into
 *    the note without it (`typedText.ts`).
 */
import type { EditorView } from "prosemirror-view"
import { scrollByKey } from "#core/navigation/keys/scrollKeys.ts"
import { dailyNoteDay, journalNotes, routeDay } from "#core/navigation/notes/journalDays.ts"
import type { RouterState } from "#core/navigation/routes/createRouter.ts"
import { getRouter, isNoteOnItsWay } from "#core/navigation/routes/router.ts"
import { objectIdOfPath } from "#core/navigation/routes/routes.ts"
import { rereadMarks } from "#data/bodies/bodyLoading.ts"
import { areTitlesKnown } from "#data/objects/findObjects.ts"
import { visibleBlockIds } from "#model/blocks/treeReading.ts"
import { todayString } from "#model/dates/timeZone.ts"
import { translate } from "#model/i18n/translate.ts"
import { isLive } from "#model/objects/objectRecord.ts"
import {
  type EditingState,
  isPanelPane,
  notePane,
  resolvePane,
  resolveRedirect,
} from "#model/store/outlineState.ts"
import { outlineStore, setEditing, whenNotesRead } from "#model/store/outlineStore.ts"
import { createStateStore } from "#model/store/stateStore.ts"
import { focusPageTop } from "#shared/controls/focusPlace.ts"
import { pageScrollers } from "#shared/lib/domAttributes.ts"
import { isFreeSpace } from "#shared/lib/freeSpace.ts"
import { afterWord, isComposingIn } from "#shared/lib/hiddenField.ts"
import { isComposingKey } from "#shared/lib/keyLayers.ts"
import { isInPopup, isInText } from "#shared/lib/keyOwner.ts"
import { onOutsidePress } from "#shared/lib/overlays.ts"
import { atPageEnd } from "#shared/lib/pageEnd.ts"
import { pause } from "#shared/lib/pause.ts"
import { pressedKey } from "#shared/lib/pressedKey.ts"
import { undoRedoKey } from "../keys/undoRedoKey.ts"
import { hasTrigger } from "../menus/triggers.ts"
import { type Destination, enterText, isZoomComing } from "./arrival.ts"
import { forgetFirstWords, takeFirstField } from "./firstField.ts"
import { isHeldKey } from "./heldKeys.ts"
import {
  type HeldText,
  heldIn,
  holdPaste,
  holdPiece,
  makeHoldingField,
  plainTextOfHeld,
  writeHeld,
} from "./heldText.ts"
import { type AwaitedNote, writeTypedText } from "./typedText.ts"

export interface ComingCaret {
  /** Gives the caret up. Its letters are still written into the note. */
  readonly leave: () => void
  /** Whether the user hasn't turned to another text since. */
  readonly isLast: () => boolean
  /** Sets the place later, if it isn't known from the start. */
  readonly goTo: (destination: Destination) => void
}

interface Coming {
  readonly caret: ComingCaret
  readonly field: HTMLTextAreaElement
  readonly note: AwaitedNote
  /** The id of the note. Before the note is made, its day or the path of the page that waits for it. */
  page: string | null
  /** Ends the listeners that aren't of the field. */
  readonly end: () => void
  /** Null if somebody else places the caret. */
  to: Destination | null
}

let coming: Coming | null = null

/** What a pane shows of the line that is about to come. */
interface ShownLine {
  readonly pane: string
  readonly page: string | null
  readonly text: string
}

export const comingLineStore = createStateStore<{ readonly line: ShownLine | null }>({ line: null })

const showLine = (): void => {
  const { to = null, page = null, field } = coming ?? {}
  const line = to && { pane: notePane(to.pane), page, text: plainTextOfHeld(heldIn(field!)) }
  if (line || comingLineStore.getState().line) comingLineStore.setState({ line })
}

let last: ComingCaret | null = null

export const isCaretComing = (): boolean => coming !== null

export const hasTypedAhead = (): boolean => Boolean(coming?.field.value)

/** Resolves when something was typed into the field. */
export const typedAhead = (): Promise<unknown> =>
  new Promise(resolve => {
    if (hasTypedAhead()) resolve(null)
    else coming?.field.addEventListener("input", resolve, { once: true })
  })

/** Pastes at the coming caret. */
export const pasteAhead = (data: DataTransfer): void => {
  if (!coming) return
  coming.field.focus({ preventScroll: true })
  holdPaste(coming.field, data)
}

/** Gives the caret up for a block without text, so that the next keys don't go to the expected line. */
export const leaveComingCaret = (): void => coming?.caret.leave()

/** Whether a path leads to the page of the note. A note that is being made has no address yet. */
export const isPageOf = (path: string, page: string | null): boolean => {
  const { objects, redirects } = outlineStore.getState()
  const objectId = objectIdOfPath(path)
  if (!page) return true
  if (objectId) return resolveRedirect(objectId, redirects) === resolveRedirect(page, redirects)
  const day = routeDay(path, null, todayString())
  const noteId = day && journalNotes({ objects, redirects }).get(day)
  return day !== null && [path, day, noteId].includes(page)
}

const isInMain = (): boolean => !isPanelPane(coming?.to?.pane ?? "main")

/** Gives the caret up when the user opens another page, where the next letters belong. */
const leaveWithPage = ({ location }: RouterState, before: RouterState): void => {
  const { pathname, query } = location
  const isSame = pathname === before.location.pathname && query === before.location.query
  const isOther = !isSame && !isPageOf(pathname, coming?.page ?? null)
  if (isOther && isInMain()) leaveComingCaret()
  else arriveSoon()
}

// Arriving

/** A day can get another note while the caret is on its way, which then goes into the one that the page shows. */
const isNoteFor = (page: string, shownId: string): boolean => {
  const { objects, redirects } = outlineStore.getState()
  const id = resolveRedirect(page, redirects)
  const day = dailyNoteDay(objects.get(id))
  const shown = objects.get(shownId)
  return id === shownId || (day !== null && dailyNoteDay(shown) === day && isLive(shown!))
}

/** Puts the caret into the text if that is there. The editor then takes the letters over. */
const arrive = (isWriting = hasTypedAhead()): void => {
  const { editing } = outlineStore.getState()
  if (!coming?.to || editing || isInPopup(document.activeElement)) return
  // The page before still stands there, and can't take the focus.
  if (isInMain() && isNoteOnItsWay(getRouter().state)) return
  const { field, page, to } = coming
  // The page would show a line for the word, and the word below that.
  if (isComposingIn(field)) return
  // Lists of notes and tags open only once their names are there, and the next keys choose in them.
  if (!areTitlesKnown() && hasTrigger(field.value)) return
  const shown = resolvePane(outlineStore.getState(), notePane(to.pane))
  if (!shown || !page || !isNoteFor(page, shown.objectId) || isZoomComing(shown)) return
  enterText(to, shown, isWriting)
}

/** Later, since the store is still changing. */
const arriveSoon = (): void => queueMicrotask(() => arrive())

outlineStore.subscribe(({ selection, editing }, before) => {
  if (!coming?.to) return
  const isInOther = editing && isPanelPane(editing.pane) !== isPanelPane(coming.to.pane)
  // The next keys are for the lines that were selected just now, or for the note beside this one.
  if (isInOther || (selection && selection !== before.selection)) leaveComingCaret()
  else arriveSoon()
})
// They tell that a text was loaded, which can be equal to the present one.
rereadMarks.subscribe(arriveSoon)

const learnId = async (expected: Coming): Promise<void> => {
  try {
    expected.page = expected.note.id ? await expected.note.id() : expected.note.idNow()
    if (coming !== expected) return
    showLine()
    arrive()
  } catch {
    // The code that makes the note reports the error, and leads to a page that takes the text.
    expected.page = null
  }
}

// The field

/** Whether the caret only comes with the first letter, however long that takes. */
const isForLetters = (): boolean =>
  coming?.to != null && "line" in coming.to && coming.to.line === "end"

const comingLine = (): Element | null => document.querySelector("[data-coming-line]")

/** With nothing typed, Tab leads to the controls of the page, as from any field. */
const leaveByTab = (): void => {
  const page = comingLine()?.closest<HTMLElement>(pageScrollers)
  leaveComingCaret()
  if (page) focusPageTop(page)
}

/** These lead from the line that is about to come into the one above it, as from any other line. */
const keysToLineAbove: ReadonlySet<string> = new Set(["ArrowUp", "ArrowLeft", "Backspace"])

/** False if the caret is out of sight. Whoever reads further up would lose the place. */
const enterLineAbove = (): boolean => {
  const shown = resolvePane(outlineStore.getState(), coming?.to?.pane ?? "main")
  const line = comingLine()?.getBoundingClientRect()
  const isInSight = line !== undefined && line.top > 0 && line.top < innerHeight
  if (!shown || shown.objectId !== coming?.page || !isInSight) return false
  const id = visibleBlockIds(shown.tree, shown.scope).at(-1)
  if (!id) return false
  leaveComingCaret()
  setEditing({ id, caret: "end", pane: shown.pane })
  return true
}

/** Keys of a caret that only waits. Returns whether the key was one. */
const pressUnused = (event: KeyboardEvent): boolean => {
  const { key, shiftKey } = event
  const { name, ctrl, alt, meta } = pressedKey(event)
  const leadsUp = keysToLineAbove.has(name) && !ctrl && !alt && !meta
  if (leadsUp && enterLineAbove()) event.preventDefault()
  else if (key === "Tab") leaveByTab()
  else if (key === "Enter" && !shiftKey) {
    event.preventDefault()
    // Begins the line, and isn't a line of its own.
    arrive(true)
  } else return scrollByKey(event)
  return true
}

const onKey = (event: KeyboardEvent): void => {
  const field = event.target as HTMLTextAreaElement
  // During a composition, Escape only cancels the word.
  if (isComposingKey(event)) return
  if (!field.value && isForLetters() && pressUnused(event)) return
  if (isHeldKey(event)) {
    event.preventDefault()
    holdPiece(field, event)
    return
  }
  // With nothing typed, the keys for undo and redo act on the notes.
  const step = field.value ? null : undoRedoKey(event)
  if (step) event.preventDefault()
  if (step || event.key === "Escape") leaveComingCaret()
  step?.()
}

/** Returns the function that ends the listeners outside of the field. */
const listen = (field: HTMLTextAreaElement, { leave }: ComingCaret): (() => void) => {
  field.addEventListener("keydown", onKey)
  field.addEventListener("input", () => {
    showLine()
    arrive()
  })
  field.addEventListener("compositionend", arriveSoon)
  field.addEventListener("focus", arriveSoon)
  // A press on something else takes the caret away. The typed letters still go to the expected text.
  const endPresses = onOutsidePress(event => {
    const isDoubleClick = event instanceof MouseEvent && event.detail > 1
    if (isDoubleClick || isFreeSpace(event.target)) event.preventDefault()
    else leave()
  })
  field.addEventListener("blur", ({ relatedTarget }) => {
    // The field stays for somebody who returns to the window or from a popup.
    if (document.hasFocus() && !isInPopup(relatedTarget)) leave()
  })
  const endPlaces = getRouter().store.subscribe(leaveWithPage)
  return () => {
    endPresses()
    endPlaces()
  }
}

/** Removes the field and returns its text. Null if that is empty or has found its place. */
const drop = (expected: Coming): HeldText | null => {
  if (coming !== expected) return null
  coming = null
  expected.end()
  expected.field.remove()
  showLine()
  return expected.field.value ? heldIn(expected.field) : null
}

interface Expectation {
  readonly to?: Destination
  readonly page?: string | null
}

/** Prepares a caret for the note. Must be called in the event itself. */
export const expectCaret = (
  note: AwaitedNote,
  { to, page = null }: Expectation = {},
): ComingCaret => {
  leaveComingCaret()
  // The old line can be drawn anew, and would then take the letters.
  if (to) setEditing(null)
  const caret: ComingCaret = {
    leave: () => {
      const held = drop(expected)
      if (held) void writeTypedText(held, note, () => forgetFirstWords(field))
    },
    isLast: () => {
      const { activeElement } = document
      return last === caret && (activeElement === field || !isInText(activeElement))
    },
    goTo: destination => {
      expected.to = destination
      if (coming !== expected) return
      showLine()
      arrive()
    },
  }
  const field = takeFirstField() ?? makeHoldingField()
  const end = listen(field, caret)
  const expected: Coming = { caret, field, note, page, to: to ?? null, end }
  coming = expected
  last = caret
  field.ariaLabel = translate("blockMenu.text")
  if (!field.isConnected) document.body.append(field)
  field.focus({ preventScroll: true })
  showLine()
  void learnId(expected)
  return caret
}

/** The longest wait for text that is drawn inside a note later, such as tabs. */
const longestDrawing = 3000

/** Continues in a line that is drawn anew, or at the end of its note if the line doesn't show any more. */
export const expectLine = (note: AwaitedNote, line: EditingState): void => {
  const to = { ...line, caret: { unscrolled: line.caret } }
  const coming = expectCaret(note, { to })
  const goOnAtEnd = async () => {
    await whenNotesRead()
    await pause(longestDrawing)
    coming.goTo({ pane: notePane(line.pane), line: "end" })
  }
  void goOnAtEnd()
}

/** Moves the focus and writes the field's text, once no word is being composed in the field. */
export const takeTyped = (focus: () => void, write: (held: HeldText) => void): void => {
  const taken = coming
  if (!taken) {
    // Selected lines over which a word is composed give the focus back at its end.
    if (!isComposingIn(document.activeElement)) focus()
    return
  }
  const { field } = taken
  afterWord(field, () => {
    if (coming !== taken) return
    const held = heldIn(field)
    coming = null
    taken.end()
    focus()
    field.remove()
    showLine()
    // Blocks are being drawn at this moment, and keys can draw others.
    queueMicrotask(() => {
      if (held.text) write(held)
      forgetFirstWords(field)
    })
  })
}

export const focusWithHeldText = (view: EditorView, focus: () => void): void =>
  takeTyped(focus, held => writeHeld(view, held))

/** Phones end hidden pages without notice. An empty field stays, since its writer may come back. */
const leaveWithWords = (): void => {
  if (hasTypedAhead()) leaveComingCaret()
}
atPageEnd("take", leaveWithWords, leaveWithWords)
