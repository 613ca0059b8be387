/*
 * Shows an attached file as a player or as a card. A video goes to the player, which is loaded on
 * demand, and falls back to the card once the player reports that it can't play the file. Other
 * files get the card at once, and PDFs can open a resizable preview in it. Whether that preview is
 * open and how high it is are stored in the block, while a failed video is remembered just in the
 * component.
 */
import { useState } from "react"
import { lazyComponentKeepLoaded } from "#core/navigation/dialogs/lazyComponents.tsx"
import { AssetUploadStatus } from "#data/assets/AssetUploadStatus.tsx"
import { useAssetUrl } from "#data/assets/useAssetUrl.ts"
import type { BlockProps } from "#model/blocks/block.ts"
import { translate } from "#model/i18n/translate.ts"
import {
  clampFrameHeight,
  formatBytes,
  isPdfFile,
  isVideoFile,
  pdfHeightOf,
} from "#model/links/mediaFiles.ts"
import { dispatch } from "#model/store/outlineStore.ts"
import { FileHead, fileProps } from "#outline/media/FileHead.tsx"
import { ResizableFrame } from "#outline/media/ResizableFrame.tsx"
import { useOutlineContext } from "#outline/state/outlineContext.ts"
import { Button } from "#shared/controls/Button.tsx"
import type { RowContext } from "../rowKind.ts"
import type { VideoFileViewProps } from "./VideoFileView.tsx"

interface FileBlockProps {
  readonly props: BlockProps | undefined
  readonly blockId: string
  /** The file is a video that this browser can't play. */
  readonly unplayable: boolean
}

/** A file as a card. The pages of a PDF can be opened below it. */
export const FileBlock = ({ props, blockId, unplayable }: FileBlockProps) => {
  const { pane } = useOutlineContext()
  const { assetId, ...known } = fileProps(props)
  const isPdf = isPdfFile(props)
  // A file recognised as a PDF is requested with the PDF type, whatever type its block holds,
  // because the frame below has to display it as one.
  const { src, error } = useAssetUrl(isPdf ? { ...props, mime: "application/pdf" } : props)
  // Closed unless the block says exactly true, so a PDF without this property starts closed.
  const isOpen = isPdf && props?.pdfOpen === true
  const name = known.name || translate("mediaBlock.file")
  // Takes either the open state or the height, so changing one doesn't send a value for the other.
  const setPreview = (change: { readonly open: boolean } | { readonly height: number | null }) =>
    dispatch({ type: "setPdfPreview", id: blockId, ...change }, undefined, pane)
  // On an error the frame is left out even if the preview is open, and the status line explains
  // why. The stored open state isn't touched.
  return (
    <div data-file-block="" data-widget="">
      <div className="file-card">
        <FileHead props={props} name={name} facts={formatBytes(props?.bytes)} src={src}>
          {assetId && <AssetUploadStatus ids={[assetId]} />}
          {isPdf && (
            <Button
              look="quiet"
              size="sm"
              aria-expanded={isOpen}
              disabled={!src}
              onClick={() => setPreview({ open: !isOpen })}
            >
              {translate(isOpen ? "mediaBlock.hidePreview" : "mediaBlock.preview")}
            </Button>
          )}
        </FileHead>
        {isOpen && !error && (
          <ResizableFrame
            // Without the list of small pages, which would take half of the space.
            src={src && `${src}#navpanes=0`}
            title={name}
            height={pdfHeightOf(props)}
            clamp={clampFrameHeight}
            onHeight={height => setPreview({ height })}
            label={translate("mediaBlock.resizePdf")}
            resizeAttribute="data-pdf-resize"
          />
        )}
      </div>
      <div className="file-status">
        {(error || unplayable) && (
          <p role="status">
            {translate(error ? "mediaBlock.missingFile" : "mediaBlock.unplayableVideo")}
          </p>
        )}
      </div>
    </div>
  )
}

/**
 * The placeholder has the usual shape of a video, which limits how far the rows below move when
 * the player arrives.
 */
const VideoFileView = lazyComponentKeepLoaded<VideoFileViewProps>(
  async () => (await import("./VideoFileView.tsx")).VideoFileView,
  <div className="aspect-video w-full rounded-md bg-muted" />,
)

/** A player for videos that this browser can play, else the card of the file. */
export const FileBlockBody = ({ id, block: { props }, active }: RowContext) => {
  const { assetId } = fileProps(props)
  // The id of the failed video, not a flag. If "v1" fails and the block then gets "v2", the two
  // differ and the player is tried again.
  const [unplayableId, setUnplayableId] = useState("")
  const isVideo = isVideoFile(props)
  // A video gets past this check to the card only after it has failed, so being a video is enough
  // to mark it as unplayable.
  if (!isVideo || unplayableId === assetId) {
    return <FileBlock props={props} blockId={id} unplayable={isVideo} />
  }
  // The key gives another file a new player, without state left from the former one.
  return (
    <VideoFileView
      key={assetId}
      props={props}
      blockId={id}
      active={active}
      onUnplayable={() => setUnplayableId(assetId)}
    />
  )
}
