/** Draws pictures of drawings with the canvas's package, which is only loaded with this module. */
import "./drawingFonts.ts"
import { convertToExcalidrawElements, exportToSvg, restoreElements } from "@excalidraw/excalidraw"
import type { ExcalidrawElement } from "@excalidraw/excalidraw/element/types"
import type { BinaryFiles } from "@excalidraw/excalidraw/types"
import { liveElements, type SceneElement } from "#model/kinds/diagramScene.ts"
import { type DiagramScene, defaultBackground } from "./sceneAssets.ts"

/** Adds what elements of older files lack. */
export const restoreScene = (elements: readonly SceneElement[]): ExcalidrawElement[] =>
  restoreElements(elements as readonly ExcalidrawElement[], null, { repairBindings: true })

export const previewSvg = async ({
  elements,
  background = defaultBackground,
  files,
}: DiagramScene): Promise<string> => {
  const svg = await exportToSvg({
    elements: liveElements(elements) as unknown as ExcalidrawElement[],
    files: files as unknown as BinaryFiles,
    exportPadding: 10,
    appState: {
      exportBackground: true,
      viewBackgroundColor: background,
      exportWithDarkMode: false,
      exportEmbedScene: false,
    },
  })
  return svg.outerHTML
}

/** Draws a text once, so that its font is on the device and later previews work offline. */
export const prepareTextPreviews = async (): Promise<void> => {
  const elements = convertToExcalidrawElements([{ type: "text", x: 0, y: 0, text: "a" }])
  await previewSvg({ elements: elements as unknown as SceneElement[], files: {} })
}
