/*
 * Shows a diagram block as a picture, or as a plain button as long as the block has no preview id.
 * With no asset id either, the button offers to start a drawing; with an asset id alone, it says
 * that the preview is being made or has failed. The button and the picture both open the editor
 * through the same `edit`. The width from `useMediaResize` is shared by the frame, the loading
 * placeholder and the picture's `data-filled` mark, so they agree during a drag.
 */
import { Pencil } from "lucide-react"
import { AssetUploadStatus } from "#data/assets/AssetUploadStatus.tsx"
import { objectTitleOrMissing } from "#editor/content/linkLooks.ts"
import { parseTreeKey } from "#model/blocks/block.ts"
import { contentDisplayText } from "#model/content/contentText.ts"
import { translate } from "#model/i18n/translate.ts"
import { useOutlineStore } from "#model/store/useOutlineStore.ts"
import { MoreMenu } from "#outline/media/MediaButtons.tsx"
import { useIsNear } from "#outline/media/mediaTools.ts"
import { textOf } from "#shared/lib/textOf.ts"
import { MediaResizeHandle, ResizeWidthBadge, useMediaResize } from "../../media/MediaResize.tsx"
import { openDiagramEditor } from "../../state/diagramTarget.ts"
import { useOutlineContext } from "../../state/outlineContext.ts"
import { pictureSize } from "../image/pictureSize.ts"
import type { RowContext } from "../rowKind.ts"
import { DiagramMenuItems } from "./DiagramMenuItems.tsx"
import { useDiagramPreview, useMissingPreview } from "./diagramPreview.ts"
import "./diagram.css"

/** A drawing in a note. Pressing it opens the editor. */
export const DiagramBlock = ({ id, block: { props, content }, active }: RowContext) => {
  const target = { ...parseTreeKey(useOutlineContext().tree), blockId: id }
  const noteTitle = useOutlineStore(({ objects }) => objects.get(target.objectId)?.title ?? "")
  const assetId = textOf(props?.assetId)
  const previewId = textOf(props?.previewId)
  const preview = useDiagramPreview(previewId)
  // This and the other hooks must stay above the early return below: React needs the same hooks in
  // the same order when a preview id arrives later.
  const hasFailed = useMissingPreview(target, assetId, previewId)
  // `dragWidth` is null unless the width is being dragged. The floating tools need null and the
  // width badge needs a number, so the two never show together.
  const resize = useMediaResize(props, id)
  const { isNear, approach } = useIsNear()
  const edit = () => openDiagramEditor(target)

  if (!previewId) {
    // Matters only with an asset id, since the button otherwise reads "diagram.startDrawing"
    // whatever `hasFailed` says.
    const state = hasFailed ? "diagram.previewFailed" : "diagram.generatingPreview"
    return (
      <button
        type="button"
        className="diagram-start"
        {...{ [assetId ? "data-diagram-generating" : "data-diagram-empty"]: "" }}
        onClick={edit}
      >
        <Pencil aria-hidden />
        {translate(assetId ? state : "diagram.startDrawing")}
      </button>
    )
  }
  // May be empty: the picture's `alt` then falls back to the general name, while the menu gets the
  // bare caption and the fallback separately.
  const caption = contentDisplayText(content, objectTitleOrMissing)
  // Without a size the placeholder has no fixed shape. With one it holds the picture's place: for
  // a size of 800 by 400 and a resized width of 300, it is 300 wide with a ratio of 2, so 150
  // high.
  const size = pictureSize(props)
  return (
    <div ref={resize.box} data-diagram-box="" className="media-box">
      <div
        ref={resize.frame}
        data-diagram-frame=""
        className="media-frame diagram-frame"
        style={{ width: resize.width }}
        {...approach}
        data-widget=""
      >
        {preview.isMissing ? (
          <p role="status" data-diagram-missing="" className="media-notice">
            {translate("diagram.missingFile")}
          </p>
        ) : (
          <button
            type="button"
            aria-label={translate("diagram.edit")}
            className="diagram-button"
            onClick={edit}
          >
            {preview.src ? (
              <img
                src={preview.src}
                alt={caption || translate("diagram.name")}
                width={size?.w}
                height={size?.h}
                draggable={false}
                data-filled={resize.width === undefined ? undefined : ""}
              />
            ) : (
              <span
                className="diagram-loading"
                style={size ? { width: resize.width ?? size.w, aspectRatio: size.w / size.h } : {}}
              />
            )}
          </button>
        )}
        <MediaResizeHandle kind="diagram" resize={resize} />
        <AssetUploadStatus ids={[assetId, previewId]} placeOnPicture="diagram-upload" />
        {resize.dragWidth === null && (isNear || active) && (
          <div className="media-tools floating" data-shown={active ? "" : undefined}>
            <MoreMenu data-diagram-more="">
              <DiagramMenuItems
                props={props}
                names={{ caption, noteTitle, fallback: translate("diagram.name") }}
                onEdit={edit}
              />
            </MoreMenu>
          </div>
        )}
        {resize.dragWidth !== null && <ResizeWidthBadge kind="diagram" width={resize.dragWidth} />}
      </div>
    </div>
  )
}
