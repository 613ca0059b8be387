/*
 * Draws the message for a notes view that has no note: the graph prompt while the path is
 * `/graph`, otherwise one short text with its own wording for phone width.
 */
import { useLocationPath } from "#core/navigation/routes/router.ts"
import { translate } from "#model/i18n/translate.ts"
import { useIsPhoneWidth } from "#shared/lib/usePlatform.ts"
import { PanelPrompt } from "./PanelPrompt.tsx"

export const EmptyNotesPanel = () => {
  const path = useLocationPath()
  const isPhone = useIsPhoneWidth()
  if (path === "/graph") return <PanelPrompt path={path} view={translate("rightPanel.notes")} />
  return (
    <p
      data-panel-notes-empty=""
      className="mx-auto max-w-72 px-6 py-14 text-center text-balance text-muted-foreground"
    >
      {translate(isPhone ? "rightPanel.notesEmptyOnPhone" : "rightPanel.notesEmpty")}
    </p>
  )
}
