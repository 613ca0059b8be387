import { Copy, Download, Pencil } from "lucide-react"
import type { BlockProps } from "#model/blocks/block.ts"
import { translate } from "#model/i18n/translate.ts"
import { MenuItem, MenuSeparator } from "#shared/controls/Menu.tsx"
import { showErrorToast, showToast } from "#shared/lib/toasts.ts"
import {
  copyDiagramPng,
  type DiagramFormat,
  type DiagramNames,
  downloadDiagram,
} from "./diagramExport.ts"

const formats: Readonly<Record<DiagramFormat, string>> = {
  png: "PNG",
  svg: "SVG",
  excalidraw: ".excalidraw",
}

const orTellFailure = (work: Promise<unknown>): void =>
  void work.catch(() => showErrorToast(translate("diagram.exportFailed")))

interface DiagramMenuItemsProps {
  readonly props: BlockProps | undefined
  readonly names: DiagramNames
  readonly onEdit: () => void
}

export const DiagramMenuItems = ({ props, names, onEdit }: DiagramMenuItemsProps) => {
  const disabled = !props?.previewId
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
