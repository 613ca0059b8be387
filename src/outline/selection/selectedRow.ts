/** What a screen reader says of the line at the moving end of the selection. */
import { blockStyles } from "#editor/menus/blockStyles.ts"
import type { Block } from "#model/blocks/block.ts"
import type { BlockKind, TextStyle } from "#model/blocks/blockKinds.ts"
import { isKnownKind } from "#model/blocks/blockKinds.ts"
import type { MessageKey } from "#model/i18n/messages.ts"
import { joinItems } from "#model/i18n/punctuation.ts"
import { translate } from "#model/i18n/translate.ts"
import { outlineStore } from "#model/store/outlineStore.ts"
import { isTaskClosed, isTaskLinkBlock, taskLinkTarget } from "#model/tasks/taskModel.ts"
import { blockWords } from "../kinds/blockWords.ts"

/**
 * Typed so that a new block kind that is no TextStyle doesn't compile until it has a name here.
 * "done" shares the name of a to-do because labelOfSelected says the finished state as a part of
 * its own.
 */
const names: Readonly<Record<Exclude<BlockKind, TextStyle>, MessageKey>> = {
  h1: "blockMenu.heading1",
  done: "blockMenu.toDo",
  task: "objects.task",
  guideStep: "blockMenu.text",
  divider: "slash.divider",
  table: "objectTable.table",
  tabs: "tabsBlock.tabs",
  tab: "blockSelection.tab",
  image: "mediaBlock.image",
  diagram: "diagram.name",
  file: "mediaBlock.file",
  audio: "mediaBlock.audio",
  video: "mediaBlock.video",
  tweet: "mediaBlock.tweet",
  bookmark: "mediaBlock.bookmark",
  webembed: "mediaBlock.webembed",
  embed: "blockSelection.embeddedNote",
  query: "query.slash",
}

export const kindName = (kind: string | undefined): string => {
  // A block without a kind is looked up as null, the form in which the table of styles would hold
  // it.
  const style = blockStyles.find(style => style.kind === (kind ?? null))
  if (style) return translate(style.labelKey)
  // A kind this program doesn't know is called text. The names hold no TextStyle, so a style that
  // is missing from blockStyles would find no key here.
  return translate(isKnownKind(kind) ? names[kind as keyof typeof names] : "blockMenu.text")
}

/**
 * A block that links to a task takes its state from that task, not from its own kind. If the task
 * isn't in the store, it counts as not done.
 */
export const isDone = (block: Block): boolean => {
  if (!isTaskLinkBlock(block)) return block.kind === "done"
  const task = outlineStore.getState().objects.get(taskLinkTarget(block.content) ?? "")
  return task !== undefined && isTaskClosed(task)
}

/** For screen readers, to which the text alone would say little. */
export const labelOfSelected = (block: Block): string => {
  const { length: count } = outlineStore.getState().selectedList
  // A folded, finished to-do in a selection of three gives its words, then done, folded and the
  // count of 3. A block without words begins with the name of its kind.
  const label = [
    blockWords(block) || kindName(block.kind),
    isDone(block) && translate("blockSelection.done"),
    block.collapsed && translate("blockSelection.folded"),
    count > 1 && translate("blockSelection.count", { count }),
  ]
  return joinItems(label.filter(part => part !== false))
}

/**
 * Without words, the label already begins with the kind, so the role is the general one and the
 * kind isn't said twice.
 */
export const roleOfSelected = (block: Block): string =>
  blockWords(block) ? kindName(block.kind) : translate("blockSelection.block")
