/** Imports files of drawing tools, including drawings that are stored in Markdown files. */
import { decompressFromBase64 } from "lz-string"
import type { BlockSpec } from "#model/blocks/block.ts"
import { AppError } from "#model/errors/appError.ts"
import { applyDiagramSave, type SceneElement } from "#model/kinds/diagramScene.ts"
import { isRecord } from "#shared/lib/isRecord.ts"
import { parseJsonText } from "#shared/lib/parseJsonText.ts"
import { textOf } from "#shared/lib/textOf.ts"
import { previewSvg, restoreScene } from "./previewSvg.ts"
import { type DiagramScene, type SceneFile, saveDiagram } from "./sceneAssets.ts"

/**
 * Returns the text of the first such block, whose fences must begin a line; the lazy match ends at
 * the next line that starts with three backticks. `language` goes into the pattern unescaped, so
 * it must hold no characters with a special meaning there.
 */
const fencedBlock = (markdown: string, language: string): string | undefined =>
  new RegExp(`^\`\`\`${language}[ \\t]*\\r?\\n([\\s\\S]*?)^\`\`\``, "m").exec(markdown)?.[1]

/** The JSON of the drawing in a Markdown file, which may be compressed; null when there is none. */
const jsonInMarkdown = (markdown: string): string | null => {
  const compressed = fencedBlock(markdown, "compressed-json")
  // A compressed block takes precedence: when it yields nothing, a json block isn't tried.
  if (compressed === undefined) return fencedBlock(markdown, "json") ?? null
  return decompressFromBase64(compressed.replace(/\s/g, "")) || null
}

/** Replaces the older of two handwriting fonts by the newer one, which has more characters. */
const withCurrentFont = (
  element: Readonly<Record<string, unknown>>,
): Readonly<Record<string, unknown>> =>
  element.type === "text" && element.fontFamily === 4 ? { ...element, fontFamily: 5 } : element

/**
 * Returns one entry or none, so that flatMap drops what is unusable. The entry's own id, if it has
 * one, replaces the key.
 */
const fileOf = ([key, entry]: [string, unknown]): [string, SceneFile][] => {
  if (!isRecord(entry) || typeof entry.dataURL !== "string") return []
  const { dataURL } = entry
  // Keeps content that the file itself contains and drops addresses that would have to be loaded
  // from elsewhere.
  if (!dataURL.startsWith("data:")) return []
  const id = typeof entry.id === "string" && entry.id ? entry.id : key
  const named = textOf(entry.mimeType)
  // Without a named type, `data:image/gif;base64,AA` gives image/gif; when the address names none
  // either, image/png is assumed.
  const mimeType = named || /^data:([^;,]+)/.exec(dataURL)?.[1] || "image/png"
  return [[id, { id, mimeType, dataURL }]]
}

/** Null when the text contains no drawing. */
export const parseDrawing = (name: string, text: string): DiagramScene | null => {
  // The name decides how the text is read: a Markdown file without a fenced drawing gives null,
  // even if its whole text is JSON.
  const drawing = parseJsonText(/\.md$/i.test(name) ? jsonInMarkdown(text) : text)
  if (!isRecord(drawing) || !Array.isArray(drawing.elements)) return null
  const { elements, files, appState } = drawing
  const background = isRecord(appState) ? appState.viewBackgroundColor : undefined
  return {
    elements: elements.filter(isRecord).map(withCurrentFont),
    background: typeof background === "string" ? background : undefined,
    files: Object.fromEntries(Object.entries(isRecord(files) ? files : {}).flatMap(fileOf)),
  }
}

/**
 * Nothing is stored until a drawing has been recognised. The elements are restored before saving,
 * so that saveDiagram receives them in their restored form.
 */
export const diagramFromFile = async (file: File): Promise<BlockSpec> => {
  const scene = parseDrawing(file.name, await file.text())
  if (!scene) throw new AppError("errors.diagramFile")
  const elements = restoreScene(scene.elements) as unknown as SceneElement[]
  const save = await saveDiagram({ ...scene, elements }, previewSvg)
  return { kind: "diagram", content: [], props: applyDiagramSave({}, save) }
}
