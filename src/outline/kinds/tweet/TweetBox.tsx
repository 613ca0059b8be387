/*
 * Shows a post in an iframe whose address is built from the block's `tweetId` and the current
 * theme. The frame begins at a provisional height and then follows the heights that the framed
 * page reports by window messages. A new address, as after a change of theme, mounts a new frame
 * that starts over.
 */
import { useEffect, useRef, useState } from "react"
import { useIsDark } from "#core/navigation/theme/themeStore.ts"
import { translate } from "#model/i18n/translate.ts"
import { httpSrc } from "#model/links/httpUrl.ts"
import { postEmbedOrigin } from "#model/links/serviceHosts.ts"
import { tweetFrameHeight } from "#model/links/webEmbeds.ts"
import { OpenInBrowserButton } from "../../media/MediaButtons.tsx"
import type { RowContext } from "../rowKind.ts"
import "./tweet.css"

/** A post in a frame of the service that holds it. */
export const TweetBox = ({ block: { props } }: RowContext) => {
  const isDark = useIsDark()
  // Only digits pass, so the id can stand in the query unescaped; "12a", or a number instead of a
  // string, gives "" and nothing is drawn.
  const id = typeof props?.tweetId === "string" && /^\d+$/.test(props.tweetId) ? props.tweetId : ""
  const url = httpSrc(props)
  if (!id) return null
  const look = `dnt=true&theme=${isDark ? "dark" : "light"}`
  const src = `${postEmbedOrigin}/embed/Tweet.html?id=${id}&${look}`
  return (
    <div data-tweet-box="" className="tweet-box" data-widget="">
      <PostFrame key={src} src={src} />
      {url && (
        <span className="tweet-open">
          <OpenInBrowserButton url={url} />
        </span>
      )}
    </div>
  )
}

const PostFrame = ({ src }: { readonly src: string }) => {
  const frame = useRef<HTMLIFrameElement>(null)
  const [height, setHeight] = useState(240)
  useEffect(() => {
    const onMessage = ({ origin, source, data }: MessageEvent) => {
      // Every mounted frame listens on the same window, so the check of the source keeps one post
      // from taking the height of another.
      if (origin !== postEmbedOrigin || source !== frame.current?.contentWindow) return
      const wanted = tweetFrameHeight(data)
      if (wanted) setHeight(wanted)
    }
    window.addEventListener("message", onMessage)
    return () => window.removeEventListener("message", onMessage)
  }, [])
  return (
    <iframe
      ref={frame}
      src={src}
      title={translate("mediaBlock.tweet")}
      loading="lazy"
      referrerPolicy="strict-origin-when-cross-origin"
      style={{ height }}
    />
  )
}
