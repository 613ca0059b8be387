import { Play } from "lucide-react"

/** In the middle of a video that doesn't play yet. */
export const PlayMark = () => (
  <span className="video-play">
    <Play aria-hidden fill="currentColor" />
  </span>
)
