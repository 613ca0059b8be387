/*
 * Shows one video block: a poster button while there is no source, then the browser's own player
 * with a toolbar over it. The asset loader supplies the source and a status, and both the poster
 * button and a seek request can start the download. A seek that arrives before the player has its
 * metadata waits in a ref until onMetadata carries it out. The metadata also gives the ratio for
 * the frame's width, or shows that the parent has to fall back through onUnplayable.
 */
import { Download, LoaderCircle, MessageSquareText, Scaling } from "lucide-react"
import { type SyntheticEvent, useEffect, useRef, useState } from "react"
import { flushSync } from "react-dom"
import { AssetUploadStatus } from "#data/assets/AssetUploadStatus.tsx"
import { useAssetLoader } from "#data/assets/useAssetUrl.ts"
import type { BlockProps } from "#model/blocks/block.ts"
import { translate } from "#model/i18n/translate.ts"
import { formatBytes, videoMimeOf } from "#model/links/mediaFiles.ts"
import { setEditing } from "#model/store/outlineStore.ts"
import { fileBadge, fileProps } from "#outline/media/FileHead.tsx"
import { MediaMoreMenu } from "#outline/media/MediaButtons.tsx"
import { PlayMark, useSeekRequest } from "#outline/media/videoPlayer.tsx"
import { IconButton } from "#shared/controls/IconButton.tsx"
import { MenuItem } from "#shared/controls/Menu.tsx"
import { MediaResizeHandle, ResizeWidthBadge, useMediaResize } from "../../media/MediaResize.tsx"
import { useOutlineContext } from "../../state/outlineContext.ts"
import "../../media/videoFrame.css"

export interface VideoFileViewProps {
  readonly props: BlockProps | undefined
  readonly blockId: string
  readonly active: boolean
  /** Called when this browser can't play the video. */
  readonly onUnplayable: () => void
}

/** The height of upright videos in pixels, unless the user has chosen a width. */
const uprightHeight = 560

/**
 * Both callers run this only once the metadata is there, so the new time applies to a loaded
 * video.
 */
const jump = (video: HTMLVideoElement, seconds: number) => {
  video.currentTime = seconds
  // Fails when the browser wants the user to press play first.
  void video.play().catch(() => {})
}

/** A video file. On other devices it is only downloaded when the user wants to see it. */
export const VideoFileView = ({ props, blockId, active, onUnplayable }: VideoFileViewProps) => {
  const { pane } = useOutlineContext()
  const { assetId, mime, ...known } = fileProps(props)
  // The flag requested is passed to autoPlay below, so that a video the user asked for can start
  // without a second press.
  const { src, status, requested, load } = useAssetLoader(assetId, videoMimeOf(props))
  const resize = useMediaResize(props, blockId)
  const video = useRef<HTMLVideoElement>(null)
  // A ref and not state, because a waiting seek changes nothing on screen and the handlers must
  // read its latest value. Null means that no seek is waiting; 0 is a real position.
  const pendingSeek = useRef<number | null>(null)
  // Width divided by height. It stays 0 until the metadata is read, and until then the video gets
  // no aspectRatio.
  const [ratio, setRatio] = useState(0)
  // The fallback is only for display and for the download's name; the badge in the toolbar still
  // gets known.name as it was.
  const name = known.name || translate("mediaBlock.video")
  const size = formatBytes(props?.bytes)

  useSeekRequest(blockId, pane, resize.box, resize.frame, ({ seconds }) => {
    const player = video.current
    // A player with metadata can jump at once. In the other case the second is kept and the file
    // is asked for; a later request overwrites the one that waits, so only the last is carried
    // out.
    if (player && player.readyState >= HTMLMediaElement.HAVE_METADATA) return jump(player, seconds)
    pendingSeek.current = seconds
    load()
  })
  // A press on a time stamp needs the file. If it isn't on the device, it is downloaded now.
  useEffect(() => {
    // Runs when the status changes, for a seek that came before the file was found to be remote.
    // Without a waiting seek nothing is downloaded here, so just showing the block costs no
    // traffic.
    if (status === "remote" && pendingSeek.current !== null) load()
  }, [status])

  const onMetadata = ({ currentTarget: player }: SyntheticEvent<HTMLVideoElement>) => {
    // A width of 0 means the browser read the file but has no picture for it, as with a file that
    // holds only sound. Leaving here also keeps the 0 out of the ratio.
    if (!player.videoWidth) return onUnplayable()
    setRatio(player.videoWidth / player.videoHeight)
    if (pendingSeek.current !== null) jump(player, pendingSeek.current)
    // Cleared after the jump, or the next metadata event would throw the user back to the old
    // position.
    pendingSeek.current = null
  }
  const onError = ({ currentTarget: { error } }: SyntheticEvent<HTMLVideoElement>) => {
    // Only codes 3 (decoding failed) and 4 (source not supported) replace the player with the
    // card. An aborted load (1) or a network error (2) says nothing about the format, so the
    // player stays.
    if (error && error.code >= MediaError.MEDIA_ERR_DECODE) onUnplayable()
  }
  // A video of 1080 × 1920 has the ratio 0.5625 and gets 560 × 0.5625 = 315 pixels. Wide, square
  // and unmeasured videos fill the column. A width from resize goes before this one.
  const usualWidth = ratio && ratio < 1 ? Math.round(uprightHeight * ratio) : "100%"

  // A source takes the place of the poster whatever the status is. During a drag the width badge
  // replaces the upload status and the toolbar, which return when dragWidth is null again.
  return (
    <div ref={resize.box} data-video-file="" className="media-box" data-widget="">
      <div
        ref={resize.frame}
        data-video-frame=""
        data-video-width={resize.saved}
        className="media-frame video-frame"
        style={{ width: resize.width ?? usualWidth }}
      >
        {src && (
          // biome-ignore lint/a11y/useMediaCaption: Videos of one's own have no captions.
          <video
            ref={video}
            controls
            playsInline
            preload="metadata"
            autoPlay={requested}
            aria-label={name}
            // Some browsers only show a first picture when a start time is given.
            src={`${src}#t=0.001`}
            style={ratio ? { aspectRatio: ratio } : undefined}
            onLoadedMetadata={onMetadata}
            onError={onError}
          />
        )}
        {!src && status === "checking" && <div className="video-waiting" />}
        {!src && status !== "checking" && (
          <button
            type="button"
            disabled={status === "loading"}
            onClick={load}
            className="video-poster"
          >
            <span className="video-title">{name}</span>
            {status === "loading" ? (
              <span className="video-play">
                <LoaderCircle aria-hidden className="animate-spin" />
              </span>
            ) : (
              <PlayMark />
            )}
            <span className="video-foot">
              <span />
              <span>
                {[
                  translate(
                    status === "loading"
                      ? "mediaBlock.downloadingVideo"
                      : "mediaBlock.downloadAndPlay",
                  ),
                  size,
                ]
                  .filter(Boolean)
                  .join(" · ")}
              </span>
            </span>
          </button>
        )}
        <MediaResizeHandle kind="video" resize={resize} />
        {resize.dragWidth !== null && <ResizeWidthBadge kind="video" width={resize.dragWidth} />}
        {resize.dragWidth === null && (
          <>
            {assetId && <AssetUploadStatus ids={[assetId]} placeOnPicture="video-upload" />}
            {src && (
              <div
                role="toolbar"
                aria-label={name}
                data-video-toolbar=""
                data-shown={active ? "" : undefined}
                className="media-tools floating"
              >
                <span className="media-source">
                  <span>
                    {[translate("mediaBlock.video"), fileBadge(known.name, mime).label, size]
                      .filter(Boolean)
                      .join(" · ")}
                  </span>
                </span>
                <IconButton
                  size="sm"
                  label={translate("mediaBlock.addDescription")}
                  onClick={() => flushSync(() => setEditing({ id: blockId, pane, caret: "end" }))}
                >
                  <MessageSquareText aria-hidden />
                </IconButton>
                <a
                  href={src}
                  download={name}
                  aria-label={translate("mediaBlock.download")}
                  title={translate("mediaBlock.download")}
                  className="grid size-6.5 flex-none place-items-center rounded-sm text-muted-foreground hover:bg-accent touch:size-11"
                >
                  <Download aria-hidden />
                </a>
                <MediaMoreMenu src={src} name={name}>
                  {resize.saved && (
                    <MenuItem onSelect={() => resize.setWidth(null)}>
                      <Scaling aria-hidden />
                      {translate("mediaBlock.originalSize")}
                    </MenuItem>
                  )}
                </MediaMoreMenu>
              </div>
            )}
          </>
        )}
      </div>
      {status === "error" && (
        <p role="status" className="file-status">
          {translate("mediaBlock.missingFile")}
        </p>
      )}
    </div>
  )
}
