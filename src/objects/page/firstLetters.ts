/**
 * What is typed while the application starts goes to the text of the page in the address, or into the line
 * that was being written before the page was loaded anew.
 */
import { dailyNoteDay } from "#core/navigation/notes/journalDays.ts"
import { readingModePref } from "#data/prefs/editorPrefs.ts"
import { currentPref } from "#data/prefs/preference.ts"
import { expectLine } from "#editor/nextWord/comingCaret.ts"
import {
  dropFirstField,
  type FirstWords,
  isFirstFieldUsed,
  isTextAddress,
  isTodaysAddress,
  type WrittenLine,
  writtenLine,
} from "#editor/nextWord/firstField.ts"
import { existingNote, writeTypedText } from "#editor/nextWord/typedText.ts"
import { dayOfTime } from "#model/dates/timeZone.ts"
import { captureCaret } from "#model/store/outlineHooks.ts"
import { livingNote, resolvePane } from "#model/store/outlineState.ts"
import { outlineStore } from "#model/store/outlineStore.ts"
import { activeTabStore, setActiveTab } from "#outline/state/activeTabs.ts"
import { atPageEnd } from "#shared/lib/pageEnd.ts"
import { hasCoarsePointerOnly } from "#shared/lib/platform.ts"
import {
  expectWords,
  makeNoteOf,
  noteWith,
  offerCaret,
  type PagePlace,
  placeOfAddress,
} from "./pageCaret.ts"

const { getState } = outlineStore

const isIn = (place: PagePlace, { objectId, day }: WrittenLine): boolean =>
  "objectId" in place ? place.objectId === objectId : place.title === day

const expectWrittenLine = ({ objectId, line, tabs }: WrittenLine): void => {
  for (const [tabsId, tabId] of tabs) setActiveTab(tabsId, tabId)
  expectLine(existingNote(objectId), line)
}

/** Called when the application starts. It takes over the first field. */
export const expectFirstLetters = (): void => {
  // The address may have changed a moment ago. The words stay with the one before, as its event says only later.
  dispatchEvent(new Event("hashchange"))
  const line = writtenLine.read()
  writtenLine.write(null)
  const { hash } = location
  const isUsed = isFirstFieldUsed()
  const isForWriting = isTextAddress(hash) && !currentPref(readingModePref)
  if (isForWriting && (isUsed || !hasCoarsePointerOnly())) {
    const place = placeOfAddress(hash)
    if (line && isIn(place, line)) expectWrittenLine(line)
    else if (isUsed) void expectWords(place, true)
    else offerCaret(place)
  }
  dropFirstField()
}

/**
 * Writes words of a page that ended too early. They are added like a change from another device, since
 * somebody may be writing in the note now.
 */
export const writeFirstWords = async ({ hash, at, text }: FirstWords): Promise<void> => {
  const place = isTodaysAddress(hash) ? { title: dayOfTime(at) } : placeOfAddress(hash)
  const note = "objectId" in place && livingNote(getState(), place)
  const title = "title" in place ? place.title : dayOfTime(at)
  const noteId = note || (await makeNoteOf(title))
  // The record of the words goes as soon as their write is recorded, or a reload now would repeat them.
  await new Promise<void>(kept => void writeTypedText({ text }, noteWith(noteId), kept))
}

/**
 * Remembers the line with the caret. Browsers unload background tabs, and load them again when the
 * user comes back to write on.
 */
const rememberWrittenLine = (): void => {
  const state = getState()
  const line = captureCaret(state)?.editing
  const objectId = line && resolvePane(state, line.pane)?.objectId
  if (!objectId) {
    writtenLine.write(null)
    return
  }
  const caret = typeof line.caret === "number" ? line.caret : "end"
  const day = dailyNoteDay(state.objects.get(objectId))
  const tabs = [...activeTabStore.getState().active]
  writtenLine.write({ objectId, day, line: { ...line, caret }, tabs })
}
atPageEnd("leave", rememberWrittenLine, rememberWrittenLine)
