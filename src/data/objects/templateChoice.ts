/** Templates: which ones exist for a kind of note, which one new notes get, and their blocks. */

import { notesTreeOf } from "#exchange/treesFromRows.ts"
import type { BlockSpec, BlockTree } from "#model/blocks/block.ts"
import { kindHolds } from "#model/blocks/blockKinds.ts"
import { blankSpecs, specsFromTree } from "#model/blocks/blockSpecs.ts"
import { childrenOf } from "#model/blocks/treeReading.ts"
import { textToContent } from "#model/content/contentText.ts"
import { AppError } from "#model/errors/appError.ts"
import { classIds } from "#model/objects/builtinClasses.ts"
import { taskRepeatProperty } from "#model/objects/builtinProperties.ts"
import { isLive, type ObjectRecord } from "#model/objects/objectRecord.ts"
import { isBlockTemplate } from "#model/objects/templateKeys.ts"
import { outlineStore } from "#model/store/outlineStore.ts"
import { normalizeRepeatRule } from "#model/tasks/repeatRules.ts"
import { isTaskClosed, taskLinkTarget } from "#model/tasks/taskModel.ts"
import { isRecord } from "#shared/lib/isRecord.ts"
import { parseJsonText } from "#shared/lib/parseJsonText.ts"
import { sharedSetting } from "../prefs/sharedSetting.ts"
import { dataStore } from "../store/dataStore.ts"
import {
  officialTemplateFor,
  resolveTemplateChoice,
  type TemplateChoice,
} from "./definitionStores.ts"
import { liveObjectsOf } from "./findObjects.ts"

export const byCreation = (a: ObjectRecord, b: ObjectRecord): number =>
  a.createdAt - b.createdAt || (a.id < b.id ? -1 : 1)

/** The user's templates for new notes of a kind, oldest first. */
export const ownTemplates = (key: string): ObjectRecord[] =>
  liveObjectsOf(classIds.template)
    .filter(({ properties }) => properties.templateFor === key)
    .sort(byCreation)

export const blockTemplates = (): ObjectRecord[] =>
  liveObjectsOf(classIds.template).filter(isBlockTemplate).sort(byCreation)

/** The user's choices by template key. */
export const defaultTemplates = sharedSetting<ReadonlyMap<string, TemplateChoice>>({
  key: "defaultTemplates",
  scope: "space",
  parse: text => {
    const stored = parseJsonText(text)
    const choices = Object.entries(isRecord(stored) ? stored : {})
    return new Map(
      choices.filter((entry): entry is [string, string] => typeof entry[1] === "string"),
    )
  },
  serialize: choices => JSON.stringify(Object.fromEntries(choices)),
})

export const defaultTemplateChoice = (key: string): TemplateChoice =>
  resolveTemplateChoice(
    key,
    defaultTemplates.get().get(key),
    ownTemplates(key).map(({ id }) => id),
  )

export const setDefaultTemplate = (key: string, choice: TemplateChoice): Promise<void> =>
  defaultTemplates.set(new Map(defaultTemplates.get()).set(key, choice))

const storedNotesTree = async (objectId: string): Promise<BlockTree> => {
  // Waits outside of the queue first: a read that waits for the server would hold up every write
  // behind it.
  const { bodyUnknown } = await dataStore.waitBody({ objectId })
  // A template whose text isn't on this device would look empty.
  if (bodyUnknown) throw new AppError("templates.notHere")
  return notesTreeOf((await dataStore.readBlocks({ objectId })).rows, objectId)
}

/** Ticks in the template mean nothing for a new note, except on a task that still repeats. */
const withOwnTasks = (specs: readonly BlockSpec[]): readonly BlockSpec[] =>
  specs.map(({ children, ...spec }) => ({
    ...(spec.kind === "task" ? asOwnTask(spec) : spec),
    ...(children && { children: withOwnTasks(children) }),
  }))

const asOwnTask = (spec: BlockSpec): BlockSpec => {
  const taskId = taskLinkTarget(spec.content)
  if (taskId === null) return { ...spec, kind: "todo" }
  const task = outlineStore.getState().objects.get(taskId)
  const repeats =
    task &&
    isLive(task) &&
    !isTaskClosed(task) &&
    normalizeRepeatRule(task.properties[taskRepeatProperty.id])
  return repeats ? spec : { ...spec, kind: "todo", content: textToContent(task?.title ?? "") }
}

/**
 * The blocks of a template, ready for a note. Fails while the template's text isn't on this device.
 */
export const loadTemplateBody = async (
  key: string,
  choice: TemplateChoice,
): Promise<readonly BlockSpec[]> => {
  if (choice === "official") return officialTemplateFor(key)?.blocks ?? blankSpecs
  const { objects, trees } = outlineStore.getState()
  if (!objects.has(choice)) return blankSpecs
  const tree = trees.get(choice) ?? (await storedNotesTree(choice))
  const specs = specsFromTree(tree, childrenOf(tree, null))
  return specs.length ? withLineToWriteIn(withOwnTasks(specs)) : blankSpecs
}

/** A template of tabs, tables and pictures alone gets a line, so that there is a place to write. */
const withLineToWriteIn = (specs: readonly BlockSpec[]): readonly BlockSpec[] =>
  specs.some(({ kind }) => kindHolds(kind, "text", "code")) ? specs : [...specs, ...blankSpecs]
