/** Drawings leave the application as PNG, as SVG, or as a file that other drawing tools open. */
import { readAsset } from "#data/assets/assetFiles.ts"
import type { BlockProps } from "#model/blocks/block.ts"
import { liveElements } from "#model/kinds/diagramScene.ts"
import { exportFileName, exportScale, svgMime } from "#model/kinds/svgImages.ts"
import { downloadBlob } from "#shared/lib/downloads.ts"
import { copyPng, drawPng } from "#shared/lib/pngImages.ts"
import { type DiagramScene, defaultBackground, loadDiagramScene } from "./sceneAssets.ts"

export type DiagramFormat = "png" | "svg" | "excalidraw"

export interface DiagramNames {
  readonly caption: string
  readonly noteTitle: string
  readonly fallback: string
}

/**
 * Rejects rather than giving an empty picture when the block has no preview id, so callers must
 * handle a failed promise.
 */
const previewBlob = async (props: BlockProps | undefined): Promise<Blob> => {
  if (typeof props?.previewId !== "string") throw new Error("no preview")
  return new Blob([await readAsset(props.previewId)], { type: svgMime })
}

const diagramPngBlob = async (props: BlockProps | undefined): Promise<Blob> => {
  const address = URL.createObjectURL(await previewBlob(props))
  try {
    const image = new Image()
    image.src = address
    await image.decode()
    // A stored width of 400 is used as it is, while undefined becomes NaN and falls back to the
    // natural width, as 0 does. If the scale were 2, a drawing of 400 by 300 would be drawn as 800
    // by 600.
    const width = Number(props?.width) || image.naturalWidth
    const height = Number(props?.height) || image.naturalHeight
    const scale = exportScale(width, height)
    return await drawPng(image, width * scale, height * scale)
  } finally {
    URL.revokeObjectURL(address)
  }
}

/**
 * Passes on the promise itself, so copyPng is called before the picture is ready.
 */
export const copyDiagramPng = (props: BlockProps | undefined): Promise<void> =>
  copyPng(diagramPngBlob(props))

/**
 * `now` comes from the caller and stands in for missing creation times, with the same value for
 * all files of one export.
 */
const serializeDrawing = ({ elements, background, files }: DiagramScene, now: number): string => {
  const complete = Object.entries(files).map(([id, { mimeType, dataURL, created = now }]) => [
    id,
    { id, mimeType, dataURL, created },
  ])
  const drawing = {
    type: "excalidraw",
    version: 2,
    source: location.origin,
    elements: liveElements(elements),
    appState: { viewBackgroundColor: background ?? defaultBackground, gridSize: null },
    files: Object.fromEntries(complete),
  }
  return JSON.stringify(drawing, null, 2)
}

const contentIn: Readonly<Record<DiagramFormat, (props: BlockProps | undefined) => Promise<Blob>>> =
  {
    png: diagramPngBlob,
    svg: previewBlob,
    // Reads the stored scene instead of the preview, so this format doesn't depend on previewId.
    excalidraw: async props => {
      const text = serializeDrawing(await loadDiagramScene(props), Date.now())
      return new Blob([text], { type: "application/json" })
    },
  }

/**
 * The content is made before downloadBlob runs, so a failure there starts no download. A caption
 * or title of nothing but spaces reaches exportFileName as an empty text.
 */
export const downloadDiagram = async (
  props: BlockProps | undefined,
  format: DiagramFormat,
  { caption, noteTitle, fallback }: DiagramNames,
): Promise<void> =>
  downloadBlob(
    await contentIn[format](props),
    exportFileName(caption.trim(), noteTitle.trim(), fallback, format),
  )
