import { useEffect } from "react"
import { usePanelNoteTarget } from "#core/navigation/notes/currentNote.ts"
import type { PanelTool } from "#core/navigation/tabs/panel.ts"
import { translate } from "#model/i18n/translate.ts"
import { graphCenterStore, seeGraphObject, setGraphCenter } from "#model/store/graphCenter.ts"
import { panelTools } from "../frameParts.tsx"
import { PanelPrompt } from "./PanelPrompt.tsx"
import { canBeViewed, usePanelMainNote, useWalkCenter } from "./panelNotes.ts"
import { panelViewInfo } from "./panelTools.ts"

/** The graph's walk begins at the first note seen and moves on only when its centre is gone. */
const useGraphWalk = (isGraph: boolean): void => {
  const main = usePanelMainNote()
  const center = useWalkCenter()
  const mainId = main?.id
  const isLost = !canBeViewed(center)
  useEffect(() => {
    if (!isGraph || !mainId) return
    const walk = graphCenterStore.getState()
    const next = seeGraphObject(walk, mainId)
    if (next !== walk) graphCenterStore.setState(next)
    if (isLost && next.center !== mainId) setGraphCenter(mainId)
  }, [isGraph, mainId, isLost])
}

/** A view of the note in the main area, or of where the walk from there has led. */
export const PanelVisualization = ({ mode }: { readonly mode: PanelTool }) => {
  const { visible, path } = usePanelNoteTarget()
  const main = usePanelMainNote()
  const center = useWalkCenter()
  useGraphWalk(mode === "graph")
  const View = panelTools[mode]
  if (!visible) return null
  const shown = mode === "graph" ? center : main
  if (path === "/graph" || !canBeViewed(shown)) {
    return <PanelPrompt path={path} view={translate(panelViewInfo(mode).label)} />
  }
  // Another note begins a view of its own.
  return <View key={shown.id} objectId={shown.id} mainId={main?.id ?? null} />
}
