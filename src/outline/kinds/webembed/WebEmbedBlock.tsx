/*
 * Draws a card for a page of a supported service: a head with icon, name, host and menu, and below
 * it the page in a frame of adjustable height. The address that parsing yields feeds the frame,
 * while the link and the copied text use the block's own `src`. A height chosen by dragging goes
 * to the store under the block's id, and the height drawn is read from the block's properties.
 */
import {
  Copy,
  ExternalLink,
  FileText,
  type LucideIcon,
  MapPin,
  PenTool,
  Presentation,
  Shapes,
  Sheet,
  Video,
} from "lucide-react"
import { copyText } from "#core/navigation/links/linkSharing.ts"
import { translate } from "#model/i18n/translate.ts"
import { frameHeightOf } from "#model/kinds/embedDisplay.ts"
import { urlHostLabel } from "#model/links/httpUrl.ts"
import { clampFrameHeight } from "#model/links/mediaFiles.ts"
import { parseWebEmbed, type WebEmbedRef } from "#model/links/webEmbeds.ts"
import { dispatch } from "#model/store/outlineStore.ts"
import { MoreMenu } from "#outline/media/MediaButtons.tsx"
import { MenuItem } from "#shared/controls/Menu.tsx"
import { textOf } from "#shared/lib/textOf.ts"
import { ResizableFrame } from "../../media/ResizableFrame.tsx"
import type { RowContext } from "../rowKind.ts"
import "../../media/fileCard.css"

interface WebEmbedInfo {
  readonly icon: LucideIcon
  readonly name: string
}

/**
 * The provider is checked first; only what is left is told apart by `docType`. Whatever matches no
 * line gets the name and icon of a text document.
 */
const webEmbedInfo = ({ provider, docType }: WebEmbedRef): WebEmbedInfo => {
  if (provider === "figma") return { icon: PenTool, name: "Figma" }
  if (provider === "excalidraw") return { icon: Shapes, name: "Excalidraw" }
  if (provider === "loom") return { icon: Video, name: "Loom" }
  if (provider === "gmaps") return { icon: MapPin, name: translate("mediaBlock.googleMaps") }
  if (docType === "spreadsheets") return { icon: Sheet, name: translate("mediaBlock.googleSheets") }
  if (docType === "presentation")
    return { icon: Presentation, name: translate("mediaBlock.googleSlides") }
  return { icon: FileText, name: translate("mediaBlock.googleDocs") }
}

/** A page of one of the supported services, in a frame. */
export const WebEmbedBlock = ({ id, pane, block: { props } }: RowContext) => {
  const src = textOf(props?.src)
  // Its `embedUrl` is both key and `src` of the frame, so another page starts with a fresh iframe
  // and without the height of an unfinished drag.
  const page = parseWebEmbed(src)
  // An address that can't be parsed draws nothing at all, not even the head.
  if (!page) return null
  // Renamed with a capital letter, since JSX takes a lower-case tag for an HTML element.
  const { icon: Icon, name } = webEmbedInfo(page)
  return (
    <div data-webembed-block="" className="file-card" data-widget="">
      <div className="file-head">
        <Icon aria-hidden className="text-muted-foreground" />
        <span className="flex-none font-medium">{name}</span>
        <span className="file-name font-normal! text-muted-foreground">{urlHostLabel(src)}</span>
        <MoreMenu>
          <MenuItem asChild>
            <a href={src} target="_blank" rel="noopener noreferrer">
              <ExternalLink aria-hidden />
              {translate("mediaBlock.openInBrowser")}
            </a>
          </MenuItem>
          <MenuItem onSelect={() => void copyText(src, translate("mediaBlock.linkCopied"))}>
            <Copy aria-hidden />
            {translate("mediaBlock.copyUrl")}
          </MenuItem>
        </MoreMenu>
      </div>
      <ResizableFrame
        key={page.embedUrl}
        src={page.embedUrl}
        title={name}
        loading="lazy"
        allow="fullscreen; clipboard-write"
        referrerPolicy="strict-origin-when-cross-origin"
        height={frameHeightOf(props?.frameHeight)}
        clamp={clampFrameHeight}
        onHeight={height => dispatch({ type: "setFrameHeight", id, height }, undefined, pane)}
        label={translate("mediaBlock.resizeFrame")}
        resizeAttribute="data-frame-resize"
      />
    </div>
  )
}
