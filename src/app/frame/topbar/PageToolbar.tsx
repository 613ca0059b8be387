/*
 * Draws the page tools for the main column or for the side panel. Both variants put the note's
 * actions, the width toggle and the zen button into one labelled group. The main one works out its
 * note from the shown route and the store, while the panel one is told its tab and note. In zen
 * mode both also take in the sync status and the notices.
 */
import {
  Ellipsis,
  Maximize2,
  Minimize2,
  MoveHorizontal,
  PanelRight,
  SquareArrowOutUpLeft,
  Star,
} from "lucide-react"
import type { ReactNode } from "react"
import { lazyComponentKeepLoaded } from "#core/navigation/dialogs/lazyComponents.tsx"
import { shortcutHint } from "#core/navigation/keys/shortcutKeys.ts"
import { dailyNoteDay, journalNotes, routeDay } from "#core/navigation/notes/journalDays.ts"
import { useLocationPath, useRoute } from "#core/navigation/routes/router.ts"
import { isObjectPath } from "#core/navigation/routes/routes.ts"
import { panelPaneKey, panelStore, togglePanel } from "#core/navigation/tabs/panel.ts"
import type { Side } from "#core/navigation/tabs/tabList.ts"
import { showPanelTabInMain } from "#core/navigation/tabs/tabMoves.ts"
import { toggleZen, useIsZen } from "#core/navigation/tabs/zen.ts"
import { toggleFavoriteObject } from "#data/objects/favorites.ts"
import { showSaveFailure } from "#data/objects/recordChanges.ts"
import { editorPrefsStore, toggleWideLayout, wideLayoutRoute } from "#data/prefs/editorPrefs.ts"
import { useToday } from "#model/dates/useToday.ts"
import { translate } from "#model/i18n/translate.ts"
import { isLive } from "#model/objects/objectRecord.ts"
import { useOutlineStore, useStateStore } from "#model/store/useOutlineStore.ts"
import { IconButton } from "#shared/controls/IconButton.tsx"
import { Menu, MenuContent, MenuTrigger } from "#shared/controls/Menu.tsx"
import { classNames } from "#shared/lib/classNames.ts"
import type { ShownNote } from "./NoteMenuList.tsx"
import { NoticesButton } from "./NoticesButton.tsx"
import { SyncStatusButton } from "./SyncStatusButton.tsx"

/**
 * Zen is asked for and toggled per side. While it is on, the hint names Esc instead of the
 * shortcut; the button itself handles only clicks.
 */
const ZenButton = ({ side }: { readonly side: Side }) => {
  const isOn = useIsZen(side)
  return (
    <IconButton
      label={translate(isOn ? "graphView.exitFullscreen" : "topBar.zenMode")}
      keys={isOn ? "Esc" : shortcutHint("pageZen")}
      onClick={() => toggleZen(side)}
    >
      {isOn ? <Minimize2 aria-hidden /> : <Maximize2 aria-hidden />}
    </IconButton>
  )
}

/**
 * Appears in the main toolbar only during zen mode.
 */
export const PanelToggleButton = () => {
  const isOpen = useStateStore(panelStore, ({ open }) => open)
  return (
    <IconButton
      label={translate(isOpen ? "topBar.collapseRightPanel" : "topBar.openRightPanel")}
      keys={shortcutHint("pagePanel")}
      pressed={isOpen}
      onClick={togglePanel}
    >
      <PanelRight aria-hidden />
    </IconButton>
  )
}

/**
 * Both sides share one preference, so a click in the panel's toolbar also changes the pressed
 * state in the main one.
 */
const FullWidthButton = () => {
  const isWide = useStateStore(editorPrefsStore, ({ wide }) => wide)
  return (
    <IconButton
      label={translate("topBar.fullWidth")}
      keys={shortcutHint("pageWide")}
      pressed={isWide}
      // A phone has no room for another width.
      className="max-md:hidden"
      onClick={toggleWideLayout}
    >
      <MoveHorizontal aria-hidden />
    </IconButton>
  )
}

const NoteActionsGroup = ({ children }: { readonly children: ReactNode }) => (
  <div
    role="group"
    aria-label={translate("topBar.pageTools")}
    className="flex items-center gap-0.5 rounded-xl bg-background/86 p-1 shadow-pop backdrop-blur-[14px] phone:p-0.5 phone:shadow-none"
  >
    {children}
  </div>
)

/**
 * The note in the main column. The address may already name the next one, and the tools would
 * flicker at every change.
 */
const useMainNoteId = (): string | null => {
  // Falls back to an empty string while no route is shown, so that the checks below still get a
  // string.
  const path = useRoute(({ shown }) => shown?.pathname ?? "")
  const today = useToday()
  return useOutlineStore(state => {
    const { objectId, objects } = state
    // On an object page the store's current object is taken as it is, without reading an id from
    // the path.
    if (isObjectPath(path)) return objectId
    const day = routeDay(path, null, today)
    if (!day) return null
    // The current note is preferred if it belongs to the shown day. If the page shows 2 March but
    // the store still holds the note of 1 March, the day is looked up among the journal notes
    // instead. A day without a note gives null, and the toolbar leaves out the note's actions.
    if (objectId && dailyNoteDay(objects.get(objectId)) === day) return objectId
    return journalNotes(state).get(day) ?? null
  })
}

const MainToolbar = () => {
  // This is the address, not the shown route that useMainNoteId goes by, so the width button can
  // change before the note's actions do.
  const path = useLocationPath()
  const noteId = useMainNoteId()
  const isZen = useIsZen("main")
  const isLoading = useOutlineStore(({ saveState }) => saveState === "loading")
  // Stands below all hooks, as an earlier return would change their order between renders.
  if (isLoading) return null
  return (
    <NoteActionsGroup>
      {isZen && (
        <>
          <SyncStatusButton />
          <NoticesButton />
          <PanelToggleButton />
        </>
      )}
      {noteId && <PageActions objectId={noteId} />}
      {wideLayoutRoute(path) && <FullWidthButton />}
      <ZenButton side="main" />
    </NoteActionsGroup>
  )
}

interface PanelToolbarProps {
  readonly tabId: string
  readonly objectId: string
}

/**
 * The note's actions hide themselves when the note is missing or not live, but the width, zen and
 * move buttons stay, since they don't depend on the record. The tab id becomes the pane key, which
 * lets the menu's commands act on this tab rather than on the main column.
 */
const PanelToolbar = ({ tabId, objectId }: PanelToolbarProps) => {
  const isZen = useIsZen("panel")
  return (
    <NoteActionsGroup>
      {isZen && (
        <>
          <SyncStatusButton />
          <NoticesButton />
        </>
      )}
      <PageActions objectId={objectId} pane={panelPaneKey(tabId)} />
      <FullWidthButton />
      <ZenButton side="panel" />
      <IconButton
        label={translate("rightPanel.openInMainArea")}
        detail={translate("rightPanel.openInMainAreaKeepTheRight")}
        onClick={() => showPanelTabInMain(tabId)}
      >
        <SquareArrowOutUpLeft aria-hidden />
      </IconButton>
    </NoteActionsGroup>
  )
}

/**
 * The side tells the two shapes apart, so the compiler asks for a tab and a note on the panel side
 * only.
 */
type PageToolbarProps = { readonly side: "main" } | ({ readonly side: "panel" } & PanelToolbarProps)

/**
 * The props aren't destructured, because the tab and the note exist only once the check of the
 * side has narrowed the type.
 */
export const PageToolbar = (props: PageToolbarProps) =>
  props.side === "main" ? (
    <MainToolbar />
  ) : (
    <PanelToolbar tabId={props.tabId} objectId={props.objectId} />
  )

/**
 * Stands below the components that use it. That works because their bodies run at render, when the
 * whole module has been evaluated. The dynamic import lets the menu's code load apart from the
 * toolbar.
 */
const NoteMenuList = lazyComponentKeepLoaded(
  async () => (await import("./NoteMenuList.tsx")).NoteMenuList,
)

/**
 * Passes the note and its pane unchanged to the list, which needs both to run a command.
 */
const NoteMenu = (note: ShownNote) => (
  <Menu>
    <MenuTrigger asChild>
      <IconButton label={translate("topBar.more")}>
        <Ellipsis aria-hidden />
      </IconButton>
    </MenuTrigger>
    <MenuContent side="top" align="end" className="min-w-48">
      <NoteMenuList {...note} />
    </MenuContent>
  </Menu>
)

interface PageActionsProps {
  readonly objectId: string
  readonly pane?: string
}

/**
 * The main toolbar gives no pane and so gets "main"; the panel toolbar passes the key of its tab.
 */
const PageActions = ({ objectId, pane = "main" }: PageActionsProps) => {
  const object = useOutlineStore(({ objects }) => objects.get(objectId))
  const isFavorite = useOutlineStore(({ favorites }) => favorites.includes(objectId))
  // Placed after the hooks to keep their order stable. It also guarantees the menu below a live
  // record.
  if (!object || !isLive(object)) return null
  return (
    <>
      <IconButton
        label={translate(isFavorite ? "topBar.removeFromFavorites" : "appSidebar.favorites")}
        keys={shortcutHint("pageStar")}
        pressed={isFavorite}
        onClick={() => void toggleFavoriteObject(objectId).catch(showSaveFailure)}
      >
        <Star aria-hidden className={classNames(isFavorite && "fill-favorite text-favorite")} />
      </IconButton>
      <NoteMenu object={object} pane={pane} />
      <span aria-hidden className="mx-0.5 h-4 w-px bg-border" />
    </>
  )
}
