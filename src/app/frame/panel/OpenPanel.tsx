/*
 * Draws the open panel: the resize handle, the sheet and, inside it, a header, the body of the
 * current view and the view buttons. The panel store supplies the tabs, the active tab and the
 * ratio, and the view derived from it splits the content into two branches, notes and tools. Phone
 * width and the zen state of either side decide which controls surround that content. The scroll
 * container of the notes branch is shared with the tab body through a ref, so both have to be
 * drawn together.
 */
import { X } from "lucide-react"
import { type ReactNode, useRef } from "react"
import { shortcutHint } from "#core/navigation/keys/shortcutKeys.ts"
import { useLocationPath } from "#core/navigation/routes/router.ts"
import {
  activePanelTab,
  closePanelOnPhoneWeb,
  panelStore,
  selectPanelView,
  togglePanel,
} from "#core/navigation/tabs/panel.ts"
import { useIsZen } from "#core/navigation/tabs/zen.ts"
import { editorPrefsStore } from "#data/prefs/editorPrefs.ts"
import { formatNumber, translate } from "#model/i18n/translate.ts"
import { useStateStore } from "#model/store/useOutlineStore.ts"
import { useClosingByBack } from "#shared/controls/closeByBack.ts"
import { IconButton } from "#shared/controls/IconButton.tsx"
import { classNames } from "#shared/lib/classNames.ts"
import { useIsPhoneWidth } from "#shared/lib/usePlatform.ts"
import { FindBar } from "../frameParts.tsx"
import { columnWidthClass } from "../noteColumnWidth.ts"
import { TabDropZone } from "../tabs/TabDragLayer.tsx"
import { BottomBar } from "../topbar/BottomBar.tsx"
import { PageToolbar } from "../topbar/PageToolbar.tsx"
import { PanelResizeHandle } from "./PanelResizeHandle.tsx"
import { PanelTabBody } from "./PanelTabBody.tsx"
import { PanelTabStrip } from "./PanelTabStrip.tsx"
import {
  PanelPrompt,
  PanelToolHeader,
  PanelVisualization,
  usePanelView,
  usePanelViews,
} from "./PanelVisualization.tsx"

interface PanelViewButtonsProps {
  /**
   * Stacks the buttons in a column and gives them `left` instead of `bottom` as their side.
   */
  readonly vertical?: boolean
  /** Whether the button of the open view also shows its name. */
  readonly withLabels?: boolean
}

/**
 * Builds the buttons from the list of available views, so a view that is switched off has none.
 * The number of tabs reaches the badge through a data attribute that CSS prints, which keeps it
 * out of the button's text content; with zero tabs the badge is left out.
 */
const PanelViewButtons = ({ vertical = false, withLabels = false }: PanelViewButtonsProps) => {
  const views = usePanelViews()
  // Serves two purposes: it marks the pressed button, and it goes along with each click, so that
  // `selectPanelView` gets both the chosen view and the one that was showing.
  const current = usePanelView()
  const noteCount = useStateStore(panelStore, ({ tabs }) => tabs.length)
  return (
    <div className={classNames("flex items-center gap-1", vertical && "flex-col")}>
      {views.map(({ view, label, icon: Icon, shortcut }) => {
        const isCurrent = view === current
        const name = translate(label)
        return (
          <IconButton
            key={view}
            label={name}
            keys={shortcut && shortcutHint(shortcut)}
            side={vertical ? "left" : "bottom"}
            pressed={isCurrent}
            onClick={() => selectPanelView(view, current)}
            className={classNames(
              "relative",
              withLabels && isCurrent && "w-auto! grid-flow-col gap-2 px-3 whitespace-nowrap",
            )}
          >
            <Icon aria-hidden />
            {withLabels && isCurrent && <span className="font-medium">{name}</span>}
            {view === "notes" && noteCount > 0 && (
              <span
                data-count={formatNumber(noteCount)}
                className="absolute -end-0.5 -top-0.5 min-w-3.5 rounded-full bg-muted px-0.5 text-[10px] leading-3.5 font-medium text-muted-foreground tabular-nums inset-ring inset-ring-border before:content-[attr(data-count)]"
              />
            )}
          </IconButton>
        )
      })}
    </div>
  )
}

const EmptyNotesPanel = () => {
  const path = useLocationPath()
  const isPhone = useIsPhoneWidth()
  // The path is tested before the width, so on `/graph` a phone gets the same prompt as a wide
  // window.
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

/**
 * Toggling is enough to close here, because the button is drawn inside the panel, which exists
 * only while it is open.
 */
const ClosePanelButton = () => (
  <IconButton label={translate("rightPanel.closeRightPanel")} side="left" onClick={togglePanel}>
    <X aria-hidden />
  </IconButton>
)

/** On a phone the panel fills the screen, so people leave it by going back. */
const ClosingByBack = () => {
  // Hooks can't be called conditionally, so this one sits in a component that draws nothing.
  // `Content` mounts it at phone width and unmounts it otherwise, which turns the hook on and off.
  useClosingByBack(closePanelOnPhoneWeb)
  return null
}

/**
 * Stacks the header, the find bar, the scrolling body and the bottom bar. Zen drops the headers
 * but keeps the body, which then gets extra space at its top. On a phone without tabs the tab
 * strip is dropped too, leaving just the row of view buttons above the empty message.
 */
const Content = () => {
  const hasTabs = useStateStore(panelStore, ({ tabs }) => tabs.length > 0)
  const activeTab = useStateStore(panelStore, activePanelTab)
  const isWide = useStateStore(editorPrefsStore, ({ wide }) => wide)
  const isZen = useIsZen("panel")
  const isPhone = useIsPhoneWidth()
  const view = usePanelView()
  // Handed to `PanelTabBody`, which keeps the tab's scroll position on this element. The tool
  // views have a container without this ref and with hidden overflow, so any scrolling there is up
  // to the view itself.
  const scroller = useRef<HTMLDivElement>(null)
  // Stays undefined in a tool view even if the store still has an active tab. With the graph
  // showing and one note open, this hides the find bar, the note and the bottom toolbar together.
  // The body is keyed by the tab's id, so switching tabs mounts a new one instead of reusing the
  // state of the last.
  const tab = view === "notes" ? activeTab : undefined
  return (
    <>
      {isPhone && <ClosingByBack />}
      {isPhone && !isZen && (
        <div className="flex h-13 flex-none items-center px-1">
          <PanelViewButtons withLabels />
          <span className="flex-1" />
          <ClosePanelButton />
        </div>
      )}
      {!isZen &&
        (view !== "notes" ? (
          <PanelToolHeader tool={view} />
        ) : (
          (!isPhone || hasTabs) && <PanelTabStrip />
        ))}
      {tab && <FindBar side="panel" />}
      {view !== "notes" ? (
        <div data-panel-scroll="" className="flex min-h-0 flex-1 flex-col overflow-hidden">
          <PanelVisualization mode={view} />
        </div>
      ) : (
        <div
          ref={scroller}
          data-panel-scroll=""
          className={classNames(
            "note-scroll min-h-0 flex-1 overflow-y-auto overscroll-contain",
            isZen && "pt-10",
          )}
        >
          {tab ? (
            <div className={classNames("panel-column mx-auto", !isWide && columnWidthClass.panel)}>
              <PanelTabBody key={tab.id} tab={tab} scroller={scroller} />
            </div>
          ) : (
            <EmptyNotesPanel />
          )}
        </div>
      )}
      {tab && (
        <BottomBar>
          <PageToolbar side="panel" tabId={tab.id} objectId={tab.objectId} />
        </BottomBar>
      )}
    </>
  )
}

/** A component of its own, since it is drawn again while its width is dragged. */
const PanelSheet = ({ children }: { readonly children: ReactNode }) => {
  // Becomes the flex grow factor with a basis of 0: a ratio of 0.4 gives `400 1 0`. The width is
  // therefore a share of the row, weighed against the grow factor of its neighbour, and the
  // minimum width still applies.
  const ratio = useStateStore(panelStore, state => state.ratio)
  // In zen the sheet is fixed over the whole window. It then leaves the row's layout, so the flex
  // value has no influence on its size.
  const isZen = useIsZen("panel")
  // While the main area is in zen, the panel stays mounted but inert, so neither focus nor clicks
  // reach it. Below the `md` width it is hidden as well.
  const isCovered = useIsZen("main")
  return (
    <aside
      aria-label={translate("rightPanel.rightPanel")}
      data-right-panel=""
      data-zen={isZen ? "" : undefined}
      inert={isCovered}
      className={classNames(
        "sheet flex min-w-75",
        isCovered && "max-md:hidden",
        isZen
          ? "safe-area fixed inset-0 z-40 rounded-none"
          : "my-2 mr-2 max-md:safe-area max-md:safe-foot max-md:fixed max-md:inset-0 max-md:z-40 max-md:m-0",
      )}
      style={{ flex: `${ratio * 1000} 1 0` }}
    >
      {children}
    </aside>
  )
}

export const OpenPanel = () => {
  const isZen = useIsZen("panel")
  // The handle needs both sides in view, so zen on either one removes it.
  const isCovered = useIsZen("main")
  // On a phone the side bar is left out, since `Content` draws the same buttons in a row at the
  // top; otherwise they would appear twice.
  const isPhone = useIsPhoneWidth()
  return (
    <>
      {!isZen && !isCovered && <PanelResizeHandle />}
      <PanelSheet>
        <TabDropZone side="panel" />
        <div className="relative flex min-w-0 flex-1 flex-col">
          <Content />
        </div>
        {!isZen && !isPhone && (
          <nav
            aria-label={translate("rightPanel.viewBar")}
            className="flex w-11 flex-none flex-col items-center gap-2 pt-2.25"
          >
            <ClosePanelButton />
            <PanelViewButtons vertical />
          </nav>
        )}
      </PanelSheet>
    </>
  )
}
