/*
 * Draws one button whose label, icon and action all follow the same flag, so it offers to leave
 * full screen exactly when that is on.
 */
import { Maximize2, Minimize2 } from "lucide-react"
import { translate } from "#model/i18n/translate.ts"
import { IconButton } from "#shared/controls/IconButton.tsx"
import type { Fullscreen } from "./useFullscreen.ts"

export const FullscreenButton = ({ fullscreen, enter, exit }: Fullscreen) => (
  <IconButton
    label={translate(fullscreen ? "graphView.exitFullscreen" : "graphView.fullscreen")}
    onClick={fullscreen ? exit : enter}
  >
    {fullscreen ? <Minimize2 aria-hidden /> : <Maximize2 aria-hidden />}
  </IconButton>
)
