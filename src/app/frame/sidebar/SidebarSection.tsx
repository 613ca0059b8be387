/*
 * Holds the building blocks of the sidebar: a section that folds, the looks of a row, a count, a
 * tooltip and a link row made from them. Whether a section is open is a stored preference, chosen
 * by its id, while icon mode overrides it for display without changing it. A link row closes the
 * sidebar sheet on a click and then either lets the router link work or hands over to its own
 * opener.
 */
import { ChevronRight } from "lucide-react"
import { type ReactNode, useId } from "react"
import { isNewTabGesture, RouteLink } from "#core/navigation/links/linkClicks.tsx"
import { setPref, usePref } from "#data/prefs/preference.ts"
import { translate } from "#model/i18n/translate.ts"
import { HintTooltip } from "#shared/controls/HintTooltip.tsx"
import { classNames } from "#shared/lib/classNames.ts"
import {
  closeSidebarSheet,
  type SidebarSectionId,
  sidebarSectionPrefs,
  useIconMode,
} from "./sidebarState.ts"

interface SidebarSectionProps {
  readonly id: SidebarSectionId
  readonly label: string
  /**
   * Stands beside the heading, outside its button, so that using it doesn't fold the section. It
   * is drawn even while the section is closed.
   */
  readonly action?: ReactNode
  readonly children: ReactNode
}

export const SidebarSection = ({ id, label, action, children }: SidebarSectionProps) => {
  const pref = sidebarSectionPrefs[id]
  const isOpen = usePref(pref)
  const iconMode = useIconMode()
  // Links the heading to its list for screen readers. The list is removed when closed, so
  // `aria-controls` is left out then instead of naming a missing element.
  const listId = useId()
  // Icon mode has no heading to unfold a section with, so the rows are shown there even if the
  // preference says closed. The preference applies again once the sidebar is wide.
  const isShown = isOpen || iconMode
  return (
    <nav aria-label={label}>
      <div className="group/head flex items-center">
        {!iconMode && (
          <button
            type="button"
            aria-expanded={isOpen}
            aria-controls={isOpen ? listId : undefined}
            aria-label={translate("appSidebar.sectionLabel", { name: label })}
            onClick={() => setPref(pref, !isOpen)}
            className="flex h-6 min-w-0 flex-1 items-center gap-1 rounded-sm px-2 text-xs font-medium text-muted-foreground transition-colors hover:text-sidebar-foreground touch:h-11"
          >
            <span className="truncate">{label}</span>
            <ChevronRight
              aria-hidden
              className={classNames(
                "size-3 transition-[rotate,opacity]",
                isOpen &&
                  "rotate-90 opacity-0 group-focus-within/head:opacity-100 group-hover/head:opacity-100",
              )}
            />
          </button>
        )}
        {action}
      </div>
      {isShown && (
        <div id={listId} className="flex flex-col">
          {children}
        </div>
      )}
    </nav>
  )
}

/** The classes of every row in the sidebar. The row of the present page has `aria-current`. */
export const sidebarRowClass = classNames(
  "relative flex h-7.5 w-full min-w-0 items-center gap-[9px] rounded-md px-2 text-start text-sidebar-foreground transition-colors touch:h-11",
  "hover:bg-sidebar-accent/55 aria-expanded:bg-sidebar-accent/55",
  "aria-[current=page]:bg-sidebar-accent aria-[current=page]:font-medium aria-[current=page]:text-sidebar-accent-foreground aria-[current=page]:shadow-selected",
  // In some themes the usual muted colour is too faint on this background.
  "aria-[current=page]:[--muted-foreground:color-mix(in_oklab,currentColor_82%,transparent)]",
)

/** Icons without a colour of their own are fainter than the text. */
export const sidebarIconClass = "opacity-70 in-aria-[current=page]:opacity-100"

export const SidebarCount = ({ children }: { readonly children: ReactNode }) => (
  <span className="ms-auto flex-none ps-2 text-xs font-normal text-muted-foreground tabular-nums">
    {children}
  </span>
)

interface SidebarHintProps {
  /** False if the row needs no tooltip. */
  readonly label: string | false | undefined
  /**
   * The shortcut shown in the tooltip. It has no effect if `label` is empty or false, because then
   * the children are returned without a tooltip.
   */
  readonly keys?: string | undefined
  readonly children: ReactNode
}

/** A tooltip beside the row, for when it shows only an icon. */
export const SidebarHint = ({ label, keys, children }: SidebarHintProps) =>
  label ? (
    <HintTooltip label={label} keys={keys} side="right">
      {children}
    </HintTooltip>
  ) : (
    children
  )

interface SidebarRowProps {
  readonly to: string
  readonly label: string
  readonly icon: ReactNode
  readonly active: boolean
  /**
   * Hides the text and the count. The label then moves to `aria-label` and the tooltip, so the
   * link keeps a name.
   */
  readonly iconOnly: boolean
  /** A number at the end of the row. */
  readonly count?: ReactNode
  /** Opens the link in its own way after a normal click. */
  readonly onOpen?: (() => void) | undefined
}

export const SidebarRow = ({
  to,
  label,
  icon,
  active,
  iconOnly,
  count,
  onOpen,
}: SidebarRowProps) => {
  const link = (
    <RouteLink
      to={to}
      aria-current={active ? "page" : undefined}
      aria-label={iconOnly ? label : undefined}
      className={classNames(sidebarRowClass, iconOnly && "justify-center")}
      onClick={event => {
        // Comes before the early return, so the sheet closes for every kind of click on the row.
        closeSidebarSheet()
        // Clicks meant for a new tab or window stay with the browser, even if the row has its own
        // opener.
        if (!onOpen || isNewTabGesture(event) || event.shiftKey) return
        // Without this the link would also navigate, in addition to what `onOpen` does.
        event.preventDefault()
        onOpen()
      }}
    >
      {icon}
      {!iconOnly && (
        <>
          <span className="truncate">{label}</span>
          {count}
        </>
      )}
    </RouteLink>
  )
  // `iconOnly && label` is false for a wide row, which makes `SidebarHint` return the link as it
  // is.
  return <SidebarHint label={iconOnly && label}>{link}</SidebarHint>
}
