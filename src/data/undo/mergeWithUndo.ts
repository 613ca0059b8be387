/**
 * Merging two notes rewrites both of them and all links to them in one step. Nothing else may be
 * edited meanwhile, and undo writes all of it back.
 */
import { parseTreeKey } from "#model/blocks/block.ts"
import { AppError } from "#model/errors/appError.ts"
import type { MessageKey } from "#model/i18n/messages.ts"
import { translate } from "#model/i18n/translate.ts"
import type { StoreSnapshot } from "#model/objects/objectRecord.ts"
import { canMerge, type MergeChoices, sameBlockData } from "#model/snapshots/mergePlan.ts"
import type {
  DataChangeKind,
  OutlineState,
  StepAnswer,
  UndoStep,
} from "#model/store/outlineState.ts"
import { dropHistory, outlineStore } from "#model/store/outlineStore.ts"
import { addDataStep } from "#model/store/undo.ts"
import { isTag } from "#model/titles/objectNames.ts"
import { renamedDescendantsOutside } from "#model/titles/titleTree.ts"
import { PersistentMap } from "#shared/lib/persistentMap.ts"
import { keepEqualEntries, sameValue } from "#shared/lib/sameValue.ts"
import { dismissToast, showToast } from "#shared/lib/toasts.ts"
import { importsSettled, isImporting } from "../assets/importFiles.ts"
import { bodyLoadsEnd, loadBody } from "../bodies/bodyLoading.ts"
import { pendingCreations } from "../saving/creations.ts"
import { flushSaves, hasUnsavedWork } from "../saving/saveScheduler.ts"
import { sameBlockRow } from "../store/blockVersions.ts"
import { dataStore } from "../store/dataStore.ts"
import type { Snapshots } from "../store/fitChange.ts"
import { changedKeys, snapshotBlockRows } from "../store/snapshots.ts"
import { requireOnline } from "../sync/syncDatabase.ts"
import { mergeHooks } from "./mergeHooks.ts"

const { getState, setState } = outlineStore

// One at a time, on saved data

export interface GuardOptions {
  /** The message to show while the work runs. */
  readonly notice: string
  /** The failure when another such work is running. */
  readonly busy: MessageKey
  /** The failure while files are still being inserted. */
  readonly writing: MessageKey
  /** The failure when some edits can't be saved. */
  readonly unsaved?: MessageKey
}

export const ensureSavedBeforeMerge = async (
  unsaved: MessageKey = "merge.saveFirst",
): Promise<void> => {
  await Promise.allSettled(pendingCreations.values())
  await bodyLoadsEnd()
  await flushSaves()
  const { saveState } = getState()
  if (hasUnsavedWork() || saveState === "error" || saveState === "memory") {
    throw new AppError(unsaved)
  }
}

/** Runs the work while nobody edits anything. */
export const runGuardedMerge = async <Result>(
  { notice, busy, writing, unsaved }: GuardOptions,
  work: () => Promise<Result>,
): Promise<Result> => {
  if (getState().mergeBusy) throw new AppError(busy)
  if (isImporting()) throw new AppError(writing)
  setState({ mergeBusy: true })
  const toast = showToast(notice, { kind: "loading", duration: Number.POSITIVE_INFINITY })
  try {
    await ensureSavedBeforeMerge(unsaved)
    return await work()
  } finally {
    setState({ mergeBusy: false })
    dismissToast(toast)
  }
}

// Snapshots

/** The state from which the merge is planned. */
export const loadMergeSnapshot = async (
  sourceId: string,
  targetId: string,
): Promise<StoreSnapshot> => {
  const requireBoth = ({ objects }: Pick<StoreSnapshot, "objects">) => {
    if (canMerge(objects.get(sourceId), objects.get(targetId))) return
    throw new AppError("merge.invalid")
  }
  requireBoth(getState())
  await importsSettled()
  await loadBody(sourceId)
  await loadBody(targetId)
  await ensureSavedBeforeMerge()
  const { snapshot } = await dataStore.mergeSnapshot({ ids: [sourceId, targetId] })
  // The sync may have deleted one of the notes while the bodies were loaded.
  requireBoth(snapshot)
  return snapshot
}

/** The loaded outlines, with newer ones from the snapshot and without those of deleted objects. */
const keepTreesForSnapshot = (
  loaded: OutlineState["trees"],
  { objects, trees }: StoreSnapshot,
  mergedIds: readonly string[],
): OutlineState["trees"] => {
  const isMerged = (key: string) => mergedIds.includes(parseTreeKey(key).objectId)
  const kept = [...loaded].filter(
    ([key]) => objects.has(parseTreeKey(key).objectId) && !isMerged(key),
  )
  const taken = [...trees].filter(([key]) => loaded.has(key) || isMerged(key))
  return new Map([...kept, ...taken])
}

export const loadSnapshotIntoStore = (
  snapshot: StoreSnapshot,
  mergedIds: readonly string[],
): void => {
  const loaded = getState()
  setState(
    {
      objects: keepEqualEntries(loaded.objects, snapshot.objects, sameValue),
      trees: keepTreesForSnapshot(loaded.trees, snapshot, mergedIds),
      redirects: snapshot.redirects ?? loaded.redirects,
      favorites: snapshot.favorites ?? loaded.favorites,
      editing: null,
      selection: null,
      selected: new Set(),
      selectedList: [],
      refBlocks: PersistentMap.empty(),
      refCounts: PersistentMap.empty(),
      dataVersion: loaded.dataVersion + 1,
      saveState: "saved",
      saveError: null,
    },
    "database",
  )
}

/**
 * Called with the state that was stored before a change, and before the new state is loaded. Where
 * it differs from the screen, other devices have edited the note, and older steps of undo would
 * take those edits back.
 */
export const dropHistoryOfUnseen = (from: StoreSnapshot): void => {
  const { trees } = getState()
  const loaded = new Map([...from.trees].filter(([key]) => trees.has(key)))
  const shown = new Map([...trees].filter(([key]) => loaded.has(key)))
  const [rows, shownRows] = [loaded, shown].map(each => snapshotBlockRows({ trees: each }))
  const unseen = changedKeys(rows!, shownRows!, sameBlockRow)
  dropHistory(unseen.map(id => (rows!.get(id) ?? shownRows!.get(id))!.object_id))
}

const pick = <V>(map: ReadonlyMap<string, V>, keys: readonly string[]): [string, V][] =>
  keys.flatMap(key => (map.has(key) ? [[key, map.get(key)!] as [string, V]] : []))

/** Both snapshots without everything that is the same in them. */
const onlyChanges = ({ before, after }: Snapshots): Snapshots => {
  const none = PersistentMap.empty<string>()
  const objectIds = changedKeys(before.objects, after.objects, sameValue)
  const treeKeys = changedKeys(before.trees, after.trees, sameBlockData)
  const redirectIds = changedKeys(before.redirects ?? none, after.redirects ?? none, Object.is)
  const half = ({ objects, trees, redirects = none, favorites }: StoreSnapshot): StoreSnapshot => ({
    objects: PersistentMap.from(pick(objects, objectIds)),
    trees: new Map(pick(trees, treeKeys)),
    redirects: PersistentMap.from(pick(redirects, redirectIds)),
    ...(favorites && { favorites }),
  })
  return { before: half(before), after: half(after) }
}

// Steps of undo

const changedSince: readonly string[] = [
  "merge.changed",
  "convert.changed",
  "convert.conflict",
] satisfies MessageKey[]

interface StoredNotes {
  readonly snapshot: StoreSnapshot
}

/** A kind of step that changes several notes. `write` returns the snapshots that it has written. */
export const notesChange = <State extends StoredNotes>(
  write: (from: State, to: State) => Promise<Snapshots>,
): DataChangeKind<State> => {
  const moveOnline = async (from: State, to: State): Promise<StepAnswer<State>> => {
    const guard: GuardOptions = {
      notice: translate("merge.saving"),
      busy: "merge.busy",
      writing: "errors.waitSaved",
      unsaved: "errors.waitSaved",
    }
    try {
      const { before, after } = await runGuardedMerge(guard, () => write(from, to))
      return { from: { ...from, snapshot: before }, to: { ...to, snapshot: after } }
    } catch (error) {
      if (error instanceof AppError && changedSince.includes(error.issue.code))
        return "noLongerFits"
      throw error
    }
  }
  return {
    move(from, to) {
      // Fails at once without a connection, instead of waiting for one.
      requireOnline()
      return moveOnline(from, to)
    },
  }
}

// Merging

interface MergeState extends StoredNotes {
  /** What `captureWorkspace` of the merge's hooks has returned. */
  readonly workspace: unknown
  readonly mergedIds: readonly string[]
}

const mergeChange = notesChange<MergeState>(async (from, to) => {
  const written = await dataStore.mergeHistory({ before: from.snapshot, after: to.snapshot })
  dropHistoryOfUnseen(written.stored)
  loadSnapshotIntoStore(written.snapshot, to.mergedIds)
  mergeHooks().restoreWorkspace(to.workspace, from.workspace)
  return written.change
})

/**
 * Merges the source into the target. `before` is the state for which the user has seen the plan.
 */
export const mergeWithUndo = async (
  before: StoreSnapshot,
  sourceId: string,
  targetId: string,
  choices: MergeChoices,
): Promise<UndoStep> => {
  const source = before.objects.get(sourceId)!
  const target = before.objects.get(targetId)!
  const guard: GuardOptions = {
    notice: translate("merge.applying", { source: source.title, target: target.title }),
    busy: "merge.busy",
    writing: "merge.saveFirst",
  }
  return runGuardedMerge(guard, async () => {
    const hooks = mergeHooks()
    const workspaceBefore = hooks.captureWorkspace()
    /** The title above the source's lines in the target. */
    const branchTitle = translate("merge.branch", { title: source.title })
    const args = { before, sourceId, targetId, choices, branchTitle }
    const { stored, snapshot: merged, change } = await dataStore.mergeObjects(args)
    dropHistoryOfUnseen(stored)
    loadSnapshotIntoStore(merged, [sourceId, targetId])
    if (isTag(target)) {
      const keptTags = renamedDescendantsOutside(before.objects, source, target).flatMap(
        ({ id, title }) => {
          const kept = merged.objects.get(id)?.title
          return kept === undefined || kept === title ? [] : [kept]
        },
      )
      if (keptTags.length) hooks.tagChildrenLeft(keptTags)
    }
    hooks.remapWorkspace(sourceId, targetId)
    const stateOf = (snapshot: StoreSnapshot, workspace: unknown): MergeState => ({
      snapshot,
      workspace,
      mergedIds: [sourceId, targetId],
    })
    const changes = onlyChanges(change)
    return addDataStep(targetId, {
      kind: mergeChange,
      undo: stateOf(changes.before, workspaceBefore),
      redo: stateOf(changes.after, hooks.captureWorkspace()),
    })
  })
}
