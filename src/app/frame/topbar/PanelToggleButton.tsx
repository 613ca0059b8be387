/*
 * Toggles the right panel and takes its pressed state and label from the panel store, so it stays
 * right when the panel is opened or closed by other means.
 */
import { PanelRight } from "lucide-react"
import { shortcutHint } from "#core/navigation/keys/shortcutKeys.ts"
import { panelStore, togglePanel } from "#core/navigation/tabs/panel.ts"
import { translate } from "#model/i18n/translate.ts"
import { useStateStore } from "#model/store/useOutlineStore.ts"
import { IconButton } from "#shared/controls/IconButton.tsx"
import { useIsPhoneWidth } from "#shared/lib/usePlatform.ts"

export const PanelToggleButton = () => {
  const isOpen = useStateStore(panelStore, ({ open }) => open)
  // The handler is overridden only at phone width. Elsewhere the prop is left out altogether,
  // since a prop that is present counts in a spread even if its value is undefined.
  const isPhone = useIsPhoneWidth()
  return (
    <IconButton
      label={translate(isOpen ? "topBar.collapseRightPanel" : "topBar.openRightPanel")}
      keys={shortcutHint("pagePanel")}
      pressed={isOpen}
      // There the panel covers the text with the caret, which then has to end.
      {...(isPhone && { onMouseDown: undefined })}
      onClick={togglePanel}
    >
      <PanelRight aria-hidden />
    </IconButton>
  )
}
