/** Turns blocks into notes or tasks in one write, which can be undone. */

import { navigateToObject } from "#core/navigation/routes/router.ts"
import { importsSettled } from "#data/assets/importFiles.ts"
import { loadBody } from "#data/bodies/bodyLoading.ts"
import { defaultTemplateChoice, loadTemplateBody } from "#data/objects/templateChoice.ts"
import { readingModePref } from "#data/prefs/editorPrefs.ts"
import { currentPref, setPref } from "#data/prefs/preference.ts"
import { createdHere, seededHere } from "#data/saving/creations.ts"
import { dataStore } from "#data/store/dataStore.ts"
import type { Snapshots } from "#data/store/fitChange.ts"
import {
  dropHistoryOfUnseen,
  ensureSavedBeforeMerge,
  type GuardOptions,
  notesChange,
  runGuardedMerge,
} from "#data/undo/mergeWithUndo.ts"
import { blockFromRow } from "#exchange/rowMappers.ts"
import { objectParts, treeKey } from "#model/blocks/block.ts"
import { blankSpecs } from "#model/blocks/blockSpecs.ts"
import { hasChildren } from "#model/blocks/treeReading.ts"
import type { InlineContent, InlineNode } from "#model/content/inlineContent.ts"
import { AppError } from "#model/errors/appError.ts"
import { joinItems } from "#model/i18n/punctuation.ts"
import { translate } from "#model/i18n/translate.ts"
import { hasNotes } from "#model/objects/classRegistry.ts"
import { isLive, type StoreSnapshot } from "#model/objects/objectRecord.ts"
import {
  canBecomeObject,
  convertBlockToObject,
  treeKeyOfBlock,
} from "#model/snapshots/convertBlocks.ts"
import { type CaretSnapshot, findBlock } from "#model/store/outlineState.ts"
import { outlineStore, setSelection } from "#model/store/outlineStore.ts"
import { keepCaret } from "#model/store/places.ts"
import { addDataStep } from "#model/store/undo.ts"
import { PersistentMap } from "#shared/lib/persistentMap.ts"
import { showToast } from "#shared/lib/toasts.ts"
import { moveWorkspace } from "../merge/workspaceTabs.ts"
import { type ConversionClass, conversionClassPref } from "./conversionRequest.ts"

export const conversionGuard = (notice: string): GuardOptions => ({
  notice,
  busy: "convert.busy",
  writing: "convert.busy",
})

/** Saves everything, and reads the note as it is stored then. */
export const conversionSnapshot = async (
  sourceId: string,
  blockId?: string,
): Promise<StoreSnapshot> => {
  await importsSettled()
  await loadBody(sourceId)
  await ensureSavedBeforeMerge()
  const { snapshot } = await dataStore.convertSnapshot({ ids: [sourceId] })
  const source = snapshot.objects.get(sourceId)
  const key = blockId && treeKeyOfBlock(snapshot, sourceId, blockId)
  const block = key ? snapshot.trees.get(key)?.blocks.get(blockId) : undefined
  if (!source || !isLive(source) || (blockId && !canBecomeObject(block))) {
    throw new AppError("convert.invalid")
  }
  return snapshot
}

/**
 * Shows what was written. `ids` are the changed notes. Panes, tabs and the address follow the
 * blocks that they show, or show the fallback if these are gone.
 */
const applyConversionSnapshot = (
  snapshot: StoreSnapshot,
  ids: readonly string[],
  fallbackId: string,
): void => {
  const state = outlineStore.getState()
  const objects = state.objects.edit()
  const trees = new Map(state.trees)
  for (const id of ids) {
    objects.delete(id)
    for (const part of objectParts) trees.delete(treeKey(id, part))
  }
  for (const [id, object] of snapshot.objects) objects.set(id, object)
  for (const [key, tree] of snapshot.trees) trees.set(key, tree)
  const shown = objects.finish()
  const ownerOf = (objectId: string, blockId: string | null): string => {
    const owner = blockId && findBlock(snapshot.trees, blockId)?.objectId
    return owner || (shown.has(objectId) ? objectId : fallbackId)
  }
  const panes = state.panes.edit()
  for (const [pane, { objectId, scope, part }] of state.panes) {
    const moved = scope ? findBlock(snapshot.trees, scope) : null
    const shownPart = moved ? moved.part : part
    panes.set(pane, {
      objectId: moved?.objectId ?? ownerOf(objectId, null),
      scope,
      ...(shownPart && shownPart !== "notes" && { part: shownPart }),
    })
  }
  outlineStore.setState(
    {
      objects: shown,
      trees,
      panes: panes.finish(),
      editing: null,
      selection: null,
      selected: new Set(),
      selectedList: [],
      refBlocks: PersistentMap.empty(),
      refCounts: PersistentMap.empty(),
      saveState: "saved",
      saveError: null,
      dataVersion: state.dataVersion + 1,
    },
    "database",
  )
  moveWorkspace(ownerOf)
}

/**
 * If somebody has worked on a new note meanwhile, undoing moves it to the trash instead of deleting
 * it. This tells the user about it.
 */
const tellKept = (before: StoreSnapshot, after: StoreSnapshot): void => {
  const kept = [...after.objects.values()].filter(({ id, deletedAt }) => {
    const known = before.objects.get(id)
    return deletedAt && known && isLive(known)
  })
  const [first] = kept
  if (!first) return
  showToast(
    translate("convert.keptInTrash", { names: joinItems(kept.map(({ title }) => title)) }),
    {
      duration: 8000,
      action: { label: translate("batchTrash.open"), run: () => navigateToObject(first.id) },
    },
  )
}

interface Conversion {
  readonly sourceId: string
  /** All notes that change, and those of them that the conversion makes. */
  readonly ids: readonly string[]
  readonly madeIds: readonly string[]
}

const write = async (step: Snapshots, { sourceId, ids, madeIds }: Conversion) => {
  const { stored, snapshot, change } = await dataStore.convertApply(step)
  for (const id of madeIds) {
    createdHere.add(id)
    seededHere.add(id)
  }
  dropHistoryOfUnseen(stored)
  applyConversionSnapshot(snapshot, ids, sourceId)
  return change
}

const conversionChange = notesChange<Conversion & { readonly snapshot: StoreSnapshot }>(
  async (from, to) => {
    const written = await write({ before: from.snapshot, after: to.snapshot }, to)
    tellKept(written.before, written.after)
    return written
  },
)

/** The caret for undo. A copy, since that of the hand moves on with its text. */
export const caretToRemember = (): CaretSnapshot | null => {
  const caret = keepCaret()
  return caret && { ...caret }
}

/**
 * Must run within `runGuardedMerge`. The new notes are those that `before` doesn't contain. `caret` is
 * that of the moment before, since notes lose it while they are busy.
 */
export const writeConversion = async (
  before: StoreSnapshot,
  after: StoreSnapshot,
  sourceId: string,
  caret: CaretSnapshot | null = null,
): Promise<void> => {
  const ids = [...after.objects.keys()]
  const conversion = { sourceId, ids, madeIds: ids.filter(id => !before.objects.has(id)) }
  const written = await write({ before, after }, conversion)
  const states = {
    undo: { ...conversion, snapshot: written.before },
    redo: { ...conversion, snapshot: written.after },
  }
  addDataStep(sourceId, { kind: conversionChange, ...states }, caret)
}

/** Selects the new links. In reading mode nothing is selected, as single keys would change the blocks. */
export const selectConverted = (ids: readonly string[], pane: string): void => {
  if (currentPref(readingModePref)) return
  setSelection({ anchor: ids[0]!, head: ids.at(-1)! }, pane)
}

interface BlockConversion {
  readonly sourceId: string
  readonly blockId: string
  readonly pane: string
  readonly title: string
  readonly classId: ConversionClass
  /** The text of the link that remains. */
  readonly label: string
}

export const applyBlockConversion = (
  snapshot: StoreSnapshot,
  { sourceId, blockId, pane, title, classId, label }: BlockConversion,
): Promise<void> => {
  const caret = caretToRemember()
  return runGuardedMerge(conversionGuard(translate("convert.applying", { title })), async () => {
    const tree = snapshot.trees.get(treeKeyOfBlock(snapshot, sourceId, blockId) ?? sourceId)
    const needsTemplate = tree && !hasChildren(tree, blockId) && hasNotes(classId)
    const template = needsTemplate
      ? await loadTemplateBody(classId, defaultTemplateChoice(classId))
      : blankSpecs
    const id = crypto.randomUUID()
    const made = { id, title, classId, label, template }
    const after = convertBlockToObject(snapshot, sourceId, blockId, made, Date.now())
    await writeConversion(snapshot, after, sourceId, caret)
    setPref(conversionClassPref, classId)
    selectConverted([blockId], pane)
  })
}

// The text of a line, as a title for the new note

/** Referenced blocks may contain references again, even to each other. */
const deepest = 8

const referencedContent = async (blockId: string): Promise<InlineContent> => {
  const loaded = findBlock(outlineStore.getState().trees, blockId)
  if (loaded) return loaded.block.content
  const { rows } = await dataStore.getBlocks({ ids: [blockId] })
  return rows[0] ? blockFromRow(rows[0]).content : []
}

export const contentToPlainText = async (
  content: InlineContent,
  seen: ReadonlySet<string> = new Set(),
): Promise<string> => {
  const textOf = async (node: InlineNode): Promise<string> => {
    if (node.type === "text") return node.text
    if (node.type === "hardBreak") return "\n"
    if (node.type === "wikiLink") {
      const { id, label } = node.attrs
      return label || outlineStore.getState().objects.get(id)?.title || ""
    }
    if (node.type !== "blockRef") return ""
    const { id } = node.attrs
    if (seen.has(id) || seen.size > deepest) return ""
    return contentToPlainText(await referencedContent(id), new Set([...seen, id]))
  }
  return (await Promise.all(content.map(textOf))).join("")
}
