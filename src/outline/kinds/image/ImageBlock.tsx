/*
 * Draws an image block from a stored file or from a web address, with its resize handle, toolbar,
 * context menu and enlarged view. Picture works out one source, shows a notice while a file has
 * none yet, and turns to MissingPicture when loading fails. The first load measures a picture of
 * unknown size and remembers it, so that space can be kept for it later. The toolbar, the menu and
 * the picture itself share one enlarge function, which opens the preview dialog.
 */
import { type ReactNode, useEffect, useState } from "react"
import { AssetUploadStatus } from "#data/assets/AssetUploadStatus.tsx"
import { useAssetUrl } from "#data/assets/useAssetUrl.ts"
import { onBrowserNetwork } from "#data/sync/browserOnline.ts"
import { objectTitleOrMissing } from "#editor/content/linkLooks.ts"
import { contentDisplayText } from "#model/content/contentText.ts"
import { translate } from "#model/i18n/translate.ts"
import { httpSrc } from "#model/links/httpUrl.ts"
import { CopyLinkButton } from "#outline/media/MediaButtons.tsx"
import { MediaResizeHandle, ResizeWidthBadge, useMediaResize } from "#outline/media/MediaResize.tsx"
import { useIsNear } from "#outline/media/mediaTools.ts"
import type { MenuPoint } from "#shared/controls/Menu.tsx"
import { textOf } from "#shared/lib/textOf.ts"
import type { RowContext } from "../rowKind.ts"
import {
  CopyPictureButtons,
  PictureMenu,
  PictureSourceLabel,
  PictureTools,
} from "./PictureTools.tsx"
import { pictureSize, rememberPictureSize } from "./pictureSize.ts"
import "./image.css"
import { ZoomDialog } from "#outline/media/ZoomDialog.tsx"
import type { Size } from "#outline/media/zoomView.ts"

/** A picture that is stored as a file, or one from the web. */
export const ImageBlock = (row: RowContext) => {
  // The asset id goes before the address here and in Picture, so a block with both is treated as a
  // stored file.
  const { assetId, src } = row.block.props ?? {}
  // The key resets the state when the block gets another picture.
  return <Picture key={String(assetId ?? src ?? "")} {...row} />
}

const Picture = ({ id, block: { props, content }, active }: RowContext) => {
  const assetId = textOf(props?.assetId)
  // Set only for pictures from the web. The code below therefore also uses it to tell the two
  // kinds apart.
  const url = assetId ? undefined : httpSrc(props)
  // Hooks must run on each render, so a web picture passes null instead of skipping the call.
  const asset = useAssetUrl(assetId ? props : null, "image/png")
  const src = assetId ? asset.src : url
  const [isBroken, setBroken] = useState(false)
  const [isEnlarged, setEnlarged] = useState(false)
  const [menuAt, setMenuAt] = useState<MenuPoint | null>(null)
  const resize = useMediaResize(props, id)
  const { isNear, approach } = useIsNear()
  // Read once, when Picture mounts. The key given by ImageBlock makes that happen again for
  // another picture, and onLoad fills the size in if it was unknown.
  const [size, setSize] = useState(() => pictureSize(props))
  const [isDrawn, setDrawn] = useState(false)
  useEffect(() => {
    // A web picture may have failed only because the connection was down, so it is tried again
    // when the browser is back online. What onBrowserNetwork returns becomes the effect's cleanup.
    if (isBroken && url) return onBrowserNetwork("online", () => setBroken(false))
  }, [isBroken, url])

  const caption = contentDisplayText(content, objectTitleOrMissing)
  const source = { props, url }
  const enlarge = () => setEnlarged(true)

  // A file is missing when its asset reports an error, a web picture when httpSrc gave no address.
  // A failed img element counts for both. This return has to stay below the hooks, whose number
  // and order may not change between renders.
  if (isBroken || (assetId ? asset.error : !url)) return <MissingPicture url={url} />
  return (
    <div ref={resize.box} data-image-box="" className="media-box">
      {/* biome-ignore lint/a11y/noStaticElementInteractions: The toolbar does the same as the menu. */}
      <div
        ref={resize.frame}
        data-image-frame=""
        data-image-width={resize.saved}
        className="media-frame image-frame"
        style={{ width: resize.width }}
        {...approach}
        data-widget=""
        onContextMenu={event => {
          // Keeps the browser's own menu from opening on top of PictureMenu, which appears at the
          // pointer.
          event.preventDefault()
          setMenuAt({ x: event.clientX, y: event.clientY })
        }}
      >
        {src ? (
          <button
            type="button"
            aria-label={translate("mediaBlock.enlargeImage")}
            className="image-button"
            onClick={enlarge}
          >
            <img
              src={src}
              data-asset={assetId || undefined}
              alt={caption || translate("mediaBlock.image")}
              width={size?.w}
              height={size?.h}
              loading="lazy"
              decoding="async"
              draggable={false}
              data-filled={resize.width === undefined ? undefined : ""}
              data-unmeasured={size ? undefined : ""}
              data-undrawn={isDrawn ? undefined : ""}
              onLoad={({ currentTarget }) => {
                const { naturalWidth: w, naturalHeight: h } = currentTarget
                const draw = () => setDrawn(true)
                // Both outcomes mark the picture as drawn; otherwise a failed decode would leave
                // data-undrawn on it for good.
                currentTarget.decode().then(draw, draw)
                // A size that is already known is kept. A natural size of 0 isn't stored, because
                // the height is later worked out by dividing by the width.
                if (size || !w || !h) return
                // Remembered for later calls of pictureSize, while setSize updates the picture
                // that is on the page now.
                rememberPictureSize(props, { w, h })
                setSize({ w, h })
              }}
              onError={() => setBroken(true)}
            />
          </button>
        ) : (
          // As large as the picture that is loading, so that nothing moves when it appears.
          <div
            className="media-notice image-loading"
            style={size ? { width: resize.width ?? size.w, aspectRatio: size.w / size.h } : {}}
          >
            <span>{translate("mediaBlock.loadingImage")}</span>
          </div>
        )}
        <MediaResizeHandle kind="image" resize={resize} />
        {assetId && <AssetUploadStatus ids={[assetId]} placeOnPicture="image-upload" />}
        {src && resize.dragWidth === null && (isNear || active) && (
          <PictureTools
            {...source}
            frame={resize.frame}
            isShown={active}
            onEnlarge={enlarge}
            onNaturalSize={resize.saved ? () => resize.setWidth(null) : undefined}
          />
        )}
        {resize.dragWidth !== null && <ResizeWidthBadge kind="image" width={resize.dragWidth} />}
        {isNear && (
          <PictureMenu
            {...source}
            at={menuAt}
            onClose={() => setMenuAt(null)}
            onEnlarge={enlarge}
          />
        )}
        {isEnlarged && src && (
          <ImagePreview
            src={src}
            alt={caption || translate("mediaBlock.image")}
            title={caption || translate("mediaBlock.imagePreview")}
            known={size}
            info={
              <span data-image-source="">
                <PictureSourceLabel {...source} />
              </span>
            }
            tools={<CopyPictureButtons {...source} />}
            onClose={() => setEnlarged(false)}
          />
        )}
      </div>
    </div>
  )
}

/**
 * A web picture still shows its address with a copy button, so the user can get at the link though
 * the picture didn't load. For a stored file there is only the message.
 */
const MissingPicture = ({ url }: { readonly url: string | undefined }) => (
  <div className="media-notice" data-image-missing="" data-widget="">
    {translate("mediaBlock.imageUnavailableMissingFileOrInvalidUrl")}
    {url && (
      <span className="image-address">
        <span data-image-url={url}>{url}</span>
        <CopyLinkButton url={url} label="mediaBlock.copyLink" />
      </span>
    )}
  </div>
)

interface ImagePreviewProps {
  readonly src: string
  readonly alt: string
  readonly title: string
  /** The size of the picture, if the block knows it. */
  readonly known: Size | null
  readonly info: ReactNode
  readonly tools: ReactNode
  readonly onClose: () => void
}

/** The picture in a dialog as large as the window. */
const ImagePreview = ({ src, alt, known, ...dialog }: ImagePreviewProps) => {
  const [measured, setMeasured] = useState<Size | null>(null)
  // The effect depends on this flag and not on the object, so a new Size object with the same
  // numbers doesn't start another measurement.
  const isKnown = known !== null
  useEffect(() => {
    if (isKnown) return
    // Loaded outside the page, only to learn the natural size that the dialog needs.
    const picture = new Image()
    picture.onload = () => setMeasured({ w: picture.naturalWidth, h: picture.naturalHeight })
    picture.src = src
    return () => {
      // A load that ends after the dialog is closed or src has changed must not set a size that no
      // longer fits.
      picture.onload = null
    }
  }, [src, isKnown])
  return (
    <ZoomDialog
      {...dialog}
      size={known ?? measured}
      upscale={false}
      render={style => <img src={src} alt={alt} draggable={false} style={style} />}
      placeholder={<p className="media-notice">{translate("mediaBlock.loadingImage")}</p>}
    />
  )
}
