/*
 * Tells whether zen mode is on for one side and gives that side the button to switch it, both
 * through the shared `zenStore`.
 */
import { Maximize2, Minimize2 } from "lucide-react"
import { shortcutHint } from "#core/navigation/keys/shortcutKeys.ts"
import type { Side } from "#core/navigation/tabs/focusSide.ts"
import { toggleZen, zenStore } from "#core/navigation/tabs/zen.ts"
import { translate } from "#model/i18n/translate.ts"
import { useStateStore } from "#model/store/useOutlineStore.ts"
import { IconButton } from "#shared/controls/IconButton.tsx"
import { keepFocus } from "#shared/controls/keepFocus.ts"

/**
 * Both conditions count: while the other side is in zen mode this is false, and the button here
 * still offers to enter it.
 */
export const useIsZen = (side: Side): boolean =>
  useStateStore(zenStore, zen => zen.on && zen.side === side)

export const ZenButton = ({ side }: { readonly side: Side }) => {
  // Label, key hint and picture all follow this one value, so they change together.
  const isOn = useIsZen(side)
  return (
    <IconButton
      label={translate(isOn ? "graphView.exitFullscreen" : "topBar.zenMode")}
      keys={isOn ? "Esc" : shortcutHint("pageZen")}
      onMouseDown={keepFocus}
      onClick={() => toggleZen(side)}
    >
      {isOn ? <Minimize2 aria-hidden /> : <Maximize2 aria-hidden />}
    </IconButton>
  )
}
