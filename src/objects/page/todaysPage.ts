/**
 * Today's page can be written in from the moment when the user opens the application or the page.
 * What is typed next becomes a new line at the end of the day's text. The line is only created with
 * the first letter, so that reading changes nothing.
 */
import { useEffect } from "react"
import { flushSync } from "react-dom"
import { dailyNoteDay, journalNotes } from "#core/navigation/notes/journalDays.ts"
import { readAddress } from "#core/navigation/routes/createRouter.ts"
import { navigateToHref } from "#core/navigation/routes/router.ts"
import { dayOfJournalPath, objectIdOfPath } from "#core/navigation/routes/routes.ts"
import { ensureDailyNote, ensureTodayOnceCaughtUp } from "#data/objects/datedNotes.ts"
import { maySetCaret, readingModePref } from "#data/prefs/editorPrefs.ts"
import { currentPref } from "#data/prefs/preference.ts"
import { createdHere } from "#data/saving/creations.ts"
import { homeObjectId } from "#data/sync/syncDatabase.ts"
import { syncStatusStore } from "#data/sync/syncStatusStore.ts"
import {
  expectCaret,
  expectLine,
  isCaretComing,
  isPageOf,
  typedAhead,
} from "#editor/nextWord/comingCaret.ts"
import {
  dropFirstField,
  type FirstWords,
  isFirstFieldUsed,
  isTodaysAddress,
  storeFirstWords,
  type WrittenLine,
  writtenLine,
} from "#editor/nextWord/firstField.ts"
import { isAfterCommand, waitForWords } from "#editor/nextWord/nextWord.ts"
import { type AwaitedNote, existingNote, writeBehind } from "#editor/nextWord/typedText.ts"
import { isBlankTree } from "#model/blocks/blockSpecs.ts"
import { dayOfTime, todayString } from "#model/dates/timeZone.ts"
import { captureCaret } from "#model/store/outlineHooks.ts"
import type { OutlineState } from "#model/store/outlineState.ts"
import { livingNote, resolvePane } from "#model/store/outlineState.ts"
import { outlineStore, whenNotesRead } from "#model/store/outlineStore.ts"
import { onceState } from "#model/store/stateStore.ts"
import { activeTabStore, setActiveTab } from "#outline/state/activeTabs.ts"
import { atPageEnd } from "#shared/lib/pageEnd.ts"
import { pause } from "#shared/lib/pause.ts"
import { hasCoarsePointerOnly } from "#shared/lib/platform.ts"
import { noteAt } from "./StartWriting.tsx"

const { getState } = outlineStore

/** How long typed text waits for changes from other devices. Until then it isn't visible. */
const longestWait = 1000
/**
 * The longest wait while the server answers: without it, a day that was planned on another device
 * would get a second note.
 */
const longestDownload = 5000

const writingWaits = async (): Promise<void> => {
  await typedAhead()
  const start = Date.now()
  await pause(longestWait)
  const isServerThere = () => {
    const { connected, connecting } = syncStatusStore.getState()
    return connected || connecting
  }
  while (isServerThere() && Date.now() < start + longestDownload) await pause(100)
}

/** Whether it is known if the day has a note: either that note is loaded, or all notes are. */
const isKnown = (day: string) => (state: OutlineState) =>
  state.saveState !== "loading" || journalNotes(state).has(day)

/**
 * The id of today's note, which is created if needed. No other note is created without a request.
 * Undefined if another device has removed it.
 */
export const noteOfToday = async (day: string): Promise<string | undefined> => {
  await new Promise<void>(resolve => onceState(outlineStore, isKnown(day), resolve))
  if (getState().saveState === "memory") return homeObjectId()
  return journalNotes(getState()).get(day) ?? ensureTodayOnceCaughtUp(day, writingWaits())
}

/** `address` is the page to which text belongs that this page can't write any more. */
const noteOfDay = (day: string, id: Promise<string | undefined>, address?: string): AwaitedNote => {
  const isHere = () => isKnown(day)(getState())
  const { idNow, keep } = noteAt(day, async () => "")
  return {
    id: async () => {
      const noteId = await id
      if (!noteId) throw new Error("the day's note was removed on another device")
      return noteId
    },
    idNow: () => {
      if (!isHere()) throw new Error("the notes are still being read")
      return idNow()
    },
    keep: text => (isHere() ? keep!(text) : storeFirstWords({ text }, address)),
  }
}

/** Must be called within the event that leads to today's page. */
export const expectToday = (): void => {
  const day = todayString()
  const isThere = journalNotes(getState()).has(day)
  // On a phone the keyboard would appear although the user only wants to read.
  if (currentPref(readingModePref) || (isThere && hasCoarsePointerOnly())) return
  const id = noteOfToday(day)
  const to = { pane: "main", line: "typed" } as const
  const caret = expectCaret(noteOfDay(day, id), { to, page: day })
  waitForWords()
  const beginIt = (noteId: string | undefined) => {
    if (!noteId) caret.leave()
    else if (!isThere && createdHere.has(noteId)) caret.goTo({ ...to, line: "empty" })
  }
  id.then(beginIt, caret.leave)
}

/**
 * For a press that leads to today's page. Whoever was writing there goes on in the line. The page before must
 * still have its caret when it is left, so that this comes back with it.
 */
export const openToday = (): void => {
  // Draws the popup with the link as closed, since it keeps the focus until then.
  flushSync(() => {})
  navigateToHref("/journal")
  if (!isCaretComing()) expectToday()
}

const expectLineIn = (note: AwaitedNote, page: string | null = null): void => {
  if (!maySetCaret()) return
  const to = { pane: "main", line: "typed" } as const
  expectCaret(note, { to, page })
  waitForWords()
}

/**
 * Must be called within the event that leads to the note. What is typed next becomes a new line at
 * its end.
 */
export const expectLineOf = (objectId: string): void => expectLineIn(existingNote(objectId))

/** As `expectLineOf`. A day without a note gets one with the first letter. */
export const expectDay = (day: string): void => {
  const noteId = journalNotes(getState()).get(day)
  if (day === todayString()) expectToday()
  else if (noteId) expectLineOf(noteId)
  else {
    let creation: Promise<string> | null = null
    const create = async () => {
      await typedAhead()
      return ensureDailyNote(day)
    }
    const begin = () => {
      creation ??= create()
      return creation
    }
    expectLineIn(noteAt(day, begin), day)
  }
}

/** Whether nothing has the focus, in which case keys would be commands. */
const isNothingFocused = (): boolean =>
  document.activeElement === document.body && !getState().selection && !isCaretComing()

/**
 * A page or day without text shows its caret, however one comes there; only a single key leads to none. `place`
 * is the id of the note, or a day without one. It is null until the text is there.
 */
export const useCaretOfEmptyPage = (place: string | null): void =>
  useEffect(() => {
    if (!place) return
    const showCaret = () => {
      const tree = getState().trees.get(place)
      const isEmpty = !tree || isBlankTree(tree)
      if (!isEmpty || !isNothingFocused() || isAfterCommand()) return
      if (tree) expectLineOf(place)
      else expectDay(place)
    }
    // The editor leaves the page before only now.
    const timer = setTimeout(showCaret)
    return () => clearTimeout(timer)
  }, [place])

/**
 * The present address, or the day for today's page, whose address belongs to another note tomorrow.
 */
const addressOf = (day: string | null): string => {
  const { hash } = location
  return isTodaysAddress(hash) ? (day ?? "") : hash
}

const expectWrittenLine = ({ objectId, pane, line, caret, tabs }: WrittenLine): void => {
  for (const [tabsId, tabId] of tabs ?? []) setActiveTab(tabsId, tabId)
  expectLine(existingNote(objectId), { ...line, pane, caret })
}

const livingNoteAt = async (objectId: string): Promise<string> => {
  await whenNotesRead()
  const id = livingNote(getState(), { objectId })
  if (!id) throw new Error("the note is gone")
  return id
}

const dayNoteAt = async (day: string): Promise<string> => {
  await whenNotesRead()
  return ensureDailyNote(day)
}

/**
 * For a user who pressed the page of a note or day before it was loaded: further keys are written
 * at the end of its text.
 */
export const expectPressedNote = (): void => {
  const { hash } = location
  const { pathname } = readAddress(hash)
  const objectId = objectIdOfPath(pathname)
  const today = todayString()
  const day = isTodaysAddress(hash) ? today : dayOfJournalPath(pathname)
  if (!(objectId || day) || currentPref(readingModePref)) return
  const note: AwaitedNote = objectId
    ? {
        ...existingNote(objectId),
        id: () => livingNoteAt(objectId),
        keep: text => storeFirstWords({ text }),
      }
    : noteOfDay(day!, day === today ? noteOfToday(today) : dayNoteAt(day!), hash)
  const to = { pane: "main", line: "typed" } as const
  expectCaret(note, { to, page: day })
}

/**
 * Called when the application starts. Text that was typed before, and the next keys, get a place.
 * Where the user isn't writing yet, a hidden first field receives keys after a press, until the
 * application itself handles presses.
 */
export const expectFirstLetters = (): void => {
  const line = writtenLine.read()
  writtenLine.write(null)
  const isWanted = !hasCoarsePointerOnly() || isFirstFieldUsed()
  if (isWanted && line?.address === addressOf(todayString())) expectWrittenLine(line)
  else if (isWanted && isTodaysAddress(location.hash)) expectToday()
  else if (isFirstFieldUsed()) expectPressedNote()
}

/** Called when the application handles presses itself. */
export const endFirstPresses = (): void => {
  if (isFirstFieldUsed()) expectPressedNote()
  // If the field still exists, the user is only reading, and letters aren't text.
  dropFirstField()
}

/**
 * Writes text from a tab that was closed too early. It is added like a change from another device,
 * since somebody may be writing in the note now.
 */
export const writeFirstWords = async (words: FirstWords): Promise<void> => {
  const { hash, at } = words
  const { pathname } = readAddress(hash)
  const objectId = objectIdOfPath(pathname)
  const note = objectId && livingNote(getState(), { objectId })
  const day = dayOfJournalPath(pathname) ?? dayOfTime(at)
  const ofDay = async () =>
    (await ensureTodayOnceCaughtUp(day, pause(longestDownload))) ?? ensureDailyNote(day)
  await writeBehind(note || (await ofDay()), { text: words.text })
}

/**
 * Remembers the line with the caret. Browsers unload background tabs, and load them again when the
 * user comes back to write on.
 */
const rememberWrittenLine = (): void => {
  const { objects } = getState()
  const editing = captureCaret(getState())?.editing
  const shown = editing && resolvePane(getState(), editing.pane)
  const path = isTodaysAddress(location.hash) ? "/journal" : readAddress(location.hash).pathname
  // While another note is loading, the page still shows the text of the last one.
  const isOfPage =
    shown &&
    shown.objectId === resolvePane(getState(), "main")?.objectId &&
    isPageOf(path, shown.objectId)
  if (!isOfPage) {
    writtenLine.write(null)
    return
  }
  const { objectId } = shown
  const { pane, caret, ...line } = editing
  writtenLine.write({
    address: addressOf(dailyNoteDay(objects.get(objectId))),
    objectId,
    pane,
    line,
    caret: typeof caret === "number" ? caret : "end",
    tabs: [...activeTabStore.getState().active],
  })
}
atPageEnd("leave", rememberWrittenLine, rememberWrittenLine)
