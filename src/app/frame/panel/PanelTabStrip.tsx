/*
 * Draws the row of tabs in the notes view. The panel store gives the order of the tabs and the
 * active id, while the outline store gives each tab's title and class. Clicks and menu choices go
 * back to the panel's actions by tab id, and the strip draws itself again from the changed store.
 */
import { ClassIcon, classIconColor } from "#core/navigation/classLooks/classAppearance.tsx"
import {
  activatePanelTab,
  closePanelTab,
  type PanelTabRecord,
  panelStore,
  togglePinPanelTab,
} from "#core/navigation/tabs/panel.ts"
import { movePanelTabToMain } from "#core/navigation/tabs/tabMoves.ts"
import { translate } from "#model/i18n/translate.ts"
import { classLabel } from "#model/objects/classLabels.ts"
import { useOutlineStore, useStateStore } from "#model/store/useOutlineStore.ts"
import { isTag } from "#model/titles/objectNames.ts"
import { shortTitle } from "#model/titles/shortTitle.ts"
import { MenuItem, MenuSeparator } from "#shared/controls/Menu.tsx"
import { TabStrip } from "../tabs/TabStrip.tsx"
import { WorkspaceTab } from "../tabs/WorkspaceTab.tsx"

const PanelTab = ({ tab, active }: { readonly tab: PanelTabRecord; readonly active: boolean }) => {
  // A tab record holds just the id of its object, which may be absent from the store, so the code
  // below has to allow for undefined.
  const object = useOutlineStore(({ objects }) => objects.get(tab.objectId))
  // Shortening needs all objects, not just this one, so it happens inside the selector. The full
  // title is still used in the description.
  const shown = useOutlineStore(
    ({ objects }) => object && shortTitle(objects, object.title, isTag(object)),
  )
  // Comes after both hooks, so that they run in every render. The comparison with undefined lets a
  // tab with an empty title still be drawn.
  if (!object || shown === undefined) return null
  const { title, objectClassId } = object
  return (
    <WorkspaceTab
      id={tab.id}
      side="panel"
      title={shown}
      description={`${title} · ${classLabel(objectClassId)}`}
      icon={<ClassIcon classId={objectClassId} className={classIconColor(objectClassId)} />}
      active={active}
      pinned={tab.pinned}
      objectId={tab.objectId}
      activate={() => activatePanelTab(tab.id)}
      togglePin={() => togglePinPanelTab(tab.id)}
      close={() => void closePanelTab(tab.id)}
      menuItems={
        <>
          <MenuItem onSelect={() => void movePanelTabToMain(tab.id)}>
            {translate("workspaceTabs.moveToMain")}
          </MenuItem>
          <MenuSeparator />
        </>
      }
    />
  )
}

export const PanelTabStrip = () => {
  const tabs = useStateStore(panelStore, state => state.tabs)
  // An id, not a position, so reordering the tabs keeps the same one marked. If it matches no tab,
  // none is marked.
  const active = useStateStore(panelStore, state => state.active)
  return (
    <div className="flex h-12 flex-none items-center px-2.5">
      <TabStrip
        side="panel"
        label={translate("rightPanel.panelTabs")}
        empty={<span className="px-2.5 font-medium">{translate("rightPanel.notes")}</span>}
      >
        {tabs.map(tab => (
          <PanelTab key={tab.id} tab={tab} active={tab.id === active} />
        ))}
      </TabStrip>
    </div>
  )
}
