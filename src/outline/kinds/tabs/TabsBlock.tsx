import { flushSync } from "react-dom"
import { parseTreeKey } from "#model/blocks/block.ts"
import { childrenOf, hasChildren } from "#model/blocks/treeReading.ts"
import { translate } from "#model/i18n/translate.ts"
import { dispatchAndFocus } from "#model/store/outlineStore.ts"
import { useOutlineStore, useStateStore } from "#model/store/useOutlineStore.ts"
import { Button } from "#shared/controls/Button.tsx"
import { OutlinePane } from "../../pane/OutlinePane.tsx"
import { activeTabStore, openTabOf, tabPaneKey } from "../../state/activeTabs.ts"
import { useOutlineContext } from "../../state/outlineContext.ts"
import type { RowContext } from "../rowKind.ts"
import { TabStrip } from "./TabStrip.tsx"
import "./tabs.css"

const noTabs: readonly string[] = []

/** Blocks under named tabs, of which one is open. */
export const TabsBlock = ({ id }: RowContext) => {
  const { pane, objectId, tree: key } = useOutlineContext()
  const tabs = useOutlineStore(({ trees }) => {
    const tree = trees.get(key)
    return tree ? childrenOf(tree, id) : noTabs
  })
  const last = useStateStore(activeTabStore, ({ active }) => active.get(id))
  const open = openTabOf(tabs, last)
  const isEmpty = useOutlineStore(({ trees }) => {
    const tree = trees.get(key)
    return Boolean(tree && open && !hasChildren(tree, open))
  })
  if (!open) {
    return <p className="tabs-block text-muted-foreground">{translate("tabsBlock.noTabs")}</p>
  }
  const inside = tabPaneKey(pane, id)
  return (
    <div className="tabs-block">
      <TabStrip id={id} tabs={tabs} open={open} />
      <div role="tabpanel" data-tab-content={open}>
        <OutlinePane
          pane={inside}
          objectId={objectId}
          scope={open}
          part={parseTreeKey(key).part}
          nested
        />
        {isEmpty && (
          <Button
            look="quiet"
            size="sm"
            className="text-muted-foreground"
            onClick={() =>
              flushSync(() => dispatchAndFocus({ type: "fillTab", id: open }, null, inside))
            }
          >
            {translate("tabsBlock.emptyTab")}
          </Button>
        )}
      </div>
    </div>
  )
}
