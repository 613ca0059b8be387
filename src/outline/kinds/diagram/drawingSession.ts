/** One drawing from the opening of the editor to its end: what is loaded, kept on the way and saved. */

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

// Drawings that are being made, in files of this device: a crash or a reload takes nothing away

interface DiagramDraft {
  readonly elements: readonly SceneElement[]
  readonly background?: string | undefined
  readonly files: DiagramScene["files"]
  /** The stored scene that the drawing began with; null for a new one. */
  readonly base: string | null
  readonly savedAt: number
}

/** Trials with masses of generated notes keep their drafts apart. */
const directoryName = (): string => {
  const stress = new URLSearchParams(location.search).get("stress")
  return `plenk-os-diagram-drafts${stress === null ? "" : `-stress-${Number(stress)}`}`
}

const fileName = (blockId: string): string => `${blockId.replace(/[^\w-]/g, "_")}.json`

const queue = createQueue()

/** One after the other, or a draft that is still being written would outlive its removal. */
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

/** Null also for a file that can't be read. */
const readDraft = (blockId: string): Promise<DiagramDraft | null> =>
  inTurn(async directory =>
    parseDraft(await (await directory.read(fileName(blockId))).text()),
  ).catch(() => null)

const writeDraft = (blockId: string, draft: DiagramDraft): Promise<void> =>
  inTurn(directory => directory.write(fileName(blockId), new Blob([JSON.stringify(draft)])))

const removeDraft = (blockId: string): Promise<void> =>
  inTurn(directory => directory.remove(fileName(blockId))).catch(() => {})

/** How long the hand rests before the draft is written, and how long it may go on without a rest. */
const restMs = 2000
const longestWaitMs = 10_000

/** `resumed`: the canvas shows a draft. `other`: there is one of another version of the drawing. */
type DraftNotice =
  { readonly kind: "resumed" } | { readonly kind: "other"; readonly draft: DiagramDraft }

export interface DrawingSession {
  /** What the canvas begins with. */
  readonly start: DiagramScene
  readonly notice: () => DraftNotice | null
  readonly change: (scene: DiagramScene) => void
  /** Writes the draft at once if it is behind; answers whether it was. */
  readonly keep: () => boolean
  /** Both answer the scene that the canvas has to show now, if it is another. */
  readonly discardDraft: () => DiagramScene | null
  readonly useDraft: () => DiagramScene | null
  /** `gone`: there is no such block any more; the drawing is kept as a draft. Fails if it can't be saved. */
  readonly finish: (previewSvg: PreviewRenderer) => Promise<"done" | "gone">
}

const treeOf = ({ objectId, part }: DiagramTarget) =>
  outlineStore.getState().trees.get(treeKey(objectId, part))

/** Null when it was deleted, or its note. */
const editableBlock = (target: DiagramTarget): Block | null => {
  const object = outlineStore.getState().objects.get(target.objectId)
  const block = treeOf(target)?.blocks.get(target.blockId)
  return object && isLive(object) && block?.kind === "diagram" ? block : null
}

/** The canvas always names a background. */
const stateOf = ({ elements, background }: DiagramScene): string =>
  sceneFingerprint(elements, background ?? defaultBackground)

export const startDrawing = async (target: DiagramTarget): Promise<DrawingSession> => {
  const { blockId, ...place } = target
  const props = treeOf(target)?.blocks.get(blockId)?.props
  const [stored, draft] = await Promise.all([loadDiagramScene(props), readDraft(blockId)])
  const baseline = stateOf(stored)
  let base = typeof props?.assetId === "string" ? props.assetId : null

  // Pictures that were missing when the draft was written may be here by now.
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
    // Until the note is on this device, the draft is all there is.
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
      // Saving may fail, or the page may close before it ends.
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
