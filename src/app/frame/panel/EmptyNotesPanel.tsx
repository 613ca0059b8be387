import { translate } from "#model/i18n/translate.ts"
import { useLocationPath } from "../useLocationHref.ts"
import { PanelPrompt } from "./PanelPrompt.tsx"

export const EmptyNotesPanel = () => {
  const path = useLocationPath()
  if (path === "/graph") return <PanelPrompt path={path} view={translate("rightPanel.notes")} />
  return (
    <p
      data-panel-notes-empty=""
      className="mx-auto max-w-72 px-6 py-14 text-center text-balance text-muted-foreground"
    >
      {translate("rightPanel.notesEmpty")}
    </p>
  )
}
