import {
  Component,
  type ErrorInfo,
  type ReactNode,
  useEffect,
  useLayoutEffect,
  useRef,
  useSyncExternalStore,
} from "react"
import {
  lazyInBackground,
  useHasPreloadingBegun,
} from "#core/navigation/dialogs/lazyComponents.tsx"
import type { Place } from "#core/navigation/routes/createRouter.ts"
import {
  getRouter,
  isNoteOnItsWay,
  useLocationHref,
  useRoute,
} from "#core/navigation/routes/router.ts"
import { application, documentTitle } from "#core/navigation/routes/routeTitles.ts"
import { panelStore } from "#core/navigation/tabs/panel.ts"
import { useIsZen, useZenFullscreen } from "#core/navigation/tabs/zen.ts"
import { useStoredClasses } from "#data/objects/definitionStores.ts"
import { editorPrefsStore } from "#data/prefs/editorPrefs.ts"
import { firstSyncStore } from "#data/sync/firstSync.ts"
import { LoadingText } from "#editor/nextWord/ComingLine.tsx"
import { keepCaretOfMergedNotes, keepCaretWhileBusy } from "#editor/nextWord/returningCaret.ts"
import { LazyBoundary } from "#model/i18n/LazyBoundary.tsx"
import { translate } from "#model/i18n/translate.ts"
import { useLanguage } from "#model/i18n/useLanguage.ts"
import { useOutlineStore, useStateStore } from "#model/store/useOutlineStore.ts"
import { expectPage } from "#objects/page/pageCaret.ts"
import { keepLineSteady } from "#outline/pane/steadyLine.ts"
import { useOutlineDocumentEvents } from "#outline/selection/outlineDocumentEvents.ts"
import { enterOutline, writeInSelected } from "#outline/selection/selectionKeys.ts"
import { diagramEditorTarget } from "#outline/state/diagramTarget.ts"
import { Button } from "#shared/controls/Button.tsx"
import { SkeletonLines } from "#shared/controls/Placeholders.tsx"
import { announce } from "#shared/lib/announce.ts"
import { classNames } from "#shared/lib/classNames.ts"
import { attributeSelector } from "#shared/lib/domAttributes.ts"
import { reporter } from "#shared/lib/reporter.ts"
import { isToastWaiting, onToastWaiting } from "#shared/lib/toasts.ts"
import { useAppKeyboard, useShellCommands } from "../commands/keyboard.ts"
import { RouteCrash } from "../gates/CrashScreen.tsx"
import { FindBar, overlays, overlaysAbove } from "./frameParts.tsx"
import { keepRoomForKeyboard } from "./keyboardRoom.ts"
import { columnWidthClass, noteColumnWidth } from "./noteColumnWidth.ts"
import { RightPanel } from "./panel/RightPanel.tsx"
import { holdRowsInSight, keepCaretUnderPanel } from "./rowsInSight.ts"
import { openMenusByLongPress, sendPinchAsWheel } from "./safariGestures.ts"
import { AppSidebar } from "./sidebar/AppSidebar.tsx"
import { MainTabFollower } from "./tabs/MainTabFollower.tsx"
import { TabDragLayer, TabDropZone } from "./tabs/TabDragLayer.tsx"
import { BottomBar } from "./topbar/BottomBar.tsx"
import { PageToolbar } from "./topbar/PageToolbar.tsx"
import { TopBar } from "./topbar/TopBar.tsx"

const focusable = "a[href], button:enabled, input:enabled, [tabindex='0']"

/**
 * Moves the focus to the text of the page. A day without a note has a button to begin it instead.
 */
const skipToText = (): void => {
  const page = document.querySelector(attributeSelector("scroll"))
  if (page?.querySelector(attributeSelector("outline")) && enterOutline("main")) return
  const start = page?.querySelector<HTMLElement>("[data-start-writing]:enabled")
  const target = start ?? page?.querySelector<HTMLElement>(focusable)
  target?.focus()
}

/** The first stop of the Tab key, since dozens of others come before the text. */
const SkipLink = () => (
  <Button look="primary" className="fixed top-3 left-3 z-50 not-focus:sr-only" onClick={skipToText}>
    {translate("appSidebar.skipToText")}
  </Button>
)

interface ScreenBoundaryProps {
  readonly place: Place
  readonly children: ReactNode
}

interface ScreenBoundaryState {
  readonly place: Place | null
  readonly hasCrashed: boolean
}

/**
 * If a screen fails, the frame around it still works. The screen is drawn again when the user goes
 * elsewhere.
 */
class ScreenBoundary extends Component<ScreenBoundaryProps, ScreenBoundaryState> {
  override state: ScreenBoundaryState = { place: null, hasCrashed: false }

  static getDerivedStateFromError() {
    return { hasCrashed: true }
  }

  static getDerivedStateFromProps({ place }: ScreenBoundaryProps, state: ScreenBoundaryState) {
    return place === state.place ? null : { place, hasCrashed: false }
  }

  override componentDidCatch(error: unknown, { componentStack }: ErrorInfo) {
    reporter.reportError(error, { boundary: "route" }, componentStack ?? "")
  }

  override render() {
    return this.state.hasCrashed ? <RouteCrash /> : this.props.children
  }
}

/** The screen for the present address. */
const RouteScreen = () => {
  const place = useRoute(({ shown }) => shown)
  // The address can only be resolved once the notes are read.
  if (!place) {
    return (
      <div className="skeleton-goes-on">
        <LoadingText pane="main" label={translate("common.loading")} lines={6} />
      </div>
    )
  }
  const Screen = getRouter().routes[place.pattern]?.screen
  return Screen ? (
    <ScreenBoundary place={place}>
      <Screen />
    </ScreenBoundary>
  ) : null
}

const withoutQuery = (href: string): string => href.replace(/\?.*$/s, "")

/**
 * Names each page that opens to users of screen readers, which do so by themselves only for the first
 * one. A search or a filter that changes the address opens none.
 */
const usePageAnnouncement = (href: string, title: string): void => {
  const last = useRef({ href, title })
  useEffect(() => {
    const before = last.current
    if (title === application) return
    last.current = { href, title }
    const isOther = before.title !== title || withoutQuery(before.href) !== withoutQuery(href)
    if (before.href !== href && isOther) announce(title)
  }, [href, title])
}

const DocumentTitle = () => {
  useLanguage()
  // The page's title may contain the name of a class, which the user can change.
  useStoredClasses()
  const href = useLocationHref()
  const title = useOutlineStore(({ objects }) => documentTitle(href, objects))
  useLayoutEffect(() => {
    document.title = title
  }, [title])
  usePageAnnouncement(href, title)
  return null
}

const Toaster = lazyInBackground(
  async () => (await import("#shared/controls/Toaster.tsx")).Toaster,
  () => {
    const isWanted = useSyncExternalStore(onToastWaiting, isToastWaiting)
    // Loaded early on a first visit: if the connection breaks, only this part can say so.
    const hasDownloaded = useStateStore(firstSyncStore, ({ endedAt }) => endedAt !== null)
    return useHasPreloadingBegun() || isWanted || hasDownloaded
  },
)

/** A component of its own, since it is drawn again while the panel's width is dragged. */
const MainSheet = ({ children }: { readonly children: ReactNode }) => {
  const panelShare = useStateStore(panelStore, ({ open, ratio }) => (open ? ratio : 0))
  const isZen = useIsZen("main")
  const isCovered = useIsZen("panel")
  return (
    <main
      data-slot="sidebar-inset"
      data-zen={isZen ? "" : undefined}
      inert={isCovered}
      className={classNames(
        "sheet flex min-w-0 flex-col",
        isZen ? "safe-area fixed inset-0 z-40 rounded-none" : "my-2 max-md:my-0",
        !isZen && panelShare === 0 && "mr-2 max-md:mr-0",
        // The panel covers it on phones, so it must not be reachable by keyboard either.
        !isZen && "max-md:[&:has(~[data-right-panel])]:invisible",
      )}
      // A share of the width, as the panel has the rest. A width in pixels would break the ratio.
      style={{ flex: `${(1 - panelShare) * 1000} 1 0` }}
    >
      {children}
    </main>
  )
}

const MainColumn = () => {
  // Not the place of the address: while that loads, the one before is still drawn.
  const path = useRoute(({ shown, location }) => (shown ?? location).pathname)
  const isWide = useStateStore(editorPrefsStore, ({ wide }) => wide)
  const isZen = useIsZen("main")
  const isStale = useRoute(isNoteOnItsWay)
  const isGraph = path === "/graph"
  const column = columnWidthClass[noteColumnWidth(path, isWide)]
  return (
    <MainSheet>
      <TabDropZone side="main" />
      <MainTabFollower />
      {!isZen && <TopBar />}
      <FindBar side="main" />
      <div
        data-scroll=""
        className={classNames(
          "min-h-0 flex-1 overscroll-contain",
          isGraph ? "overflow-hidden" : "note-scroll overflow-y-auto",
        )}
      >
        <div
          inert={isStale}
          data-stale={isStale ? "" : undefined}
          className={classNames(isGraph ? "h-full" : "note-column mx-auto", !isGraph && column)}
        >
          <LazyBoundary
            fallback={<SkeletonLines label={translate("graphTools.loadingView")} lines={6} />}
          >
            <RouteScreen />
          </LazyBoundary>
        </div>
      </div>
      {!isGraph && (
        // The same place on every page and at each width of the text, as one of the tools changes that.
        <BottomBar className={columnWidthClass.full}>
          <PageToolbar side="main" />
        </BottomBar>
      )}
    </MainSheet>
  )
}

/** The frame around the screen, which exists as long as the page. */
export const AppShell = () => {
  useLanguage()
  const isMerging = useOutlineStore(({ mergeBusy }) => mergeBusy)
  const isDrawing = useStateStore(diagramEditorTarget, ({ target }) => target !== null)
  // Must come before the listeners of the page, which handle the keys that selected blocks don't
  // need.
  useOutlineDocumentEvents(expectPage)
  useAppKeyboard()
  useShellCommands()
  useZenFullscreen()
  useEffect(holdRowsInSight, [])
  useEffect(keepCaretUnderPanel, [])
  useEffect(keepLineSteady, [])
  useEffect(() => keepCaretWhileBusy(writeInSelected), [])
  useEffect(keepCaretOfMergedNotes, [])
  useEffect(keepRoomForKeyboard, [])
  useEffect(openMenusByLongPress, [])
  useEffect(sendPinchAsWheel, [])
  return (
    <>
      <DocumentTitle />
      <SkipLink />
      {/* Not "hidden": hidden content below the edge could still be scrolled to, with no way back. */}
      <div
        data-slot="sidebar-wrapper"
        inert={isMerging || isDrawing}
        className="safe-area flex h-dvh overflow-clip bg-sidebar"
      >
        <AppSidebar />
        <MainColumn />
        <RightPanel />
        <TabDragLayer />
        {overlays.map((Overlay, index) => (
          <Overlay key={index} />
        ))}
      </div>
      {overlaysAbove.map((Overlay, index) => (
        <Overlay key={index} />
      ))}
      <Toaster />
    </>
  )
}
