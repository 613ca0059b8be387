import { Download } from "lucide-react"
import { useEffect, useState } from "react"
import type { TreeForm } from "#core/navigation/notes/viewPreferences.ts"
import { emitEvent } from "#model/events/eventsBus.ts"
import { translate } from "#model/i18n/translate.ts"
import { exportFileName } from "#model/kinds/svgImages.ts"
import { IconButton } from "#shared/controls/IconButton.tsx"
import { Menu, MenuContent, MenuItem, MenuTrigger } from "#shared/controls/Menu.tsx"
import { downloadBlob } from "#shared/lib/downloads.ts"
import { copyPng } from "#shared/lib/pngImages.ts"
import { showErrorToast, showToast } from "#shared/lib/toasts.ts"
import { canDrawForeignObject } from "./mindMapImage.ts"

interface TreeDownloadMenuProps {
  readonly form: TreeForm
  readonly title: string
  readonly markdown: () => string
  readonly image: () => Promise<Blob>
}

const failed = () => showErrorToast(translate("treeView.imageFailed"))

export const TreeDownloadMenu = ({ form, title, markdown, image }: TreeDownloadMenuProps) => {
  const [canDraw, setCanDraw] = useState(false)
  useEffect(() => {
    void canDrawForeignObject().then(setCanDraw)
  }, [])
  const fileName = (extension: string) =>
    exportFileName(title, null, translate("treeView.fileName"), extension)
  const downloadImage = async () => {
    try {
      downloadBlob(await image(), fileName("png"))
      emitEvent("export.completed", { format: "tree_png" })
    } catch {
      failed()
    }
  }
  const copyImage = async () => {
    try {
      await copyPng(image())
      showToast(translate("treeView.copied"))
      emitEvent("export.completed", { format: "tree_copy" })
    } catch {
      failed()
    }
  }
  const downloadMarkdown = () => {
    const blob = new Blob([markdown()], { type: "text/markdown;charset=utf-8" })
    downloadBlob(blob, fileName("md"))
    emitEvent("export.completed", { format: "tree_markdown" })
  }
  return (
    <Menu>
      <MenuTrigger asChild>
        <IconButton label={translate("treeView.download")} data-tree-download="">
          <Download aria-hidden />
        </IconButton>
      </MenuTrigger>
      <MenuContent side="top" align="end">
        {form === "mindmap" && canDraw && (
          <>
            <MenuItem data-tree-download="png" onSelect={() => void downloadImage()}>
              {translate("treeView.downloadImage")}
            </MenuItem>
            <MenuItem data-tree-download="copy" onSelect={() => void copyImage()}>
              {translate("treeView.copyImage")}
            </MenuItem>
          </>
        )}
        <MenuItem data-tree-download="markdown" onSelect={downloadMarkdown}>
          {translate("treeView.downloadMarkdown")}
        </MenuItem>
      </MenuContent>
    </Menu>
  )
}
