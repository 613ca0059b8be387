/*
 * Draws the sidebar row for the guide that pickWhatsNewGuide chooses from the guides store, or
 * nothing when there is none. The clock is read anew on each render and given to that choice, so
 * the minute tick alone can make the row come or go. Whether the guide was seen decides the dot
 * and the spoken label.
 */
import { Compass } from "lucide-react"
import { showGuideEntry } from "#guides/guideEntry.ts"
import { guidesStore, pickWhatsNewGuide } from "#guides/guidesStore.ts"
import { translate } from "#model/i18n/translate.ts"
import { useStateStore } from "#model/store/useOutlineStore.ts"
import { classNames } from "#shared/lib/classNames.ts"
import { useIsPhoneWidth } from "#shared/lib/usePlatform.ts"
import { useTicking } from "#shared/lib/useTicking.ts"
import { SidebarHint, sidebarIconClass, sidebarRowClass } from "./SidebarSection.tsx"
import { closeSidebarSheet, useIconMode } from "./sidebarState.ts"

/** Offers a single guide. */
export const WhatsNewItem = () => {
  // Guides appear and expire at certain times, without any other change.
  useTicking(60_000)
  const now = Date.now()
  const guide = useStateStore(guidesStore, ({ guides, states }) =>
    pickWhatsNewGuide(guides, states, now),
  )
  // Without a guide this is false, and a missing state or an empty seenAt counts as unseen.
  const isSeen = useStateStore(
    guidesStore,
    ({ states }) => guide !== null && states.get(guide.id)?.seenAt != null,
  )
  const iconOnly = useIconMode()
  const isPhone = useIsPhoneWidth()
  // This return must stay below the hooks, which React needs in the same order on each render.
  if (!guide) return null
  const { label = translate("guides.whatsNew"), tooltip } = guide.entry
  // The guide's own tooltip wins; the label serves as hint only where icon mode hides it.
  const hint = isPhone ? undefined : (tooltip ?? (iconOnly ? label : undefined))
  const row = (
    <button
      type="button"
      data-whats-new={guide.id}
      aria-label={isSeen ? label : translate("guides.whatsNewUnseen", { label })}
      className={classNames(sidebarRowClass, iconOnly && "justify-center")}
      onClick={() => {
        closeSidebarSheet()
        showGuideEntry(guide, "whatsNew")
      }}
    >
      <span className="relative flex-none">
        <Compass aria-hidden className={sidebarIconClass} />
        {!isSeen && (
          <span
            data-whats-new-dot=""
            className="absolute -end-0.5 -top-0.5 size-1.5 rounded-full bg-danger ring-2 ring-sidebar"
          />
        )}
      </span>
      {!iconOnly && <span className="truncate">{label}</span>}
    </button>
  )
  return <SidebarHint label={hint}>{row}</SidebarHint>
}
