/*
 * Draws a video of another site as a poster first and puts the site's player in its place once the
 * user presses play or asks for a time. The `player` state decides between the two: it is null for
 * the poster, and its nonce is the key of the iframe. A request for a time goes as messages to a
 * player that has loaded and understands them; otherwise the iframe is mounted anew with the start
 * time in its address. During a resize the tools give way to a badge with the width.
 */
import { type RefObject, useRef, useState } from "react"
import type { BlockProps } from "#model/blocks/block.ts"
import { translate } from "#model/i18n/translate.ts"
import { httpSrc, httpsUrl } from "#model/links/httpUrl.ts"
import { formatDuration, validSeconds, videoPlayerUrl } from "#model/links/videoLinks.ts"
import { CopyLinkButton, OpenInBrowserButton } from "#outline/media/MediaButtons.tsx"
import { MediaResizeHandle, ResizeWidthBadge, useMediaResize } from "#outline/media/MediaResize.tsx"
import { useIsNear, useIsSmallFrame } from "#outline/media/mediaTools.ts"
import { PlayMark, useSeekRequest } from "#outline/media/videoPlayer.tsx"
import type { RowContext } from "../rowKind.ts"
import "#outline/media/videoFrame.css"

/**
 * The messages that make the player of a site jump to a time and play. Null if the player accepts
 * none.
 */
const playerMessages = (provider: unknown, seconds: number): readonly object[] | null => {
  if (provider === "youtube") {
    // For 45 seconds this gives `{ event: "command", func: "seekTo", args: [45, true] }`, followed
    // by `playVideo` with empty `args`.
    const command = (func: string, ...args: unknown[]) => ({ event: "command", func, args })
    return [command("seekTo", seconds, true), command("playVideo")]
  }
  if (provider === "vimeo") {
    return [{ method: "setCurrentTime", value: seconds }, { method: "play" }]
  }
  return null
}

/** A video from another site. Its player is only loaded when the user wants to see the video. */
export const VideoBlock = (row: RowContext) => {
  // The key of source and player address remounts `Video` when either changes, so a block that
  // gets another video shows its poster again instead of the old player.
  const { props } = row.block
  return <Video key={`${props?.src} ${videoPlayerUrl(props ?? {})}`} {...row} />
}

interface PlayerState {
  /** The second at which the player begins, when a time stamp was pressed. */
  readonly start?: number
  /**
   * Key of the iframe: another value replaces the frame and so loads the player again. The play
   * button uses 0.
   */
  readonly nonce: number
}

/**
 * A missing or unlisted provider is labelled Vimeo.
 */
const providerLabel = (props: BlockProps | undefined): string =>
  ({ youtube: "YouTube", bilibili: "bilibili" })[String(props?.provider)] ?? "Vimeo"

const Video = ({ id, pane, block: { props }, active }: RowContext) => {
  const resize = useMediaResize(props, id)
  const { isNear, approach } = useIsNear()
  const [player, setPlayer] = useState<PlayerState | null>(null)
  const iframe = useRef<HTMLIFrameElement>(null)
  // Set by `onLoad` of the iframe. A ref is enough, since only the seek handler reads it and no
  // drawing depends on it.
  const isReady = useRef(false)
  const provider = providerLabel(props)
  const url = httpSrc(props)
  const playerUrl = videoPlayerUrl(props ?? {}, player?.start)

  useSeekRequest(id, pane, resize.box, resize.frame, ({ seconds, nonce }) => {
    if (!playerUrl) return
    const messages = playerMessages(props?.provider, seconds)
    const page = iframe.current?.contentWindow
    // For bilibili `messages` is null, so each jump there loads the player anew at the wanted
    // second. The same happens while the poster is shown or the player is still loading.
    if (!page || !isReady.current || !messages) {
      // Must be reset along with the new nonce: the flag would otherwise still speak for the old
      // page until the new one has loaded.
      isReady.current = false
      setPlayer({ start: seconds, nonce })
      return
    }
    // With this target origin the browser delivers the messages only while the frame holds a page
    // of the player's own origin.
    const { origin } = new URL(playerUrl)
    for (const message of messages) page.postMessage(JSON.stringify(message), origin)
  })

  return (
    <div ref={resize.box} data-video-box="" className="media-box" data-widget="">
      <div
        ref={resize.frame}
        data-video-frame=""
        data-video-width={resize.saved}
        className="media-frame video-frame"
        style={{ width: resize.width ?? "100%" }}
        {...approach}
      >
        {player && playerUrl ? (
          <iframe
            key={player.nonce}
            ref={iframe}
            src={playerUrl}
            title={provider}
            allow="autoplay; encrypted-media; picture-in-picture; fullscreen"
            allowFullScreen
            // Some players only play for pages that tell their address.
            referrerPolicy="strict-origin-when-cross-origin"
            data-dragged={resize.dragWidth === null ? undefined : ""}
            onLoad={() => {
              isReady.current = true
            }}
          />
        ) : (
          <Poster
            props={props}
            provider={provider}
            onPlay={playerUrl ? () => setPlayer({ nonce: 0 }) : undefined}
          />
        )}
        <MediaResizeHandle kind="video" resize={resize} />
        {resize.dragWidth === null ? (
          (isNear || active) && (
            <VideoTools frame={resize.frame} isShown={active} provider={provider} url={url} />
          )
        ) : (
          <ResizeWidthBadge kind="video" width={resize.dragWidth} />
        )}
      </div>
    </div>
  )
}

interface VideoToolsProps {
  readonly frame: RefObject<HTMLElement | null>
  /**
   * True for the active row. The bar is also mounted when only `isNear` holds, and then lacks the
   * `data-shown` mark.
   */
  readonly isShown: boolean
  readonly provider: string
  readonly url: string | undefined
}

const VideoTools = ({ frame, isShown, provider, url }: VideoToolsProps) => (
  <div
    role="toolbar"
    aria-label={provider}
    data-video-toolbar=""
    data-compact={useIsSmallFrame(frame) ? "" : undefined}
    data-shown={isShown ? "" : undefined}
    className="media-tools video-tools-start floating"
  >
    <span className="media-source">{provider}</span>
    {url && (
      <>
        <CopyLinkButton url={url} label="mediaBlock.copyUrl" />
        <OpenInBrowserButton url={url} />
      </>
    )}
  </div>
)

interface PosterProps {
  readonly props: BlockProps | undefined
  readonly provider: string
  /** Undefined when there is nothing to play. */
  readonly onPlay: (() => void) | undefined
}

const Poster = ({ props, provider, onPlay }: PosterProps) => {
  // The types of these values aren't certain, so each is checked before use; a title that isn't a
  // string leaves its span empty.
  const { title, author, start, thumbnail } = props ?? {}
  // Without a usable address the button gets no inline style. `JSON.stringify` puts the address in
  // quotes, so that a bracket in it can't end the CSS `url()`.
  const picture = httpsUrl(thumbnail)
  const startsAt =
    validSeconds(start) && translate("mediaBlock.startsAt", { time: formatDuration(start) })
  // An absent author or start is dropped here, so no stray separator remains: with neither, the
  // text is just the provider.
  const about = [provider, typeof author === "string" && author, startsAt].filter(Boolean)
  return (
    <button
      type="button"
      disabled={!onPlay}
      onClick={onPlay}
      data-provider={String(props?.provider)}
      className="video-poster"
      style={picture ? { backgroundImage: `${shade}, url(${JSON.stringify(picture)})` } : undefined}
    >
      <span className="video-title">{typeof title === "string" && title}</span>
      <PlayMark />
      <span className="video-foot">
        <span>{about.join(" · ")}</span>
        <span>{translate("mediaBlock.loadPlayer")}</span>
      </span>
    </button>
  )
}

/** Darkens the picture so that texts on it are legible. */
const shade =
  "linear-gradient(rgb(0 0 0 / 62%), transparent 34%, transparent 66%, rgb(0 0 0 / 62%))"
