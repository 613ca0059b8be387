/*
 * Renders the menu entries of a drawing and carries out its exports. The PNG and SVG forms start
 * from the stored preview picture, while the .excalidraw file is built from the stored scene. A
 * selected copy or download entry starts its work at once and passes the promise to orTellFailure,
 * so that a rejection at any step ends in the same error toast.
 */
import { Copy, Download, Pencil } from "lucide-react"
import { readAsset } from "#data/assets/assetFiles.ts"
import type { BlockProps } from "#model/blocks/block.ts"
import { translate } from "#model/i18n/translate.ts"
import { liveElements } from "#model/kinds/diagramScene.ts"
import { exportFileName, exportScale, svgMime } from "#model/kinds/svgImages.ts"
import { MenuItem, MenuSeparator } from "#shared/controls/Menu.tsx"
import { copyPng, downloadBlob, drawPng } from "#shared/lib/downloads.ts"
import { showErrorToast, showToast } from "#shared/lib/toasts.ts"
import { type DiagramScene, defaultBackground, loadDiagramScene } from "./sceneAssets.ts"

// Exporting a drawing as PNG, as SVG, or as a file for other drawing tools

type DiagramFormat = "png" | "svg" | "excalidraw"

interface DiagramNames {
  readonly caption: string
  readonly noteTitle: string
  readonly fallback: string
}

const previewBlob = async (props: BlockProps | undefined): Promise<Blob> => {
  if (typeof props?.previewId !== "string") throw new Error("no preview")
  return new Blob([await readAsset(props.previewId)], { type: svgMime })
}

/**
 * The address must stay valid until the image is decoded, and it is released even when decoding or
 * drawing fails.
 */
const diagramPngBlob = async (props: BlockProps | undefined): Promise<Blob> => {
  const address = URL.createObjectURL(await previewBlob(props))
  try {
    const image = new Image()
    image.src = address
    await image.decode()
    // An absent, zero or non-numeric size gives NaN or 0, so the image's own size is used instead.
    const width = Number(props?.width) || image.naturalWidth
    const height = Number(props?.height) || image.naturalHeight
    const scale = exportScale(width, height)
    return await drawPng(image, width * scale, height * scale)
  } finally {
    URL.revokeObjectURL(address)
  }
}

const copyDiagramPng = (props: BlockProps | undefined): Promise<void> =>
  copyPng(diagramPngBlob(props))

const serializeDrawing = ({ elements, background, files }: DiagramScene, now: number): string => {
  // The default fills in a time for files that have none; an existing time is kept.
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

/**
 * The type demands an entry for every format, so a new one without a way to make its content
 * doesn't compile.
 */
const contentIn: Readonly<Record<DiagramFormat, (props: BlockProps | undefined) => Promise<Blob>>> =
  {
    png: diagramPngBlob,
    svg: previewBlob,
    excalidraw: async props => {
      const text = serializeDrawing(await loadDiagramScene(props), Date.now())
      return new Blob([text], { type: "application/json" })
    },
  }

const downloadDiagram = async (
  props: BlockProps | undefined,
  format: DiagramFormat,
  { caption, noteTitle, fallback }: DiagramNames,
): Promise<void> =>
  downloadBlob(
    await contentIn[format](props),
    exportFileName(caption.trim(), noteTitle.trim(), fallback, format),
  )

/**
 * The order here is the order of the download entries. The keys are passed on as formats, so they
 * must match those of contentIn.
 */
const formats: Readonly<Record<DiagramFormat, string>> = {
  png: "PNG",
  svg: "SVG",
  excalidraw: ".excalidraw",
}

/**
 * Takes work that has already begun. A missing preview also ends up here, since previewBlob is
 * async and its error becomes a rejection.
 */
const orTellFailure = (work: Promise<unknown>): void =>
  void work.catch(() => showErrorToast(translate("diagram.exportFailed")))

interface DiagramMenuItemsProps {
  readonly props: BlockProps | undefined
  readonly names: DiagramNames
  readonly onEdit: () => void
}

export const DiagramMenuItems = ({ props, names, onEdit }: DiagramMenuItemsProps) => {
  // Without a preview, copying and the downloads are disabled, while editing stays possible.
  const disabled = !props?.previewId
  // The message appears after the copy has succeeded; a rejection skips it.
  const copy = async () => {
    await copyDiagramPng(props)
    showToast(translate("diagram.copied"))
  }
  return (
    <>
      <MenuItem data-diagram-menu="edit" onSelect={onEdit}>
        <Pencil aria-hidden />
        {translate("diagram.edit")}
      </MenuItem>
      <MenuItem data-diagram-menu="copy" disabled={disabled} onSelect={() => orTellFailure(copy())}>
        <Copy aria-hidden />
        {translate("diagram.copyImage")}
      </MenuItem>
      <MenuSeparator />
      {Object.entries(formats).map(([format, label]) => (
        <MenuItem
          key={format}
          data-diagram-menu={format}
          disabled={disabled}
          onSelect={() => orTellFailure(downloadDiagram(props, format as DiagramFormat, names))}
        >
          <Download aria-hidden />
          {translate("diagram.download", { format: label })}
        </MenuItem>
      ))}
    </>
  )
}
