/*
 * Lays out the tabs of one side in a scrolling tab list, or shows a replacement when there are
 * none. The tabs come in as children; during a drag from the other side the drag store supplies an
 * index, and a gap is drawn there among them. Keys and the wheel are handled on the list, for all
 * its tabs together, by looking at the page and not at any state.
 */
import type { KeyboardEvent, ReactNode, RefCallback, WheelEvent } from "react"
import type { Side } from "#core/navigation/tabs/tabList.ts"
import { useStateStore } from "#model/store/useOutlineStore.ts"
import { markOverflow } from "#shared/controls/markOverflow.ts"
import { isComposingKey, wrapIndex } from "#shared/lib/keyLayers.ts"
import { tabDragStore } from "./dragTab.ts"
import { TabDropGhost } from "./TabDragLayer.tsx"

const targetIndex = (key: string, index: number, count: number): number | null => {
  switch (key) {
    case "Home":
      return 0
    case "End":
      return count - 1
    case "ArrowLeft":
      return wrapIndex(index, -1, count)
    case "ArrowRight":
      return wrapIndex(index, 1, count)
    default:
      return null
  }
}

/** Arrow keys move between the tabs, and open each of them. */
const tabListKeys = (event: KeyboardEvent<HTMLElement>): void => {
  if (isComposingKey(event.nativeEvent)) return
  const tabs = [...event.currentTarget.querySelectorAll<HTMLElement>('[role="tab"]')]
  const index = tabs.indexOf(event.target as HTMLElement)
  // The index is -1 when the key was pressed on something other than a tab. Such keys, and those
  // without a target, pass on untouched.
  const next = index < 0 ? null : targetIndex(event.key, index, tabs.length)
  if (next === null) return
  event.preventDefault()
  event.stopPropagation()
  tabs[next]?.focus()
  // A click made by script has a `detail` of 0, which a workspace tab accepts without asking
  // whether it ended a drag.
  tabs[next]?.click()
}

const scrollSideways = (event: WheelEvent<HTMLElement>): void => {
  const { deltaX, deltaY, shiftKey, currentTarget } = event
  // Turns a mostly vertical wheel movement into a sideways one: a deltaY of 100 with a deltaX of 0
  // adds 100 to scrollLeft. Sideways movements and those with Shift are left to the browser.
  if (!shiftKey && Math.abs(deltaY) > Math.abs(deltaX)) currentTarget.scrollLeft += deltaY
}

/** Keeps the current tab visible when the strip gets narrower. */
const followSize: RefCallback<HTMLElement> = strip => {
  if (!strip) return
  const unmark = markOverflow(strip)
  const observer = new ResizeObserver(() =>
    strip
      .querySelector('[aria-selected="true"]')
      ?.scrollIntoView({ block: "nearest", inline: "nearest" }),
  )
  // The observer also reports once soon after it starts, so the current tab is brought into view
  // without waiting for a change of size.
  observer.observe(strip)
  return () => {
    observer.disconnect()
    unmark?.()
  }
}

interface TabStripProps {
  readonly side: Side
  readonly label: string
  /** Shown when there are no tabs. */
  readonly empty?: ReactNode
  readonly children: readonly ReactNode[]
}

export const TabStrip = ({ side, label, empty, children }: TabStripProps) => {
  // Null means no gap. Index 0 is a valid place, so compare with null and don't test for
  // truthiness.
  const gapIndex = useStateStore(tabDragStore, ({ into }) =>
    into?.side === side ? into.index : null,
  )
  // The null holds the place of the gap: with index 1, [a, b, c] becomes [a, null, b, c], and the
  // second entry is drawn as the ghost. It also makes an empty strip count as filled, so that the
  // list with its gap replaces the `empty` content.
  const shown = gapIndex === null ? children : children.toSpliced(gapIndex, 0, null)
  return (
    <div data-tab-strip={side} className="flex h-full min-w-0 flex-1 items-center">
      {empty && !shown.length ? (
        empty
      ) : (
        <div
          ref={followSize}
          role="tablist"
          aria-label={label}
          onKeyDown={tabListKeys}
          onWheel={scrollSideways}
          className="fade-ends flex h-full min-w-0 items-center gap-0.5 overflow-x-auto overflow-y-hidden p-1 touch:pe-2 [scrollbar-width:none]"
        >
          {shown.map((tab, index) => (index === gapIndex ? <TabDropGhost key="gap" /> : tab))}
        </div>
      )}
    </div>
  )
}
