/** New notes and tasks from the sheets that a shell draws. Their failures are part of the answer. */
import { createTaskObject, findOrCreateTitled, resolveOrCreateId } from "#data/objects/byTitle.ts"
import { findNote } from "#data/objects/findObjects.ts"
import { saveNow } from "#data/saving/saveNow.ts"
import {
  classifyNewTitle,
  createMenuClasses,
  createsInstantly,
} from "#editor/menus/newTitleClasses.ts"
import { todayString } from "#model/dates/timeZone.ts"
import { toIssue } from "#model/errors/appError.ts"
import { issueText } from "#model/errors/issueText.ts"
import { translate } from "#model/i18n/translate.ts"
import { customClassIds } from "#model/objects/classRegistry.ts"
import { outlineStore } from "#model/store/outlineStore.ts"
import { parseTaskInput, taskPropertiesFromParse } from "#tasks/quickAdd/parseTaskInput.ts"
import { taskPreviewChips } from "#tasks/quickAdd/taskPreviewChips.ts"
import { classChoice, shellObjectSummary } from "../records/shellObjectSummary.ts"
import { type CallArguments, textArgument } from "./callArguments.ts"

/**
 * Turns whatever was thrown into an answer with an error text, so the call resolves where it would
 * otherwise reject.
 */
const failure = (error: unknown) => ({ error: issueText(toIssue(error)) })

/**
 * Serves both the offer and the creation, so a class is checked against the same lists that
 * createOptions shows for that title.
 */
const choicesFor = (text: unknown) => {
  const { title, direct, more } = classifyNewTitle(textArgument(text))
  // The further classes, custom ones among them, are gathered only if the classification asks for
  // more.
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
  // The requested class counts only if it is among those offered for this title. With any other
  // classId the first direct class is taken, so a title that isn't empty must have at least one.
  const classId = [...direct, ...others].find(id => id === args.classId) ?? direct[0]!
  try {
    if (!createsInstantly(title, classId)) {
      return { objectId: (await findOrCreateTitled(title, classId)).id, created: true }
    }
    // Read before the id is resolved, because the check in the answer asks whether the note was
    // there beforehand. Read afterwards, the state could already hold the new note, and created
    // would be false.
    const { objects } = outlineStore.getState()
    const objectId = resolveOrCreateId(title, classId)
    // The id is handed out only after the save has succeeded, so a shell doesn't open a note that
    // was never stored.
    if (!(await saveNow()).saved) return { error: translate("shellCreate.notSaved") }
    // The note of a day may have another title than the day.
    return { objectId, created: !objects.has(objectId) }
  } catch (error) {
    return failure(error)
  }
}

/**
 * One value of today serves both the parse and the chips, so they agree even if midnight passes in
 * between.
 */
export const taskPreview = ({ text }: CallArguments) => {
  const today = todayString()
  const parse = parseTaskInput(textArgument(text), today)
  return { title: parse.title, tokens: parse.tokens, chips: taskPreviewChips(parse, today) }
}

/**
 * Parses the text again, against the day of this call, and doesn't rely on an earlier preview. The
 * answer holds an objectId, a conflict or an error.
 */
export const createTask = async ({ text }: CallArguments) => {
  const parse = parseTaskInput(textArgument(text), todayString())
  try {
    const { task, conflict } = await createTaskObject(parse.title, taskPropertiesFromParse(parse))
    if (task) return { objectId: task.id }
    // Without a task, the answer describes the object that stood in the way, or null if none was
    // named.
    return { conflict: conflict ? shellObjectSummary(conflict) : null }
  } catch (error) {
    return failure(error)
  }
}
