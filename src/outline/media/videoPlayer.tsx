import { Play } from "lucide-react"
import { type RefObject, useEffect, useRef } from "react"
import { createStateStore } from "#model/store/stateStore.ts"
import { blockIdOf, paneOfElement } from "#shared/lib/domAttributes.ts"
import { prefersReducedMotion } from "#shared/lib/platform.ts"

/** In the middle of a video that doesn't play yet. */
export const PlayMark = () => (
  <span className="video-play">
    <Play aria-hidden fill="currentColor" />
  </span>
)

// Time stamps in the text ask the player above them to jump

interface SeekRequest {
  /** The block of the video. */
  readonly blockId: string
  readonly pane: string
  readonly seconds: number
  /** Tells two jumps to the same time apart. */
  readonly nonce: number
}

const seekStore = createStateStore<{ readonly request: SeekRequest | null }>({
  request: null,
})

export const requestSeek = (blockId: string, pane: string, seconds: number): void =>
  seekStore.setState(({ request }) => ({
    request: { blockId, pane, seconds, nonce: (request?.nonce ?? 0) + 1 },
  }))

/**
 * For a player: called when a time stamp asks for its block in its pane. The same block may be drawn
 * elsewhere too, so the player also looks where it stands.
 */
export const useSeekRequest = (
  blockId: string,
  pane: string,
  box: RefObject<HTMLElement | null>,
  frame: RefObject<HTMLElement | null>,
  onSeek: (request: SeekRequest) => void,
): void => {
  const seek = useRef(onSeek)
  useEffect(() => {
    seek.current = onSeek
  })
  useEffect(
    () =>
      seekStore.subscribe(({ request }, { request: previous }) => {
        if (!request || request.nonce === previous?.nonce) return
        if (request.blockId !== blockId || request.pane !== pane) return
        const shownIn = paneOfElement(box.current)
        if (blockIdOf(box.current) !== blockId || shownIn !== pane || !frame.current) return
        const behavior = prefersReducedMotion() ? "instant" : "smooth"
        frame.current.scrollIntoView({ block: "nearest", behavior })
        seek.current(request)
      }),
    [blockId, pane, box, frame],
  )
}
