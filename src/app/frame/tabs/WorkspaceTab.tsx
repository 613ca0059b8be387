/*
 * Renders one tab with its tooltip, close button and menu, and turns pointer gestures into the
 * callbacks it was given. It keeps no tab data of its own; only whether the menu is open is local.
 * Pressing the tab hands its look and ids to the drag code, which writes to the shared drag store.
 * Each tab reads its own part from there: whether it is the one dragged, how far it shifts, and
 * whether it has just landed. Because a press may become a drag or a click, the click handlers
 * first ask which of them it was.
 */
import { X } from "lucide-react"
import { type ReactNode, useEffect, useRef, useState } from "react"
import type { Side } from "#core/navigation/tabs/tabList.ts"
import { translate } from "#model/i18n/translate.ts"
import { useStateStore } from "#model/store/useOutlineStore.ts"
import { HintTooltip } from "#shared/controls/HintTooltip.tsx"
import { Menu, MenuContent, MenuItem, MenuTrigger } from "#shared/controls/Menu.tsx"
import { tabClass } from "#shared/controls/Tabs.tsx"
import { classNames } from "#shared/lib/classNames.ts"
import { isDragClick } from "#shared/lib/pointerDrag.ts"
import { textLanguageHint } from "#shared/lib/textLanguageHint.ts"
import { startTabDrag, tabDragStore } from "./dragTab.ts"
import { PinMark } from "./TabDragLayer.tsx"

interface WorkspaceTabProps {
  /**
   * Must be the id that the side's tab store uses: a drag doesn't start for an unknown id. It is
   * also written to the element, where the measuring code reads it, and the shifts are looked up
   * by it.
   */
  readonly id: string
  readonly side: Side
  readonly title: string
  /** The full title and the kind of the tab, for the tooltip. */
  readonly description: string
  /** The icon. A compact tab shows only this. */
  readonly icon: ReactNode
  readonly compact?: boolean
  readonly active: boolean
  /**
   * A pinned tab can't be closed from here: the middle button ignores it, the close button is
   * missing and the menu entry is disabled. It has to be unpinned first.
   */
  readonly pinned: boolean
  /**
   * Handed to the drag, which doesn't let a tab without one land in the panel.
   */
  readonly objectId?: string | undefined
  readonly activate: () => void
  readonly togglePin: () => void
  readonly close: () => void
  /** Additional entries at the top of the tab's menu. */
  readonly menuItems?: ReactNode
  /** Placed before the title. */
  readonly children?: ReactNode
}

export const WorkspaceTab = (tab: WorkspaceTabProps) => {
  const { id, side, title, description, icon, compact = false, active, pinned, objectId } = tab
  const isDragged = useStateStore(tabDragStore, ({ dragged }) => dragged?.id === id)
  // The hook stands before `&&` so that it runs on every render. `into` is set only for a place on
  // the other side, so the dragged tab then collapses to no width and its own strip closes up.
  const isLeaving = useStateStore(tabDragStore, ({ into }) => into !== null) && isDragged
  // True for all tabs of the strip where the drag began, not only for the dragged one. The drop
  // clears `dragged` together with the shifts, which takes the transition away in the same update.
  const isSorting = useStateStore(tabDragStore, ({ dragged }) => dragged?.side === side)
  // Pixels, negative to the left. When a tab 100 wide is dragged rightwards past this one, the
  // shift is -102, its width and the gap of 2. A shift of 0 becomes undefined below, so no style
  // is set.
  const shift = useStateStore(tabDragStore, ({ shifts }) => shifts.get(id) ?? 0)
  // Compared by side and object, since the landed mark holds no tab id. The drag code removes the
  // mark after 700 milliseconds.
  const hasLanded = useStateStore(
    tabDragStore,
    ({ landed }) => landed?.side === side && landed.objectId === objectId,
  )
  // Controlled from here because the menu's trigger ignores the pointer and only gives the menu
  // its position. A right click on the tab opens it.
  const [isMenuOpen, setMenuOpen] = useState(false)
  const button = useRef<HTMLButtonElement>(null)
  // Runs on mount and whenever the tab becomes or stops being active. With "nearest" a tab that is
  // already in view doesn't move.
  useEffect(() => {
    if (active) button.current?.scrollIntoView({ block: "nearest", inline: "nearest" })
  }, [active])

  return (
    <div
      role="presentation"
      data-workspace-tab={id}
      className={classNames(
        "group/tab relative flex min-w-0 flex-none items-center rounded-md",
        // Only animated during a drag; after the drop the tabs are in their places at once.
        isSorting && "transition-[translate,width,min-width] duration-150",
        isLeaving
          ? "w-0 min-w-0 overflow-hidden"
          : compact
            ? "w-9"
            : "max-w-[min(200px,100%)] min-w-24",
        isDragged && "opacity-0",
        hasLanded && "tab-landed",
      )}
      style={{ translate: shift || undefined }}
    >
      <HintTooltip
        label={description}
        detail={translate("workspaceTabs.doubleClickToValueTabRightClick", {
          value: translate(pinned ? "workspaceTabs.unpin" : "workspaceTabs.pin"),
        })}
      >
        <button
          ref={button}
          type="button"
          role="tab"
          aria-selected={active}
          aria-label={compact ? title : undefined}
          tabIndex={active ? 0 : -1}
          className={classNames(
            tabClass,
            "relative w-full max-w-none min-w-0 touch-area touch:h-8!",
            compact ? "justify-center px-0" : "aria-selected:pe-8",
          )}
          onPointerDown={event =>
            startTabDrag(event, { id, side, title, icon, pinned, compact, objectId })
          }
          onAuxClick={event => {
            // This event also comes for the right button, so the middle one, 1, is checked for.
            if (event.button === 1 && !pinned) tab.close()
          }}
          onContextMenu={event => {
            // Keeps the browser's own menu from opening over this one.
            event.preventDefault()
            setMenuOpen(true)
          }}
          onClick={event => {
            // A `detail` of 0 marks a click from the keyboard or from script, such as the arrow
            // keys of the strip, which can't be the end of a drag. Other clicks count only if the
            // pointer wasn't dragging.
            if (event.detail === 0 || !isDragClick(event)) tab.activate()
          }}
          onDoubleClick={event => {
            // The two clicks of a double click arrive first, so the tab is activated before its
            // pin changes.
            if (!isDragClick(event)) tab.togglePin()
          }}
        >
          {compact ? (
            icon
          ) : (
            <>
              {pinned && <PinMark />}
              {tab.children}
              <span lang={textLanguageHint(title)} className="truncate">
                {title}
              </span>
            </>
          )}
        </button>
      </HintTooltip>
      {/* Hidden from screen readers, since a tab list may only contain tabs. With the keyboard a
          tab is closed by a command or its menu. */}
      {!pinned && !compact && (
        <button
          type="button"
          tabIndex={-1}
          aria-hidden
          aria-label={translate("workspaceTabs.closeValue", { value: title })}
          title={translate("workspaceTabs.closeValue", { value: title })}
          data-tab-close=""
          onClick={tab.close}
          className={classNames(
            "absolute end-1 grid size-5.5 place-items-center rounded-sm text-muted-foreground hover:bg-foreground/9 hover:text-foreground touch-area",
            !active &&
              "bg-background opacity-0 group-focus-within/tab:opacity-100 group-hover/tab:opacity-100 touch:hidden",
          )}
        >
          <X aria-hidden className="size-3.5" />
        </button>
      )}
      <Menu open={isMenuOpen} onOpenChange={setMenuOpen}>
        <MenuTrigger asChild>
          <span aria-hidden className="pointer-events-none absolute inset-0 -z-10" />
        </MenuTrigger>
        <MenuContent aria-label={title} aria-labelledby={undefined}>
          {tab.menuItems}
          <MenuItem onSelect={tab.togglePin}>
            {translate(pinned ? "workspaceTabs.unpinTab" : "workspaceTabs.pinTab")}
          </MenuItem>
          <MenuItem disabled={pinned} onSelect={tab.close}>
            {translate(pinned ? "workspaceTabs.unpinToClose" : "workspaceTabs.closeTab")}
          </MenuItem>
        </MenuContent>
      </Menu>
    </div>
  )
}
