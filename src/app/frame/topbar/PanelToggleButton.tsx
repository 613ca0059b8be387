import { PanelRight } from "lucide-react"
import { panelStore, togglePanel } from "#core/navigation/panel.ts"
import { shortcutHint } from "#core/navigation/shortcutKeys.ts"
import { translate } from "#model/i18n/translate.ts"
import { useStateStore } from "#model/store/useOutlineStore.ts"
import { IconButton } from "#shared/controls/IconButton.tsx"

export const PanelToggleButton = () => {
  const isOpen = useStateStore(panelStore, ({ open }) => open)
  return (
    <IconButton
      label={translate(isOpen ? "topBar.collapseRightPanel" : "topBar.openRightPanel")}
      keys={shortcutHint("pagePanel")}
      pressed={isOpen}
      onClick={togglePanel}
    >
      <PanelRight aria-hidden />
    </IconButton>
  )
}
