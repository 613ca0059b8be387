/*
 * Decides whether the panel is drawn and loads its code on demand, with an empty sheet in its
 * place meanwhile. The two closing hooks run before that decision, so they work while the panel is
 * closed too.
 */
import { useEffect, useRef } from "react"
import { lazyComponentKeepLoaded } from "#core/navigation/dialogs/lazyComponents.tsx"
import { useLocationHref } from "#core/navigation/routes/router.ts"
import {
  closeMissingPanelTabs,
  closePanelOnPhoneWeb,
  panelAllowed,
  panelStore,
} from "#core/navigation/tabs/panel.ts"
import { useOutlineStore, useStateStore } from "#model/store/useOutlineStore.ts"
import { useIsPhoneWidth } from "#shared/lib/usePlatform.ts"

/**
 * On a phone the panel covers the main area, so it closes when a link in it has opened a page
 * there.
 */
const useClosingOnPhone = (): void => {
  const href = useLocationHref()
  // Starts as the current address, so the effect's first run closes nothing. Later runs close the
  // panel only if the address differs from the one remembered here.
  const last = useRef(href)
  useEffect(() => {
    if (last.current === href) return
    last.current = href
    closePanelOnPhoneWeb()
  }, [href])
}

const useClosingMissingTabs = (): void => {
  const tabs = useStateStore(panelStore, state => state.tabs)
  const objects = useOutlineStore(state => state.objects)
  const saveState = useOutlineStore(state => state.saveState)
  // Runs after mounting and again whenever one of the three values changes; they serve as triggers
  // and aren't passed on.
  useEffect(closeMissingPanelTabs, [tabs, objects, saveState])
}

/** Keeps the panel's space free while it is loading. */
const Room = () => {
  // The same flex value as the real sheet, so the columns keep their widths when the loaded panel
  // takes over.
  const ratio = useStateStore(panelStore, state => state.ratio)
  return (
    <div
      className="sheet my-2 mr-2 min-w-75 max-md:hidden"
      style={{ flex: `${ratio * 1000} 1 0` }}
    />
  )
}

const OpenPanel = lazyComponentKeepLoaded(
  async () => (await import("./OpenPanel.tsx")).OpenPanel,
  <Room />,
)

export const RightPanel = () => {
  useClosingOnPhone()
  useClosingMissingTabs()
  const isOpen = useStateStore(panelStore, ({ open }) => open)
  const isPhone = useIsPhoneWidth()
  // `panelAllowed` matters at phone width alone; in a wider window `open` decides by itself.
  return isOpen && !(isPhone && !panelAllowed()) ? <OpenPanel /> : null
}
