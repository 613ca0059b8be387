/** Drawings that are being made, in files of this device: a crash or a reload takes nothing away. */
import { type FileDirectory, openDirectory } from "#data/assets/fileDirectories.ts"
import type { SceneElement } from "#model/kinds/diagramScene.ts"
import { isRecord } from "#shared/lib/isRecord.ts"
import { parseJsonText } from "#shared/lib/parseJsonText.ts"
import type { DiagramScene } from "./sceneAssets.ts"

export interface DiagramDraft {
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

let last: Promise<unknown> = Promise.resolve()

/** One after the other, or a draft that is still being written would outlive its removal. */
const inTurn = <Result>(work: (directory: FileDirectory) => Promise<Result>): Promise<Result> => {
  const turn = last.then(async () => work(await openDirectory(directoryName())))
  last = turn.catch(() => {})
  return turn
}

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
export const readDraft = (blockId: string): Promise<DiagramDraft | null> =>
  inTurn(async directory =>
    parseDraft(await (await directory.read(fileName(blockId))).text()),
  ).catch(() => null)

export const writeDraft = (blockId: string, draft: DiagramDraft): Promise<void> =>
  inTurn(directory => directory.write(fileName(blockId), new Blob([JSON.stringify(draft)])))

export const removeDraft = (blockId: string): Promise<void> =>
  inTurn(directory => directory.remove(fileName(blockId))).catch(() => {})
