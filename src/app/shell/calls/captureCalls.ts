/** The days of the journal, and adding lines, notes and tasks without opening a page. */
import { objectPath } from "#core/navigation/links/linkForms.ts"
import { journalDayHref, journalNotes } from "#core/navigation/notes/journalDays.ts"
import { loadBody } from "#data/bodies/bodyLoading.ts"
import { createTitled, findOrCreateTitled, resolveOrCreateId } from "#data/objects/byTitle.ts"
import { ensureDailyNote } from "#data/objects/datedNotes.ts"
import { findNote } from "#data/objects/findObjects.ts"
import { saveNow } from "#data/saving/saveNow.ts"
import { dataStore } from "#data/store/dataStore.ts"
import {
  classifyNewTitle,
  createMenuClasses,
  createsInstantly,
} from "#editor/menus/newTitleClasses.ts"
import { childrenOf } from "#model/blocks/treeReading.ts"
import { textToContent } from "#model/content/contentText.ts"
import { isDayString, weekNumber } from "#model/dates/dayMath.ts"
import { todayString } from "#model/dates/timeZone.ts"
import { toIssue } from "#model/errors/appError.ts"
import { issueText } from "#model/errors/issueText.ts"
import { translate } from "#model/i18n/translate.ts"
import { classIds } from "#model/objects/builtinClasses.ts"
import { customClassIds } from "#model/objects/classRegistry.ts"
import { dispatch, outlineStore } from "#model/store/outlineStore.ts"
import {
  parseTaskInput,
  taskPreviewChips,
  taskPropertiesFromParse,
} from "#tasks/quickAdd/taskLine.ts"
import { shellOpenRoute } from "../routeMessages.ts"
import { classChoice, shellObjectSummary } from "../shellObjects.ts"
import { type CallArguments, textArgument } from "./callArguments.ts"

// The journal

const { getState } = outlineStore

/**
 * Days are compared as texts. Without `from` there is no lower limit, as every text is at least
 * the empty one; without `to` no day passes.
 */
export const journalDaysWithContent = async ({ from, to }: CallArguments) => {
  const [first, last] = [textArgument(from), textArgument(to)]
  const notes = [...journalNotes(getState())].filter(([day]) => day >= first && day <= last)
  const objectIds = notes.map(([, id]) => id)
  const { ids } = objectIds.length ? await dataStore.calendarContent({ objectIds }) : { ids: [] }
  // A day is answered if its note's id came back from the query: a note that merely exists doesn't
  // count.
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
  // Null here means that the day has no note yet; the page for the day is opened then. An invalid
  // date gives null too, but opens nothing.
  const objectId = journalNotes(getState()).get(date) ?? null
  shellOpenRoute(objectId ? objectPath(objectId) : journalDayHref(date, todayString()))
  return { objectId }
}

/** Adds each line as a block at the end of today's note, whatever note is shown. */
export const captureToToday = async ({ text }: CallArguments) => {
  const objectId = await ensureDailyNote()
  await loadBody(objectId)
  // Read after both awaits: the note must exist and its blocks be loaded before the tree can show
  // its last block.
  const tree = getState().trees.get(objectId)
  // Null as the parent gives the top level, so new blocks follow the last outer block, not one
  // nested inside it.
  const afterId = tree && childrenOf(tree, null).at(-1)
  if (!afterId) throw new Error("今天的日记没打开")
  // `\r\n` stands first so that it counts as one break. The text "a\r\n\r\n  b" gives two blocks;
  // the blank line goes, and the spaces before b aren't trimmed here.
  const blocks = textArgument(text)
    .split(/\r\n|\r|\n/)
    .filter(line => line.trim())
    .map(line => ({ content: textToContent(line) }))
  const { changed } = dispatch({ type: "insertAfter", afterId, blocks }, undefined, { objectId })
  if (!changed) throw new Error("记一条没插进去")
  // The blocks are already in the outline at this point; the error says that storing them failed.
  if (!(await saveNow()).saved) throw new Error("记一条没写进设备库")
  return { objectId }
}

// New notes and tasks, whose failures are answered and not thrown

const failure = (error: unknown) => ({ error: issueText(toIssue(error)) })

/**
 * Shared by the offer and the creation, so that a class offered for a title is also accepted for
 * it.
 */
const choicesFor = (text: unknown) => {
  const { title, direct, more } = classifyNewTitle(textArgument(text))
  const others = more ? createMenuClasses(title, customClassIds()) : []
  return { title, direct, others, existing: title ? findNote(title) : undefined }
}

export const createOptions = (args: CallArguments) => {
  const { title, direct, others, existing } = choicesFor(args.title)
  return {
    title,
    types: direct.map(classChoice),
    more: others.map(classChoice),
    existing: existing ? shellObjectSummary(existing) : null,
  }
}

export const createNoteFromShell = async (args: CallArguments) => {
  const { title, direct, others, existing } = choicesFor(args.title)
  if (!title) return { error: translate("errors.emptyTitle") }
  if (existing) return { objectId: existing.id, created: false }
  // The shell's class counts only if it is among the choices for this title; an unknown or missing
  // one falls back to the first direct class.
  const classId = [...direct, ...others].find(id => id === args.classId) ?? direct[0]!
  try {
    if (!createsInstantly(title, classId)) {
      return { objectId: (await findOrCreateTitled(title, classId)).id, created: true }
    }
    // Taken before the object may be added below; read afterwards, the id would be found in any
    // case and `created` would be false.
    const { objects } = outlineStore.getState()
    const objectId = resolveOrCreateId(title, classId)
    if (!(await saveNow()).saved) return { error: translate("shellCreate.notSaved") }
    // The object may have existed before, as a day's note can have another title.
    return { objectId, created: !objects.has(objectId) }
  } catch (error) {
    return failure(error)
  }
}

/**
 * The same `today` serves the parser and the chips, so a relative day means the same in both.
 */
export const taskPreview = ({ text }: CallArguments) => {
  const today = todayString()
  const parse = parseTaskInput(textArgument(text), today)
  return { title: parse.title, tokens: parse.tokens, chips: taskPreviewChips(parse, today) }
}

export const createTask = async ({ text }: CallArguments) => {
  const parse = parseTaskInput(textArgument(text), todayString())
  try {
    const properties = taskPropertiesFromParse(parse)
    const { made, conflict } = await createTitled(parse.title, classIds.task, properties)
    if (made) return { objectId: made.id }
    // No task was made: the shell gets the object in the way, or null if none was named.
    return { conflict: conflict ? shellObjectSummary(conflict) : null }
  } catch (error) {
    return failure(error)
  }
}
