import { clamp } from "#shared/lib/clamp.ts"
import { isRecord } from "#shared/lib/isRecord.ts"
import { textOf } from "#shared/lib/textOf.ts"
import type { Block, BlockProps } from "../blocks/block.ts"
import { blockKinds, kindCaps } from "../blocks/blockKinds.ts"
import { isDiagramLanguage } from "../blocks/codeLanguages.ts"
import { contentSearchText, type TitleOf } from "../content/contentText.ts"
import type { InlineContent } from "../content/inlineContent.ts"

/** Stored settings of a block; any member may hold anything. */
type Props = BlockProps | undefined

/** Uploaded files are named by the SHA-256 of their bytes. */
export const isAssetId = (value: unknown): value is string =>
  typeof value === "string" && /^[0-9a-f]{64}$/.test(value)

const namePropOf = (kind: unknown) => (typeof kind === "string" ? kindCaps(kind).nameProp : null)

/** Whether a search finds blocks of the kind by a name, too, and not only by their text. */
export const hasMediaName = (kind: unknown): boolean => namePropOf(kind) !== null

export const namedMediaKinds: readonly string[] = blockKinds.filter(hasMediaName)

/** The text by which a search finds the block. */
export const blockSearchText = (
  content: InlineContent,
  kind: unknown,
  props: unknown,
  titleOf?: TitleOf,
): string => {
  const text = contentSearchText(content, titleOf)
  const nameProp = namePropOf(kind)
  const name = nameProp && isRecord(props) ? textOf(props[nameProp]) : ""
  return name && text ? `${text} ${name}` : text || name
}

export const isDrawingPath = (path: string): boolean => /\.excalidraw(?:\.md)?$/i.test(path)

export const isPdfFile = (props: Props): boolean =>
  props?.mime === "application/pdf" || /\.pdf$/i.test(textOf(props?.name))

/** Whether browsers can play the file. They play these containers, but no transport streams. */
export const isVideoFile = (props: Props): boolean => {
  const mime = textOf(props?.mime)
  if (!textOf(props?.assetId) || mime === "video/mp2t") return false
  return mime.startsWith("video/") || /\.(?:mp4|m4v|mov|webm|ogv)$/i.test(textOf(props?.name))
}

export const isVideoFileBlock = (block: Block | undefined): boolean =>
  block?.kind === "file" && isVideoFile(block.props)

export const videoMimeOf = (props: Props): string => {
  const mime = textOf(props?.mime)
  return mime.startsWith("video/") ? mime : "video/mp4"
}

export const canSetDisplayWidth = (block: Block): boolean =>
  kindCaps(block.kind).displayWidth ||
  (block.kind === "code" && isDiagramLanguage(textOf(block.props?.lang))) ||
  isVideoFileBlock(block)

export const minDisplayWidth = 80

export const displayWidthOf = (props: Props): number | undefined => {
  const width = props?.displayWidth
  return typeof width === "number" && Number.isFinite(width) && width >= minDisplayWidth
    ? Math.round(width)
    : undefined
}

/** Frames and PDF previews are between 240 and 1600 pixels high. */
export const clampFrameHeight = (height: number): number => clamp(Math.round(height), 240, 1600)

export const pdfHeightOf = (props: Props): number => {
  const height = props?.pdfHeight
  return typeof height === "number" && Number.isFinite(height) ? clampFrameHeight(height) : 600
}

/** The largest image that can be uploaded. */
export const maxImageBytes = 20 * 1024 * 1024

export const formatBytes = (bytes: unknown): string => {
  if (typeof bytes !== "number" || !Number.isFinite(bytes) || bytes < 0) return ""
  if (bytes < 1024) return `${bytes} B`
  if (bytes < 1024 ** 2) return `${Math.round(bytes / 1024)} KB`
  return `${(bytes / 1024 ** 2).toFixed(1)} MB`
}

export const formatMegabytes = (bytes: number): string => `${Math.round(bytes / 1024 ** 2)} MB`

/** Sizes of limits and stores: "20 MB", "1.5 GB". */
export const formatStorageSize = (bytes: number): string => {
  const gigabytes = bytes >= 1024 ** 3
  const size = bytes / 1024 ** (gigabytes ? 3 : 2)
  const rounded = size > 0 ? Math.max(0.1, Math.round(size * 10) / 10) : 0
  return `${rounded} ${gigabytes ? "GB" : "MB"}`
}

/** The known facts about an uploaded image: its type, its size in pixels and in bytes. */
export const localImageInfo = (props: Props): string[] => {
  const type = /^image\/(.+)$/.exec(textOf(props?.mime))?.[1]?.toUpperCase() ?? ""
  const size = props?.width && props.height ? `${props.width}×${props.height}` : ""
  return [type, size, formatBytes(props?.bytes)].filter(part => part)
}
