/*
 * Draws the heading of a tool view and names the note it is about. The graph has a middle of its
 * own, which can differ from the note in the main area; the other tools follow the main note. When
 * the two differ, a button sets the middle back to the main note.
 */
import { LocateFixed } from "lucide-react"
import { shortcutHint } from "#core/navigation/keys/shortcutKeys.ts"
import type { PanelTool } from "#core/navigation/tabs/panel.ts"
import { translate } from "#model/i18n/translate.ts"
import { setGraphCenter } from "#model/store/graphCenter.ts"
import { IconButton } from "#shared/controls/IconButton.tsx"
import { usePanelMainNote, useWalkCenter } from "./panelNotes.ts"
import { panelViewInfo } from "./panelTools.ts"

export const PanelToolHeader = ({ tool }: { readonly tool: PanelTool }) => {
  const main = usePanelMainNote()
  const center = useWalkCenter()
  const { icon: Icon, label } = panelViewInfo(tool)
  const isGraph = tool === "graph"
  // Needs both notes: with main note A and middle B the button appears, while with the same note
  // in both, or either one missing, it doesn't. It also guards the uses of `main.title` and
  // `main.id` below.
  const hasWalkedAway = isGraph && main && center && main.id !== center.id
  // Without the matching note this is null, and React draws nothing beside the heading.
  const about = isGraph
    ? center && translate("rightPanel.walkFrom", { title: center.title })
    : main && translate("rightPanel.followsMain", { title: main.title })
  return (
    <div
      data-panel-tool-header=""
      className="flex h-12 flex-none items-center gap-2 px-4 text-muted-foreground"
    >
      <Icon aria-hidden />
      <h2 className="flex-none font-medium text-foreground">{translate(label)}</h2>
      <span className="min-w-0 truncate text-compact">
        {about}
        {hasWalkedAway && ` · ${translate("rightPanel.walkMainAt", { title: main.title })}`}
      </span>
      {hasWalkedAway && (
        <IconButton
          label={translate("rightPanel.walkRestart")}
          detail={translate("rightPanel.walkRestartHint", { title: main.title })}
          keys={shortcutHint("pageGraph")}
          className="ms-auto"
          onClick={() => setGraphCenter(main.id)}
        >
          <LocateFixed aria-hidden />
        </IconButton>
      )}
    </div>
  )
}
