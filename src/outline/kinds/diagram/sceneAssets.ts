/** How drawings are stored: the scene, each of its pictures, and the preview are separate files. */
import { readAsset, storeAsset } from "#data/assets/assetFiles.ts"
import type { BlockProps } from "#model/blocks/block.ts"
import {
  type DiagramSave,
  liveElements,
  remapSceneFileIds,
  type SceneElement,
  sceneFileIds,
  sceneMime,
  sceneText,
} from "#model/kinds/diagramScene.ts"
import { svgMime, svgSize } from "#model/kinds/svgImages.ts"
import { isAssetId } from "#model/links/mediaFiles.ts"
import { dataUrlOf } from "#shared/lib/downloads.ts"
import { isRecord } from "#shared/lib/isRecord.ts"

export interface SceneFile {
  /**
   * The id of the asset with the picture's content. Image elements refer to it, and it is also the
   * key in the scene's files.
   */
  readonly id: string
  readonly mimeType: string
  readonly dataURL: string
  readonly created?: number
}

export interface DiagramScene {
  readonly elements: readonly SceneElement[]
  readonly background?: string | undefined
  readonly files: Readonly<Record<string, SceneFile>>
  /** Pictures of the drawing that can't be read now: their types by id. */
  readonly unread?: Readonly<Record<string, string>>
}

/** The background of a drawing that names none. */
export const defaultBackground = "#ffffff"

/**
 * The renderer is handed in, so this module can store drawings without importing the canvas's
 * package.
 */
export type PreviewRenderer = (scene: DiagramScene) => Promise<string>

const emptyScene: DiagramScene = { elements: [], files: {} }

const typeOf = (entry: unknown): string =>
  isRecord(entry) && typeof entry.mimeType === "string" ? entry.mimeType : "image/png"

/** Fails when the scene can't be read; missing pictures are no failure. */
export const loadDiagramScene = async (props: BlockProps | undefined): Promise<DiagramScene> => {
  // A block without an asset id has no stored drawing yet, so it opens empty and doesn't count as
  // a failure.
  if (typeof props?.assetId !== "string" || !props.assetId) return emptyScene
  const stored: unknown = JSON.parse(await (await readAsset(props.assetId)).text())
  if (!isRecord(stored)) throw new Error("not a drawing")
  const { elements, appState, files: listed } = stored
  const background = isRecord(appState) ? appState.viewBackgroundColor : undefined
  const files: Record<string, SceneFile> = {}
  const unread: Record<string, string> = {}
  // The pictures are read at the same time. Each read catches its own failure, so one missing
  // picture can't reject the whole load.
  await Promise.all(
    Object.entries(isRecord(listed) ? listed : {}).map(async ([id, entry]) => {
      const mimeType = typeOf(entry)
      try {
        // The new blob takes the type listed in the scene, so the data URL names that type
        // whatever the asset itself reports.
        const content = new Blob([await readAsset(id)], { type: mimeType })
        files[id] = { id, mimeType, dataURL: await dataUrlOf(content) }
      } catch {
        unread[id] = mimeType
      }
    }),
  )
  return {
    elements: Array.isArray(elements) ? elements.filter(isRecord) : [],
    background: typeof background === "string" ? background : undefined,
    files,
    unread,
  }
}

export const storePreview = async (
  svg: string,
): Promise<Pick<DiagramSave, "previewId" | "width" | "height">> => ({
  previewId: await storeAsset(new Blob([svg], { type: svgMime })),
  ...(svgSize(svg) ?? { width: 0, height: 0 }),
})

/** Stores the drawing, and returns what its block has to remember. */
export const saveDiagram = async (
  scene: DiagramScene,
  previewSvg: PreviewRenderer,
): Promise<DiagramSave> => {
  const { background, unread = {} } = scene
  // Picture ids and stored elements both come from this list, so a picture used just by elements
  // left out here is not listed.
  const live = liveElements(scene.elements)
  const files: Record<string, SceneFile> = {}
  const listed: Record<string, { readonly mimeType: string }> = {}
  const renamed = new Map<string, string>()
  for (const fileId of sceneFileIds(live)) {
    const file = scene.files[fileId]
    if (file) {
      const content = await (await fetch(file.dataURL)).blob()
      const id = await storeAsset(content)
      // Storing can give a picture another id than the canvas did. If "a1" is stored as "b2", the
      // file is listed under "b2" and "a1" is noted here, because loading reads assets by the
      // listed ids.
      if (id !== fileId) renamed.set(fileId, id)
      files[id] = { ...file, id }
      // The scene keeps just the type, since the content has its own asset.
      listed[id] = { mimeType: file.mimeType }
    } else if (isAssetId(fileId)) {
      // Pictures that this device lacks stay listed, since another device has them.
      listed[fileId] = { mimeType: unread[fileId] ?? "image/png" }
    }
  }
  // This has to wait for the loop, which fills the map of new ids.
  const elements = remapSceneFileIds(live, renamed)
  const stored = {
    type: "excalidraw",
    version: 2,
    source: "plenk-os",
    elements,
    appState: background ? { viewBackgroundColor: background } : {},
    files: listed,
  }
  const assetId = await storeAsset(new Blob([JSON.stringify(stored)], { type: sceneMime }))
  // The renderer gets the renamed elements together with files under the same new ids. The old
  // elements would not find their pictures.
  const preview = await storePreview(await previewSvg({ elements, background, files }))
  // The ids include pictures that could not be read here, so the block goes on referring to them.
  return { assetId, ...preview, fileIds: Object.keys(listed), text: sceneText(elements) }
}
