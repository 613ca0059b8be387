import { clampFrameHeight } from "../links/mediaFiles.ts"

/** How many objects an embedded note list or a query can be set to show. */
export const previewRowChoices: readonly number[] = [5, 10, 20, 50]

/** How many objects a preview shows; on a board, in each column. */
export const defaultPreviewCount = (layout: string, rows: unknown): number => {
  if (layout === "board") return 5
  if (typeof rows === "number" && rows > 0) return rows
  return layout === "gallery" ? 6 : 10
}

/** The height of the frame of an embedded page. */
export const frameHeightOf = (height: unknown): number =>
  typeof height === "number" && Number.isFinite(height) ? clampFrameHeight(height) : 480
