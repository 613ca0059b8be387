/*
 * Lays out the bar above the panes: the tab strip, then the buttons for sync, notices and the side
 * panel. It holds no state of its own and passes nothing to these parts.
 */
import { PanelLeft } from "lucide-react"
import { shortcutHint } from "#core/navigation/keys/shortcutKeys.ts"
import { translate } from "#model/i18n/translate.ts"
import { IconButton } from "#shared/controls/IconButton.tsx"
import { useIsPhoneWidth } from "#shared/lib/usePlatform.ts"
import { openSidebarSheet } from "../sidebar/sidebarState.ts"
import { MainTabStrip } from "../tabs/MainTabStrip.tsx"
import { NoticesButton } from "./NoticesButton.tsx"
import { PanelToggleButton } from "./PageToolbar.tsx"
import { SyncStatusButton } from "./SyncStatusButton.tsx"

export const TopBar = () => {
  // Decides whether the first button exists at all. On a phone's width it opens the sidebar as a
  // sheet; on wider screens it isn't rendered, rather than hidden by a style.
  const isPhone = useIsPhoneWidth()
  return (
    <header
      data-app-hide=""
      className="flex h-12 flex-none items-center gap-0.5 px-2.5 max-md:px-1"
    >
      {isPhone && (
        <IconButton
          label={translate("topBar.expandSidebar")}
          keys={shortcutHint("sidebar")}
          onClick={openSidebarSheet}
        >
          <PanelLeft aria-hidden />
        </IconButton>
      )}
      <MainTabStrip />
      <SyncStatusButton />
      <NoticesButton />
      <PanelToggleButton />
    </header>
  )
}
