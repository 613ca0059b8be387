import { AssetUploadStatus } from "#data/assets/AssetUploadStatus.tsx"
import { useAssetUrl } from "#data/assets/useAssetUrl.ts"
import type { BlockProps } from "#model/blocks/block.ts"
import { translate } from "#model/i18n/translate.ts"
import { clampFrameHeight, formatBytes, isPdfFile, pdfHeightOf } from "#model/links/mediaFiles.ts"
import { dispatch } from "#model/store/outlineStore.ts"
import { Button } from "#shared/controls/Button.tsx"
import { FileBadge } from "../../media/FileBadge.tsx"
import { fileProps } from "../../media/fileProps.ts"
import { MediaMoreMenu } from "../../media/MediaMoreMenu.tsx"
import { ResizableFrame } from "../../media/ResizableFrame.tsx"
import { stopPress } from "../../media/stopPress.ts"
import { useOutlineContext } from "../../state/outlineContext.ts"

interface FileBlockProps {
  readonly props: BlockProps | undefined
  readonly blockId: string
  /** It is a video that this browser can't play. */
  readonly unplayable: boolean
}

/** A file as a card; of a PDF the pages can be opened under it. */
export const FileBlock = ({ props, blockId, unplayable }: FileBlockProps) => {
  const { pane } = useOutlineContext()
  const { assetId, mime, ...known } = fileProps(props)
  const isPdf = isPdfFile(props)
  const { src, error } = useAssetUrl(isPdf ? { ...props, mime: "application/pdf" } : props)
  const isOpen = isPdf && props?.pdfOpen === true
  const name = known.name || translate("mediaBlock.file")
  const setPreview = (change: { readonly open: boolean } | { readonly height: number | null }) =>
    dispatch({ type: "setPdfPreview", id: blockId, ...change }, undefined, pane)
  return (
    // biome-ignore lint/a11y/noStaticElementInteractions: Only keeps the press to itself.
    <div data-file-block="" onMouseDown={stopPress}>
      <div className="file-card">
        <div className="file-head">
          <FileBadge name={known.name} mime={mime} />
          <span className="file-name" title={name}>
            {name}
          </span>
          <span className="file-note">{formatBytes(props?.bytes)}</span>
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
          <MediaMoreMenu src={src} name={name} />
        </div>
        {isOpen && !error && (
          <ResizableFrame
            // Small pictures of the pages would take up half of it.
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
        {assetId && <AssetUploadStatus ids={[assetId]} />}
        {(error || unplayable) && (
          <p role="status">
            {translate(error ? "mediaBlock.missingFile" : "mediaBlock.unplayableVideo")}
          </p>
        )}
      </div>
    </div>
  )
}
