/*
 * Shows the names of a tabs block in a row and lets the user add, remove, rename and reorder them.
 * The order comes in as a prop and changes only through dispatched actions, while the strip itself
 * remembers which tab is being renamed, which is dragged and where it would land. A drag sets the
 * dragged tab first, then each move over a tab updates the landing place, and the drop turns that
 * place into an index for the store.
 */
import { Plus } from "lucide-react"
import { type DragEvent, useState } from "react"
import { flushSync } from "react-dom"
import { childrenOf } from "#model/blocks/treeReading.ts"
import { translate } from "#model/i18n/translate.ts"
import { dispatch } from "#model/store/outlineStore.ts"
import { deleteWithNotice } from "#outline/commands/undoNotice.ts"
import { setActiveTab } from "#outline/state/activeTabs.ts"
import { useOutlineContext } from "#outline/state/outlineContext.ts"
import { IconButton } from "#shared/controls/IconButton.tsx"
import { Tab } from "./Tab.tsx"

/** Reordering the tabs of one block by dragging. */
const TAB_DRAG_TYPE = "application/x-morvi-tab"

/** The place between two tabs that the pointer means, over the tab with this index. */
export const dropIndexAt = (
  x: number,
  { left, width }: Pick<DOMRect, "left" | "width">,
  index: number,
): number => (x < left + width / 2 ? index : index + 1)

/** The index that the dragged tab will have: it leaves its old place first. */
export const indexAfterDrop = (dropIndex: number, draggedFrom: number): number =>
  dropIndex > draggedFrom ? dropIndex - 1 : dropIndex

interface TabStripProps {
  /** Of the block that holds the tabs. */
  readonly id: string
  readonly tabs: readonly string[]
  readonly open: string
}

export const TabStrip = ({ id, tabs, open }: TabStripProps) => {
  const { pane } = useOutlineContext()
  const [renamed, setRenamed] = useState<string | null>(null)
  const [dragged, setDragged] = useState<string | null>(null)
  // Counts the gaps from 0 to tabs.length; null means no place. With three tabs, 1 marks the tab
  // at index 1 as "before", and 3 marks the last one as "after".
  const [dropIndex, setDropIndex] = useState<number | null>(null)

  const add = () => {
    const name = translate("tabsBlock.newTab", { v0: tabs.length + 1 })
    // Renders the new tab with its name field before the press is over, so that the field can take
    // the focus right away.
    flushSync(() => {
      const { changed, tree } = dispatch({ type: "addTab", tabsId: id, name }, undefined, pane)
      // The added tab is taken to be the last child in the tree that dispatch returns; the tabs
      // prop still holds the old list.
      const added = changed && childrenOf(tree, id).at(-1)
      if (!added) return
      setActiveTab(id, added)
      setRenamed(added)
    })
  }

  const remove = (tab: string) => {
    if (tab === open) {
      const at = tabs.indexOf(tab)
      // The right neighbour opens, or the left one at the end: of a, b and c, removing b opens c,
      // and removing c opens b.
      const next = tabs[at + 1] ?? tabs[at - 1]
      if (next) setActiveTab(id, next)
    }
    deleteWithNotice({ type: "removeTab", id: tab }, pane)
  }

  const endDrag = () => {
    setDragged(null)
    setDropIndex(null)
  }
  const dragOver = (event: DragEvent, index: number) => {
    if (!dragged) return
    event.preventDefault()
    // Over a tab at index 1 with left 100 and width 80, the middle is 140: 130 gives 1, and 140
    // gives 2.
    setDropIndex(dropIndexAt(event.clientX, event.currentTarget.getBoundingClientRect(), index))
  }
  const drop = (event: DragEvent) => {
    if (!dragged) return
    event.preventDefault()
    if (dropIndex !== null) {
      // The first of three tabs, dropped at gap 3, gets index 2. A tab dropped at either of its
      // own edges keeps its index.
      const to = indexAfterDrop(dropIndex, tabs.indexOf(dragged))
      dispatch({ type: "moveTabTo", id: dragged, to }, undefined, pane)
    }
    endDrag()
  }

  return (
    <div className="tabs-strip">
      <div
        role="tablist"
        aria-label={translate("tabsBlock.tabs")}
        className="tabs-list"
        onDragLeave={({ relatedTarget, currentTarget }) => {
          // The event also bubbles up when the pointer goes from one tab to another. The place is
          // cleared only when it leaves the whole list.
          if (!currentTarget.contains(relatedTarget as Node | null)) setDropIndex(null)
        }}
        onDragOver={event => dragged && event.preventDefault()}
        onDrop={drop}
      >
        {tabs.map((tab, index) => (
          <Tab
            key={tab}
            id={tab}
            isOpen={tab === open}
            isOnly={tabs.length === 1}
            isRenamed={tab === renamed}
            isDragged={tab === dragged}
            drop={
              dropIndex === index && tab !== dragged
                ? "before"
                : dropIndex === tabs.length && index === tabs.length - 1
                  ? "after"
                  : undefined
            }
            onOpen={() => setActiveTab(id, tab)}
            onRename={on => setRenamed(on ? tab : null)}
            onRemove={() => remove(tab)}
            onDragStart={({ dataTransfer }) => {
              dataTransfer.setData(TAB_DRAG_TYPE, tab)
              dataTransfer.effectAllowed = "move"
              setDragged(tab)
            }}
            onDragOver={event => dragOver(event, index)}
            onDragEnd={endDrag}
          />
        ))}
      </div>
      <IconButton size="sm" label={translate("tabsBlock.add")} onClick={add}>
        <Plus aria-hidden />
      </IconButton>
    </div>
  )
}
