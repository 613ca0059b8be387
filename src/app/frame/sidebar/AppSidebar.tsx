/*
 * Draws the app's sidebar, as a sheet on phone widths and as a fixed column elsewhere, both around
 * the same content. That content runs from the brand through the main pages and the lists of notes
 * to the user menu, and two flags adapt it: one for the narrow column of icons, one for the phone.
 * Whether the sheet is open and whether the column is narrow come from shared sidebar state, so
 * the shortcut, a window event and the buttons all work on the same state. On a phone, a change of
 * address closes the sheet.
 */
import {
  Activity,
  CalendarDays,
  Text as Lines,
  type LucideIcon,
  PanelLeft,
  Plus,
  SquareCheck,
  Waypoints,
} from "lucide-react"
import { useEffect } from "react"
import { lazyWhenOpened } from "#core/navigation/dialogs/lazyComponents.tsx"
import { matchesShortcut, shortcutHint } from "#core/navigation/keys/shortcutKeys.ts"
import { RouteLink } from "#core/navigation/links/linkClicks.tsx"
import { useLocationHref, useLocationPath } from "#core/navigation/routes/router.ts"
import { queryValue } from "#core/navigation/routes/routes.ts"
import { zenStore } from "#core/navigation/tabs/zen.ts"
import type { MessageKey } from "#model/i18n/messages.ts"
import { translate } from "#model/i18n/translate.ts"
import { useStateStore } from "#model/store/useOutlineStore.ts"
import { openToday } from "#objects/page/pageCaret.ts"
import { IconButton } from "#shared/controls/IconButton.tsx"
import { classNames } from "#shared/lib/classNames.ts"
import { onKeyLayer } from "#shared/lib/keyLayers.ts"
import { isPopupOpen } from "#shared/lib/keyOwner.ts"
import { useIsPhoneWidth } from "#shared/lib/usePlatform.ts"
import { openQuickAdd } from "#tasks/quickAdd/quickAddStore.ts"
import {
  HealthScore,
  ReviewCard,
  SettingsDialogHost,
  TodayCount,
  WhatsNew,
} from "../frameParts.tsx"
import { SidebarNewNoteRow } from "./SidebarNewNoteRow.tsx"
import { FavoritesSection, RecentSection } from "./SidebarNotes.tsx"
import { SidebarRow, sidebarIconClass } from "./SidebarSection.tsx"
import { SidebarUserMenu } from "./SidebarUserMenu.tsx"
import {
  closeSidebarSheet,
  sidebarSheetStore,
  toggleSidebar,
  toggleSidebarEvent,
  useIconMode,
} from "./sidebarState.ts"
import { TypeSection } from "./TypeSection.tsx"

/**
 * One row of the navigation. The path is the link's target and also the key by which the list
 * tells the rows apart, so no two entries may share one.
 */
interface Destination {
  readonly path: string
  readonly label: MessageKey
  readonly icon: LucideIcon
  /** Decides whether the row is marked as current. If missing, it is for exactly its path. */
  readonly isActive?: (path: string, href: string) => boolean
  readonly onOpen?: () => void
}

/** The main pages, in the order of the sidebar. */
const destinations: readonly Destination[] = [
  {
    path: "/journal",
    label: "appSidebar.journal",
    icon: CalendarDays,
    // The slash matters: "/journal/x" marks the row, but a path such as "/journals" doesn't.
    isActive: path => path === "/journal" || path.startsWith("/journal/"),
    onOpen: openToday,
  },
  { path: "/tasks", label: "appSidebar.tasks", icon: SquareCheck },
  {
    path: "/notes",
    label: "appSidebar.allObjects",
    icon: Lines,
    // With a type in the query the page shows a narrower list, so "/notes?type=x" leaves this row
    // unmarked while plain "/notes" marks it.
    isActive: (path, href) => path === "/notes" && !queryValue(href, "type"),
  },
  { path: "/graph", label: "appSidebar.globalGraph", icon: Waypoints },
  { path: "/health-check", label: "healthCheck.title", icon: Activity },
]

/**
 * Leaves the key alone if another handler has already taken it or a popup is open. Only a key that
 * really toggles the sidebar loses its default action.
 */
const toggleOnKey = (event: KeyboardEvent): void => {
  if (event.defaultPrevented || !matchesShortcut("sidebar", event) || isPopupOpen()) return
  event.preventDefault()
  toggleSidebar()
}

/**
 * Lets the sidebar be toggled by key and by an event on the window, which code elsewhere can send
 * without holding a reference to the sidebar. Both listeners end on unmount, or a later mount
 * would toggle twice and so change nothing.
 */
const useSidebarToggling = (): void =>
  useEffect(() => {
    const endKey = onKeyLayer("last", toggleOnKey)
    window.addEventListener(toggleSidebarEvent, toggleSidebar)
    return () => {
      endKey()
      window.removeEventListener(toggleSidebarEvent, toggleSidebar)
    }
  }, [])

/**
 * In icon mode the name isn't drawn and the picture has an empty alternative text, so the link
 * gets its accessible name from the label instead. The button that closes the sheet exists on
 * phones only.
 */
const Brand = ({ iconOnly, onPhone }: { iconOnly: boolean; onPhone: boolean }) => (
  <div className="flex items-center">
    <RouteLink
      to="/journal"
      title="morvi-os"
      aria-label={iconOnly ? "morvi-os" : undefined}
      onClick={closeSidebarSheet}
      className={classNames(
        "flex h-9 min-w-0 items-center gap-2 rounded-md px-2 font-semibold text-sidebar-accent-foreground",
        iconOnly && "mx-auto px-1.5!",
      )}
    >
      <img src="/app/logo.png" alt="" className="size-5 flex-none dark:invert" />
      {!iconOnly && (
        <>
          <span lang="en" className="tracking-tight">
            morvi-os
          </span>
          <span className="rounded-full px-1.5 text-[11px] leading-4 font-normal text-muted-foreground inset-ring inset-ring-sidebar-border">
            {translate("brand.beta")}
          </span>
        </>
      )}
    </RouteLink>
    {onPhone && (
      <IconButton
        label={translate("searchDialog.collapseSidebar")}
        className="ms-auto"
        onClick={closeSidebarSheet}
      >
        <PanelLeft aria-hidden />
      </IconButton>
    )}
  </div>
)

/**
 * The button for a new task. On hover it takes the place of the number of tasks. For fingers, which
 * can't hover, it stands beside it.
 */
const QuickAddButton = () => (
  <IconButton
    label={translate("tasks.quickAdd")}
    keys={shortcutHint("pageTask")}
    size="sm"
    className="absolute inset-y-0 end-0.5 my-auto opacity-0 group-focus-within/place:opacity-100 group-hover/place:opacity-100 touch:opacity-100"
    onClick={() => {
      // On a phone the sheet would otherwise stay open along with the quick add.
      closeSidebarSheet()
      openQuickAdd()
    }}
  >
    <Plus aria-hidden />
  </IconButton>
)

/**
 * Both the path and the full address are needed, since the row for all notes depends on the query.
 * The number of today's tasks is left out while the tasks page itself is open, but the health
 * score stays on its own page too. A condition that fails yields false, which React draws as
 * nothing.
 */
const Destinations = ({ iconOnly }: { readonly iconOnly: boolean }) => {
  const path = useLocationPath()
  const href = useLocationHref()
  return (
    <nav aria-label={translate("appSidebar.places")} className="flex flex-col">
      {destinations.map(({ path: to, label, icon: Icon, isActive, onOpen }) => (
        <div key={to} className="group/place relative">
          <SidebarRow
            to={to}
            label={translate(label)}
            icon={<Icon aria-hidden className={sidebarIconClass} />}
            active={isActive ? isActive(path, href) : path === to}
            iconOnly={iconOnly}
            onOpen={onOpen}
            count={
              (to === "/tasks" && path !== to && (
                <span className="ms-auto touch:pe-9 group-focus-within/place:pointer-fine:hidden group-hover/place:pointer-fine:hidden">
                  <TodayCount />
                </span>
              )) ||
              (to === "/health-check" && <HealthScore />)
            }
          />
          {to === "/tasks" && !iconOnly && <QuickAddButton />}
        </div>
      ))}
    </nav>
  )
}

/**
 * In icon mode the review card, the favorites and the recent notes are left out, while the types
 * stay. The middle part scrolls by itself between the brand and the user menu, and the row for a
 * new note sticks to its top.
 */
const Content = ({ iconOnly, onPhone }: { iconOnly: boolean; onPhone: boolean }) => {
  return (
    // In a low window the whole sidebar scrolls, since its fixed parts would leave no space for the
    // rest.
    <div className="flex min-h-0 flex-1 flex-col gap-1 bg-sidebar px-2 pt-2.5 pb-2 [scrollbar-width:none] short:overflow-y-auto short:overscroll-contain short:*:flex-none">
      <Brand iconOnly={iconOnly} onPhone={onPhone} />
      {/* The padding leaves space for the focus rings of the rows. */}
      <div className="-mx-2 flex min-h-0 flex-1 flex-col gap-2 overflow-x-hidden overflow-y-auto overscroll-contain px-2 pt-px pb-4 [scrollbar-width:none] has-[~*_[data-whats-new]]:pb-11 scroll-pb-8 short:overflow-visible">
        {!iconOnly && <ReviewCard onPick={closeSidebarSheet} />}
        <div className="sticky -top-px z-1 -mx-1 -my-px bg-sidebar px-1 py-px short:static short:z-auto">
          <SidebarNewNoteRow iconOnly={iconOnly} />
        </div>
        <Destinations iconOnly={iconOnly} />
        <TypeSection />
        {!iconOnly && <FavoritesSection />}
        {!iconOnly && <RecentSection />}
      </div>
      <div className="relative mt-1 flex flex-col short:sticky short:-bottom-2 short:mt-auto short:-mb-2 short:bg-sidebar short:pb-2">
        {/* It comes after the start, and must not move the rest. The rows above fade out towards it. */}
        <div className="absolute inset-x-0 bottom-full bg-sidebar before:pointer-events-none before:absolute before:inset-x-0 before:bottom-full before:h-4 before:bg-linear-to-t before:from-sidebar">
          <WhatsNew />
        </div>
        <SidebarUserMenu iconOnly={iconOnly} />
      </div>
    </div>
  )
}

/**
 * The sheet's module comes by a dynamic import. The second function is a hook that reads from the
 * store whether the sheet is open, so it has to follow the rules of hooks.
 */
const SidebarSheet = lazyWhenOpened(
  async () => (await import("./SidebarSheet.tsx")).SidebarSheet,
  () => useStateStore(sidebarSheetStore, ({ open }) => open),
)

/**
 * The effect depends on the full address, so a change in the query alone closes the sheet as well.
 * It also runs on mount: a sheet left open before the window became wide is closed when the window
 * gets narrow again. The content has its full width here, whatever the icon mode says.
 */
const PhoneSidebar = () => {
  const href = useLocationHref()
  // Closes the sheet when the page changes, also by the browser's back button.
  useEffect(closeSidebarSheet, [href])
  return (
    <SidebarSheet>
      <div className="safe-area safe-foot flex min-h-0 flex-1 flex-col bg-sidebar">
        <Content iconOnly={false} onPhone />
      </div>
    </SidebarSheet>
  )
}

/**
 * In zen mode the column stays mounted but is inert, so that neither the pointer nor the Tab key
 * reaches it. The thin strip on its edge toggles the width by a click. It is kept out of the Tab
 * order, since the shortcut does the same.
 */
const WideSidebar = () => {
  const iconOnly = useIconMode()
  const isCovered = useStateStore(zenStore, ({ on }) => on)
  return (
    <aside
      inert={isCovered}
      aria-label={translate("appSidebar.sidebar")}
      data-slot="sidebar"
      data-state={iconOnly ? "collapsed" : "expanded"}
      className={classNames(
        "safe-foot relative flex flex-none flex-col",
        iconOnly ? "w-12" : "w-64",
      )}
    >
      <Content iconOnly={iconOnly} onPhone={false} />
      <button
        type="button"
        tabIndex={-1}
        aria-label={translate("components.toggleSidebar")}
        title={translate("components.toggleSidebar")}
        onClick={toggleSidebar}
        className="absolute inset-y-0 -end-1 z-10 w-2 touch:w-4 after:absolute after:inset-y-3 after:end-[3px] after:w-0.5 after:rounded-full after:transition-colors hover:after:bg-ring/60"
      />
    </aside>
  )
}

/**
 * The toggling is set up above the choice between the two forms, so the shortcut keeps working
 * when the window crosses the phone width. The host of the settings dialog stands outside both for
 * the same reason: swapping them doesn't unmount it.
 */
export const AppSidebar = () => {
  useSidebarToggling()
  const isPhone = useIsPhoneWidth()
  return (
    <>
      <SettingsDialogHost />
      {isPhone ? <PhoneSidebar /> : <WideSidebar />}
    </>
  )
}
