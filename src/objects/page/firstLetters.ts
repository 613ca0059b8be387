/**
 * What is typed while the application starts goes to the text of the page in the address, or into the line
 * that was being written before the page was loaded anew.
 */
import { dailyNoteDay } from "#core/navigation/notes/journalDays.ts"
import { readAddress } from "#core/navigation/routes/createRouter.ts"
import { readingModePref } from "#data/prefs/editorPrefs.ts"
import { currentPref } from "#data/prefs/preference.ts"
import { expectLine, isPageOf } from "#editor/nextWord/comingCaret.ts"
import {
  dropFirstField,
  type FirstWords,
  isFirstFieldUsed,
  isTextAddress,
  isTodaysAddress,
  type WrittenLine,
  writtenLine,
} from "#editor/nextWord/firstField.ts"
import { existingNote, writeBehind } from "#editor/nextWord/typedText.ts"
import { dayOfTime, todayString } from "#model/dates/timeZone.ts"
import { captureCaret } from "#model/store/outlineHooks.ts"
import { livingNote, resolvePane } from "#model/store/outlineState.ts"
import { outlineStore } from "#model/store/outlineStore.ts"
import { activeTabStore, setActiveTab } from "#outline/state/activeTabs.ts"
import { atPageEnd } from "#shared/lib/pageEnd.ts"
import { hasCoarsePointerOnly } from "#shared/lib/platform.ts"
import { expectWords, makeNoteOf, offerCaret, placeOfAddress } from "./pageCaret.ts"

const { getState } = outlineStore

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

/** Called when the application starts. It takes over the first field. */
export const expectFirstLetters = (): void => {
  const line = writtenLine.read()
  writtenLine.write(null)
  const { hash } = location
  const isUsed = isFirstFieldUsed()
  const isForWriting = isTextAddress(hash) && !currentPref(readingModePref)
  if (isForWriting && (isUsed || !hasCoarsePointerOnly())) {
    if (line?.address === addressOf(todayString())) expectWrittenLine(line)
    else if (isUsed) void expectWords(placeOfAddress(hash), true)
    else offerCaret(placeOfAddress(hash))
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
  await writeBehind(note || (await makeNoteOf(title)), { text })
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
