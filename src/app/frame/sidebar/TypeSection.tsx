import { ChevronDown, ChevronUp } from "lucide-react"
import { useMemo } from "react"
import { ClassIcon, classIconColor } from "#core/navigation/classLooks/classAppearance.tsx"
import { useLocationHref } from "#core/navigation/routes/router.ts"
import { queryValue, searchQuery } from "#core/navigation/routes/routes.ts"
import { useStoredClasses } from "#data/objects/definitionStores.ts"
import { setPref, usePref } from "#data/prefs/preference.ts"
import { formatNumber, translate } from "#model/i18n/translate.ts"
import { pinnedClasses } from "#model/objects/builtinClasses.ts"
import { classLabel } from "#model/objects/classLabels.ts"
import { useOutlineStore } from "#model/store/useOutlineStore.ts"
import { SidebarNote, SidebarRow, SidebarSection, sidebarRowClass } from "./SidebarSection.tsx"
import { sidebarTypesMorePref, useIconMode } from "./sidebarState.ts"
import { countByClass, sidebarTypeOrder, sidebarTypes, sidebarTypesShown } from "./typeList.ts"

export const TypeSection = () => {
  const href = useLocationHref()
  const iconMode = useIconMode()
  const showsMore = usePref(sidebarTypesMorePref)
  const classes = useStoredClasses()
  const counts = useOutlineStore(({ objects }) => countByClass(objects))
  const ordered = useMemo(
    () => classes && sidebarTypeOrder(sidebarTypes(), counts, pinnedClasses),
    [classes, counts],
  )
  const current = href.startsWith("/notes?") ? queryValue(href, "type") : ""
  const { shown, hidden } = sidebarTypesShown(ordered, showsMore && !iconMode, current || null)
  return (
    <SidebarSection id="types" label={translate("appSidebar.type")}>
      {shown.map(classId => (
        <SidebarRow
          key={classId}
          to={`/notes${searchQuery({ type: classId })}`}
          label={classLabel(classId)}
          icon={<ClassIcon classId={classId} className={classIconColor(classId)} />}
          active={classId === current}
          iconOnly={iconMode}
          note={<SidebarNote>{formatNumber(counts.get(classId) ?? 0)}</SidebarNote>}
        />
      ))}
      {!iconMode && (hidden > 0 || showsMore) && (
        <button
          type="button"
          className={`${sidebarRowClass} text-muted-foreground`}
          onClick={() => setPref(sidebarTypesMorePref, !showsMore)}
        >
          {showsMore ? <ChevronUp aria-hidden /> : <ChevronDown aria-hidden />}
          {showsMore ? translate("recent.less") : translate("appSidebar.moreTypes", { n: hidden })}
        </button>
      )}
    </SidebarSection>
  )
}
