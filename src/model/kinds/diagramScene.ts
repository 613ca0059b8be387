import { textOf } from "#shared/lib/textOf.ts"
import type { BlockProps } from "../blocks/block.ts"

export const sceneMime = "application/vnd.excalidraw+json"

/** The members of a drawing's element that matter outside the drawing editor. */
export interface SceneElement {
  readonly id?: unknown
  readonly type?: unknown
  readonly version?: unknown
  readonly isDeleted?: unknown
  readonly text?: unknown
  readonly originalText?: unknown
  readonly fileId?: unknown
}

/** What the drawing editor hands over once scene, images and preview are stored as assets. */
export interface DiagramSave {
  readonly assetId: string
  readonly previewId: string
  readonly width: number
  readonly height: number
  /** The images in the drawing. */
  readonly fileIds?: readonly string[]
  readonly text?: string
}

/** The elements that can be seen. The canvas keeps deleted ones for its own undo. */
export const liveElements = <Element extends SceneElement>(
  elements: readonly Element[],
): Element[] => elements.filter(element => element.isDeleted !== true)

/** The text in the drawing, for search. */
export const sceneText = (elements: readonly SceneElement[]): string =>
  liveElements(elements)
    .filter(({ type }) => type === "text")
    .map(({ originalText, text }) => originalText ?? text)
    .map(text => textOf(text).trim())
    .filter(Boolean)
    .join("\n")

export const sceneFileIds = (elements: readonly SceneElement[]): string[] => {
  const ids = liveElements(elements)
    .filter(({ type }) => type === "image")
    .map(({ fileId }) => fileId)
  return [...new Set(ids.filter(id => typeof id === "string" && id !== ""))] as string[]
}

/** Gives the images of a drawing the ids of their assets, instead of those from the canvas. */
export const remapSceneFileIds = <Element extends SceneElement>(
  elements: readonly Element[],
  ids: ReadonlyMap<string, string>,
): Element[] =>
  elements.map(element => {
    const fileId = element.type === "image" && ids.get(element.fileId as string)
    return fileId ? { ...element, fileId } : element
  })

/** A text that stays the same as long as there is nothing to save in a drawing. */
export const sceneFingerprint = (
  elements: readonly SceneElement[],
  background?: string | null,
): string => {
  const versions = liveElements(elements).map(({ id, version }) => `${id}:${version ?? 0}`)
  return `${versions.join(",")}|${background ?? ""}`
}

export const applyDiagramSave = (props: BlockProps | undefined, save: DiagramSave): BlockProps => {
  const { fileIds: _fileIds, text: _text, ...others } = props ?? {}
  return {
    ...others,
    assetId: save.assetId,
    previewId: save.previewId,
    width: Math.round(save.width),
    height: Math.round(save.height),
    ...(save.fileIds?.length && { fileIds: [...save.fileIds] }),
    ...(save.text && { text: save.text }),
  }
}

export const hasSavedDrawing = (props: BlockProps | undefined): boolean => Boolean(props?.assetId)
