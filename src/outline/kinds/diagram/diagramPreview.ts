/**
 * The preview picture of a drawing in a note: adapted to light or dark mode, and made when it is
 * missing.
 */
import { useEffect, useState } from "react"
import { useIsDark } from "#core/navigation/theme/themeStore.ts"
import { readAsset } from "#data/assets/assetFiles.ts"
import { useObjectUrl } from "#data/assets/useAssetUrl.ts"
import { flushSaves } from "#data/saving/saveScheduler.ts"
import { dataStore } from "#data/store/dataStore.ts"
import { blockToRow } from "#exchange/rowMappers.ts"
import { treeKey } from "#model/blocks/block.ts"
import type { DiagramSave } from "#model/kinds/diagramScene.ts"
import { darkPreviewSvg, svgMime } from "#model/kinds/svgImages.ts"
import { dispatch, outlineStore } from "#model/store/outlineStore.ts"
import { textOf } from "#shared/lib/textOf.ts"
import type { DiagramTarget } from "../../state/diagramTarget.ts"
import { loadDiagramScene, storePreview } from "./sceneAssets.ts"

export const useDiagramPreview = (
  previewId: string,
): { readonly src: string; readonly isMissing: boolean } => {
  const isDark = useIsDark()
  const { src, failed } = useObjectUrl(previewId && `${previewId} ${isDark}`, async () => {
    const svg = await (await readAsset(previewId)).text()
    return new Blob([isDark ? darkPreviewSvg(svg) : svg], { type: svgMime })
  })
  return { src, isMissing: failed }
}

/** The scenes whose previews are being made. */
const previewsInProgress = new Set<string>()

const blockNow = ({ objectId, part, blockId }: DiagramTarget) =>
  outlineStore.getState().trees.get(treeKey(objectId, part))?.blocks.get(blockId)

/**
 * Stores the preview without a step of undo and without a new date for the note, since the user has
 * edited nothing.
 */
const keepPreview = async (target: DiagramTarget, save: DiagramSave): Promise<void> => {
  const { blockId, ...place } = target
  // Edits that are still unsaved must be saved as edits first, and not as a part of this.
  await flushSaves()
  const seen = blockNow(target)
  const source = "database"
  dispatch({ type: "setDiagram", id: blockId, save }, undefined, place, { history: false, source })
  const block = blockNow(target)
  if (!seen || !block) return
  const { objectId, part } = place
  await dataStore.apply({
    objectId,
    upserts: [blockToRow(block, objectId, part)],
    deletes: [],
    seen: [blockToRow(seen, objectId, part)],
    quiet: true,
  })
}

const makePreview = async (target: DiagramTarget, assetId: string): Promise<void> => {
  const scene = await loadDiagramScene({ assetId })
  const { previewSvg } = await import("./previewSvg.ts")
  const preview = await storePreview(await previewSvg(scene))
  const props = blockNow(target)?.props
  // The drawing may have changed meanwhile.
  if (props?.assetId !== assetId || props.previewId) return
  const fileIds = Array.isArray(props.fileIds) ? props.fileIds : []
  await keepPreview(target, { assetId, ...preview, fileIds, text: textOf(props.text) })
}

/** Makes a preview for a drawing without one. True when that has failed. */
export const useMissingPreview = (
  target: DiagramTarget,
  assetId: string,
  previewId: string,
): boolean => {
  const [failedId, setFailedId] = useState("")
  useEffect(() => {
    if (!assetId || previewId || previewsInProgress.has(assetId)) return
    previewsInProgress.add(assetId)
    makePreview(target, assetId)
      .catch(() => setFailedId(assetId))
      .finally(() => previewsInProgress.delete(assetId))
  }, [assetId, previewId])
  return failedId !== "" && failedId === assetId
}
