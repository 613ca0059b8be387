import { ChevronRight } from "lucide-react"
import { type ReactNode, useId } from "react"
import { setPref } from "#data/prefs/preference.ts"
import { usePref } from "#data/prefs/usePref.ts"
import { translate } from "#model/i18n/translate.ts"
import { keepFocus } from "#shared/controls/keepFocus.ts"
import { classNames } from "#shared/lib/classNames.ts"
import { type SidebarSectionId, sidebarSectionPrefs, useIconMode } from "./sidebarState.ts"

interface SidebarSectionProps {
  readonly id: SidebarSectionId
  readonly label: string
  readonly action?: ReactNode
  readonly children: ReactNode
}

export const SidebarSection = ({ id, label, action, children }: SidebarSectionProps) => {
  const pref = sidebarSectionPrefs[id]
  const isOpen = usePref(pref)
  const iconMode = useIconMode()
  const listId = useId()
  const isShown = isOpen || iconMode
  return (
    <nav aria-label={label}>
      <div className={classNames("group/head flex items-center", !iconMode && "pb-px")}>
        {!iconMode && (
          <button
            type="button"
            aria-expanded={isOpen}
            aria-controls={isOpen ? listId : undefined}
            aria-label={translate("appSidebar.sectionLabel", { name: label })}
            onMouseDown={keepFocus}
            onClick={() => setPref(pref, !isOpen)}
            className="flex h-6.5 min-w-0 flex-1 items-center gap-1 rounded-sm px-2 text-xs font-medium text-muted-foreground transition-colors hover:text-sidebar-foreground touch:h-11"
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
        <div id={listId} className="flex flex-col gap-px">
          {children}
        </div>
      )}
    </nav>
  )
}
