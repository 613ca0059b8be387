import { Play } from "lucide-react"
import { type RefObject, useEffect, useRef } from "react"
import { createStateStore } from "#model/store/stateStore.ts"
import { blockIdOf, paneOfElement } from "#shared/lib/domAttributes.ts"
import { prefersReducedMotion } from "#shared/lib/platform.ts"

/** The play sign in the middle of a video. */
export const PlayMark = () => (
  <span className="video-play">
    <Play aria-hidden fill="currentColor" />
  </span>
)

// Pressing a time stamp in the text makes the video above it jump

interface SeekRequest {
  /** The id of the video's block. */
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
 * Calls `onSeek` when a time stamp asks for this block in this pane. Since the block may be drawn
 * more than once, the player also checks whether it is visible.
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
