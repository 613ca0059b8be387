/** The days of the journal, and what is written into today's from outside of the page. */

import { objectPath } from "#core/navigation/links/linkForms.ts"
import { journalDayHref, journalNotes } from "#core/navigation/notes/journalDays.ts"
import { loadBody } from "#data/notes/bodyLoading.ts"
import { ensureDailyNote } from "#data/objects/datedNotes.ts"
import { saveNow } from "#data/saving/saveNow.ts"
import { dataStore } from "#data/store/dataStore.ts"
import { childrenOf } from "#model/blocks/treeReading.ts"
import { textToContent } from "#model/content/contentText.ts"
import { isDayString, weekNumber } from "#model/dates/dayMath.ts"
import { todayString } from "#model/dates/timeZone.ts"
import { dispatch, outlineStore } from "#model/store/outlineStore.ts"
import { shellOpenRoute } from "../routeMessages.ts"
import { type CallArguments, textArgument } from "./callArguments.ts"

const { getState } = outlineStore

/**
 * Answers with the days from first to last, both included, whose notes have content. Days are
 * compared as text, which follows the calendar as long as they are written year first with padded
 * numbers.
 */
export const journalDaysWithContent = async ({ from, to }: CallArguments) => {
  const [first, last] = [textArgument(from), textArgument(to)]
  const notes = [...journalNotes(getState())].filter(([day]) => day >= first && day <= last)
  const objectIds = notes.map(([, id]) => id)
  // With no note in the range there is nothing to ask the store for.
  const { ids } = objectIds.length ? await dataStore.calendarContent({ objectIds }) : { ids: [] }
  // Only ids that come back count as written. If two days have the notes a and b and the answer is
  // b, only the day of b is listed.
  const written = new Set<string>(ids)
  return {
    today: todayString(),
    days: notes.flatMap(([day, id]) => (written.has(id) ? [day] : [])).sort(),
  }
}

export const weekLabel = ({ date }: CallArguments): string =>
  isDayString(date) ? weekNumber(date).label : ""

export const openDay = ({ date }: CallArguments) => {
  if (!isDayString(date)) return { objectId: null }
  // A day that has a note is opened by the note's id. Any other day is opened by its journal
  // address, and the answer is null.
  const objectId = journalNotes(getState()).get(date) ?? null
  shellOpenRoute(objectId ? objectPath(objectId) : journalDayHref(date, todayString()))
  return { objectId }
}

/** Each line becomes a block of its own at the end of today's note, whatever note is shown. */
export const captureToToday = async ({ text }: CallArguments) => {
  // The order matters: the note must exist before its body can be loaded, and the body must be
  // there before its tree is read.
  const objectId = await ensureDailyNote()
  await loadBody(objectId)
  const tree = getState().trees.get(objectId)
  // The last block at the top level is the anchor for the insertion, so a tree without one ends in
  // an error.
  const afterId = tree && childrenOf(tree, null).at(-1)
  if (!afterId) throw new Error("今天的日记没打开")
  // Blank lines are dropped, while the others keep their leading spaces.
  const blocks = textArgument(text)
    .split(/\r\n|\r|\n/)
    .filter(line => line.trim())
    .map(line => ({ content: textToContent(line) }))
  const { changed } = dispatch({ type: "insertAfter", afterId, blocks }, undefined, { objectId })
  if (!changed) throw new Error("记一条没插进去")
  // The blocks are already in the tree here, so this error means only that they weren't stored.
  if (!(await saveNow()).saved) throw new Error("记一条没写进设备库")
  return { objectId }
}
