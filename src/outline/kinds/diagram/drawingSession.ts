/** The life of a drawing in the editor: loading it, keeping drafts, and saving it. */

import { type FileDirectory, openDirectory } from "#data/assets/fileDirectories.ts"
import { flushSaves, hasUnsavedWork } from "#data/saving/saveScheduler.ts"
import { type Block, treeKey } from "#model/blocks/block.ts"
import { isContentEmpty } from "#model/content/contentText.ts"
import {
  hasSavedDrawing,
  liveElements,
  type SceneElement,
  sceneFingerprint,
} from "#model/kinds/diagramScene.ts"
import { isLive } from "#model/objects/objectRecord.ts"
import { dispatch, outlineStore } from "#model/store/outlineStore.ts"
import type { DiagramTarget } from "#outline/state/diagramTarget.ts"
import { isRecord } from "#shared/lib/isRecord.ts"
import { parseJsonText } from "#shared/lib/parseJsonText.ts"
import { createQueue } from "#shared/lib/queue.ts"
import {
  type DiagramScene,
  defaultBackground,
  loadDiagramScene,
  type PreviewRenderer,
  saveDiagram,
} from "./sceneAssets.ts"

// Drafts are files on this device, so that a crash or a reload loses nothing

interface DiagramDraft {
  readonly elements: readonly SceneElement[]
  readonly background?: string | undefined
  readonly files: DiagramScene["files"]
  /** The id of the stored scene from which the draft began; null for a new drawing. */
  readonly base: string | null
  readonly savedAt: number
}

/** Stress tests with generated notes keep their drafts in a directory of their own. */
const directoryName = (): string => {
  const stress = new URLSearchParams(location.search).get("stress")
  return `plenk-os-diagram-drafts${stress === null ? "" : `-stress-${Number(stress)}`}`
}

const fileName = (blockId: string): string => `${blockId.replace(/[^\w-]/g, "_")}.json`

const queue = createQueue()

/** One after another, or a draft that is still being written would come back after its removal. */
const inTurn = <Result>(work: (directory: FileDirectory) => Promise<Result>): Promise<Result> =>
  queue(async () => work(await openDirectory(directoryName())))

const parseDraft = (text: string): DiagramDraft | null => {
  const draft = parseJsonText(text)
  if (!isRecord(draft) || !Array.isArray(draft.elements)) return null
  const { elements, background, files, base, savedAt } = draft
  return {
    elements: elements.filter(isRecord),
    background: typeof background === "string" ? background : undefined,
    files: isRecord(files) ? (files as DiagramScene["files"]) : {},
    base: typeof base === "string" ? base : null,
    savedAt: Number(savedAt),
  }
}

/** Null when there is no draft, or it can't be read. */
const readDraft = (blockId: string): Promise<DiagramDraft | null> =>
  inTurn(async directory =>
    parseDraft(await (await directory.read(fileName(blockId))).text()),
  ).catch(() => null)

const writeDraft = (blockId: string, draft: DiagramDraft): Promise<void> =>
  inTurn(directory => directory.write(fileName(blockId), new Blob([JSON.stringify(draft)])))

const removeDraft = (blockId: string): Promise<void> =>
  inTurn(directory => directory.remove(fileName(blockId))).catch(() => {})

/** A draft is written after this pause in drawing, and at the latest after `longestWaitMs`. */
const restMs = 2000
const longestWaitMs = 10_000

/**
 * `resumed`: the canvas shows a draft. `other`: there is a draft, but the stored drawing has
 * changed since it was begun.
 */
type DraftNotice =
  { readonly kind: "resumed" } | { readonly kind: "other"; readonly draft: DiagramDraft }

export interface DrawingSession {
  /** The scene with which the canvas begins. */
  readonly start: DiagramScene
  readonly notice: () => DraftNotice | null
  readonly change: (scene: DiagramScene) => void
  /** Writes the draft at once, unless it is up to date. Returns whether that was necessary. */
  readonly keep: () => boolean
  /** Both return the scene that the canvas must show now, or null if it needn't change. */
  readonly discardDraft: () => DiagramScene | null
  readonly useDraft: () => DiagramScene | null
  /**
   * Saves the drawing, and fails if that isn't possible. `gone`: the block no longer exists, and
   * the drawing is kept as a draft.
   */
  readonly finish: (previewSvg: PreviewRenderer) => Promise<"done" | "gone">
}

const treeOf = ({ objectId, part }: DiagramTarget) =>
  outlineStore.getState().trees.get(treeKey(objectId, part))

/** Null when the block or its note was deleted. */
const editableBlock = (target: DiagramTarget): Block | null => {
  const object = outlineStore.getState().objects.get(target.objectId)
  const block = treeOf(target)?.blocks.get(target.blockId)
  return object && isLive(object) && block?.kind === "diagram" ? block : null
}

/** The canvas always names a background, while stored scenes may have none. */
const stateOf = ({ elements, background }: DiagramScene): string =>
  sceneFingerprint(elements, background ?? defaultBackground)

export const startDrawing = async (target: DiagramTarget): Promise<DrawingSession> => {
  const { blockId, ...place } = target
  const props = treeOf(target)?.blocks.get(blockId)?.props
  const [stored, draft] = await Promise.all([loadDiagramScene(props), readDraft(blockId)])
  const baseline = stateOf(stored)
  let base = typeof props?.assetId === "string" ? props.assetId : null

  // The stored files are added, as pictures that were missing when the draft was written may have
  // arrived since.
  const sceneOf = ({ elements, background, files }: DiagramDraft): DiagramScene => ({
    ...stored,
    elements,
    background,
    files: { ...stored.files, ...files },
  })
  const isResumed = draft !== null && draft.base === base
  let notice: DraftNotice | null =
    draft && (isResumed ? { kind: "resumed" } : { kind: "other", draft })
  const start = isResumed ? sceneOf(draft) : stored
  let current = start
  let timer: ReturnType<typeof setTimeout> | undefined
  let waitingSince = 0

  const isUnchanged = () => stateOf(current) === baseline
  const stopWaiting = () => {
    clearTimeout(timer)
    timer = undefined
  }

  const writeNow = (): Promise<void> => {
    stopWaiting()
    if (isUnchanged()) {
      return notice?.kind === "other" ? writeDraft(blockId, notice.draft) : removeDraft(blockId)
    }
    const { elements, background, files } = current
    const live = liveElements(elements)
    return writeDraft(blockId, { elements: live, background, files, base, savedAt: Date.now() })
  }
  const keep = () => {
    const isBehind = timer !== undefined
    if (isBehind) void writeNow().catch(() => {})
    return isBehind
  }

  const save = async (previewSvg: PreviewRenderer) => {
    const saved = await saveDiagram(current, previewSvg)
    dispatch({ type: "setDiagram", id: blockId, save: saved }, undefined, place)
    if (editableBlock(target)?.props?.assetId !== saved.assetId) throw new Error("not taken")
    await flushSaves()
    // The draft stays while the note isn't saved yet.
    if (!hasUnsavedWork()) await removeDraft(blockId)
  }

  return {
    start,
    notice: () => notice,
    change: scene => {
      const isOther = stateOf(scene) !== stateOf(current)
      current = { ...scene, unread: stored.unread ?? {} }
      if (!isOther) return
      const now = Date.now()
      if (timer === undefined) waitingSince = now
      clearTimeout(timer)
      timer = setTimeout(keep, Math.min(restMs, waitingSince + longestWaitMs - now))
    },
    keep,
    discardDraft: () => {
      const shown = notice?.kind === "resumed" ? stored : null
      notice = null
      if (shown) {
        stopWaiting()
        current = shown
      }
      void removeDraft(blockId)
      return shown
    },
    useDraft: () => {
      if (notice?.kind !== "other") return null
      const shown = sceneOf(notice.draft)
      base = notice.draft.base
      notice = null
      current = shown
      return shown
    },
    finish: async previewSvg => {
      // A draft first: saving may fail, or the page may be closed before it ends.
      keep()
      const block = editableBlock(target)
      if (!block) {
        if (!isUnchanged()) await writeNow()
        return "gone"
      }
      if (isUnchanged() && notice?.kind === "other") {
        await writeNow()
      } else if (!liveElements(current.elements).length && !hasSavedDrawing(block.props)) {
        const hasChildren = Boolean(treeOf(target)?.children.get(blockId)?.length)
        if (!hasChildren && isContentEmpty(block.content)) {
          dispatch({ type: "delete", ids: [blockId] }, undefined, place)
        }
        await removeDraft(blockId)
      } else if (isUnchanged()) await removeDraft(blockId)
      else await save(previewSvg)
      return "done"
    },
  }
}
