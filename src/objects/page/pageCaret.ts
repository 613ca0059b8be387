/**
 * Whoever comes to a day, or to a page without text, can write at once: a caret waits there, and what one
 * types becomes a new line at the end. The line is only made with the first letter, so that reading changes
 * nothing, and so is the note of a day or path that has none yet.
 */
import { useEffect } from "react"
import { flushSync } from "react-dom"
import { objectPath } from "#core/navigation/links/linkForms.ts"
import { dailyNoteDay, journalNotes } from "#core/navigation/notes/journalDays.ts"
import { readAddress } from "#core/navigation/routes/createRouter.ts"
import { navigateToHref, navigateToObject } from "#core/navigation/routes/router.ts"
import { dayOfJournalPath, objectIdOfPath, searchQuery } from "#core/navigation/routes/routes.ts"
import { findOrCreateTitled } from "#data/objects/byTitle.ts"
import { ensureDailyNote, ensureTodayOnceCaughtUp } from "#data/objects/datedNotes.ts"
import { findNoteTitled } from "#data/objects/findObjects.ts"
import { maySetCaret } from "#data/prefs/editorPrefs.ts"
import { createdHere } from "#data/saving/creations.ts"
import { homeObjectId } from "#data/sync/syncDatabase.ts"
import {
  expectCaret,
  isCaretComing,
  leaveComingCaret,
  typedAhead,
} from "#editor/nextWord/comingCaret.ts"
import { isTextAddress, storeFirstWords } from "#editor/nextWord/firstField.ts"
import { isAfterCommand, isCaretWaiting, waitForWords } from "#editor/nextWord/nextWord.ts"
import type { AwaitedNote } from "#editor/nextWord/typedText.ts"
import { isBlankTree } from "#model/blocks/blockSpecs.ts"
import { isDayString } from "#model/dates/dayMath.ts"
import { todayString } from "#model/dates/timeZone.ts"
import { classIds } from "#model/objects/builtinClasses.ts"
import { livingNote } from "#model/store/outlineState.ts"
import { outlineStore, whenNotesRead } from "#model/store/outlineStore.ts"
import { onceState } from "#model/store/stateStore.ts"
import { joinTitlePath, titlePathSteps } from "#model/titles/titlePaths.ts"
import { pause } from "#shared/lib/pause.ts"
import { addToDraft, noteIdAt, writeDraft } from "./drafts.ts"

const { getState } = outlineStore

/** What a page shows: a note, or the day or path that gets one. */
export type PagePlace = { readonly objectId: string } | { readonly title: string }

/** For the address of a page with a text. */
export const placeOfAddress = (hash: string): PagePlace => {
  const { pathname, query } = readAddress(hash)
  const objectId = objectIdOfPath(pathname)
  if (objectId) return { objectId }
  if (pathname !== "/path") return { title: dayOfJournalPath(pathname) ?? todayString() }
  const steps = titlePathSteps(new URLSearchParams(query).get("p") ?? "")
  return { title: joinTitlePath(steps.map(({ label }) => label)) }
}

// Notes that are made with the first letter

/**
 * How long the first words of today wait for the changes of other devices, on which the day may have been planned:
 * it would get a second note.
 */
const longestWait = 4000

const noteOf = (title: string): string | undefined => {
  const state = getState()
  // Nothing can be saved, so the only note is the one that explains this.
  if (state.saveState === "memory") return homeObjectId()
  return isDayString(title) ? journalNotes(state).get(title) : findNoteTitled(title)?.id
}

/** Whether it is known if the day or path has a note: either that is loaded, or all notes are. */
const isKnown = (title: string) => (): boolean =>
  getState().saveState !== "loading" || noteOf(title) !== undefined

/** The note of a day or path, which is made once it is `wanted`. */
export const makeNoteOf = async (title: string, wanted?: Promise<unknown>): Promise<string> => {
  await new Promise<void>(resolve => onceState(outlineStore, isKnown(title), resolve))
  const present = noteOf(title)
  if (present) return present
  if (title === todayString()) {
    const waiting = Promise.resolve(wanted).then(() => pause(longestWait))
    const id = await ensureTodayOnceCaughtUp(title, waiting)
    if (id) return id
  }
  await wanted
  if (isDayString(title)) return ensureDailyNote(title)
  return (await findOrCreateTitled(title, classIds.page)).id
}

const addressOf = (title: string): string =>
  isDayString(title) ? `#/journal/${title}` : `#/path${searchQuery({ p: title })}`

/** Where the words go if the page closes, or the note can't be made. */
const atPageEndIn = (title: string): AwaitedNote => ({
  idNow: () => {
    if (!isKnown(title)()) throw new Error("the notes are still being read")
    return noteIdAt(title)
  },
  keep: text =>
    isKnown(title)() ? addToDraft(title, text) : storeFirstWords({ text }, addressOf(title)),
})

export const noteWith = (objectId: string): AwaitedNote => ({
  id: async () => {
    if (!getState().objects.has(objectId)) await whenNotesRead()
    const id = livingNote(getState(), { objectId })
    if (!id) throw new Error("the note is gone")
    return id
  },
  idNow: () => objectId,
  keep: text => storeFirstWords({ text }, `#${objectPath(objectId)}`),
})

// The caret

/**
 * Must be called within the event that leads to the page. The note of a day or path is made with the first
 * letter, or at once if it `isAsked` for. Resolves once that is done.
 */
export const expectWords = async (place: PagePlace, isAsked = false): Promise<void> => {
  const to = { pane: "main", line: "end" } as const
  if ("objectId" in place) {
    expectCaret(noteWith(place.objectId), { to, page: place.objectId })
    return
  }
  const { title } = place
  const isThere = noteOf(title) !== undefined
  let made: Promise<string> | undefined
  // The caret asks first, and waits for its own letters.
  const make = () => {
    made ??= makeNoteOf(title, isAsked ? undefined : typedAhead())
    return made
  }
  const caret = expectCaret({ ...atPageEndIn(title), id: make }, { to, page: title })
  try {
    const id = await make()
    // Its template may have lines with text.
    if (!isThere && createdHere.has(id)) caret.goTo({ ...to, line: "empty" })
    // A note of another class may have the day as its title.
    const isElsewhere = isDayString(title) && dailyNoteDay(getState().objects.get(id)) !== title
    if (isElsewhere && caret.isLast()) navigateToObject(id)
    await writeDraft(title, id)
  } catch (error) {
    console.error(error)
    // The page shows the text, until the note can be made.
    addToDraft(title)
    caret.leave()
  }
}

/** For a press or key on a page that doesn't show its text yet. */
export const expectPage = (): void => {
  const { hash } = location
  if (isTextAddress(hash)) void expectWords(placeOfAddress(hash), true)
}

/** The caret comes by itself, for somebody who may only want to read. */
export const offerCaret = (place: PagePlace): void => {
  // On a phone the keyboard would appear.
  if (!maySetCaret()) return
  void expectWords(place)
  waitForWords()
}

export const expectDay = (day: string): void => offerCaret({ title: day })

/**
 * Leads to a page by a press or key behind which one may write at once. The page before must still have its caret
 * when it is left, so that this comes back with it.
 */
const openToWrite = (open: () => void, place: PagePlace): void => {
  // Draws the popup with the link as closed, since it keeps the focus until then.
  flushSync(() => {})
  open()
  if (!isCaretComing()) offerCaret(place)
}

/** Whoever was writing there goes on in the line. */
export const openToday = (): void =>
  openToWrite(() => navigateToHref("/journal"), { title: todayString() })

/** Other texts are for reading first, and single keys are commands there. */
const isForWriting = (noteId: string): boolean => {
  const { objects, trees } = getState()
  const tree = trees.get(noteId)
  return !tree || isBlankTree(tree) || dailyNoteDay(objects.get(noteId)) !== null
}

/** For a note that was found by its name. The first letter can come before its page. */
export const openFound = (objectId: string): void => {
  if (isForWriting(objectId)) openToWrite(() => navigateToObject(objectId), { objectId })
  else navigateToObject(objectId)
}

/** Whether nothing has the focus, in which case keys would be commands. */
const isNothingFocused = (): boolean =>
  document.activeElement === document.body && !getState().selection && !isCaretComing()

/**
 * Offers the caret, however one comes to the page; only a single key leads to none. `place` is the id of the note,
 * or a day or path without one. It is null until the text is there.
 */
export const useCaretOfPage = (place: string | null): void =>
  useEffect(() => {
    if (!place) return
    const showCaret = () => {
      // One was offered before the text was there.
      if (!isForWriting(place) && isCaretWaiting()) leaveComingCaret()
      if (!isForWriting(place) || !isNothingFocused() || isAfterCommand()) return
      offerCaret(getState().trees.has(place) ? { objectId: place } : { title: place })
    }
    // The editor leaves the page before only now.
    const timer = setTimeout(showCaret)
    return () => clearTimeout(timer)
  }, [place])
