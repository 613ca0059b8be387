/*
 * Lists the note types in the sidebar with their number of notes, and holds the functions that
 * decide order and visibility. Counts are derived from the store's objects, the order from counts
 * and pinned types, and the visible part from that order, the "more" preference and the type in
 * the address. The deciding functions take their input as arguments, so they can be tested without
 * the component.
 */
import { ChevronDown, ChevronUp } from "lucide-react"
import { useMemo } from "react"
import { ClassIcon, classIconColor } from "#core/navigation/classLooks/classAppearance.tsx"
import { useLocationHref } from "#core/navigation/routes/router.ts"
import { queryValue, searchQuery } from "#core/navigation/routes/routes.ts"
import { useStoredClasses } from "#data/objects/definitionStores.ts"
import { setPref, usePref } from "#data/prefs/preference.ts"
import { formatNumber, translate } from "#model/i18n/translate.ts"
import { classesOrderedBy, pinnedClasses } from "#model/objects/builtinClasses.ts"
import { classLabel } from "#model/objects/classLabels.ts"
import { customClassIds } from "#model/objects/classRegistry.ts"
import { derivedFromObjects, liveByClass } from "#model/objects/objectGroups.ts"
import { isLive, type ObjectRecord } from "#model/objects/objectRecord.ts"
import { useOutlineStore } from "#model/store/useOutlineStore.ts"
import { SidebarCount, SidebarRow, SidebarSection, sidebarRowClass } from "./SidebarSection.tsx"
import { sidebarTypesMorePref, useIconMode } from "./sidebarState.ts"

export const TypeSection = () => {
  const href = useLocationHref()
  const iconMode = useIconMode()
  const showsMore = usePref(sidebarTypesMorePref)
  const classes = useStoredClasses()
  // The selector needs a result that stays identical while no number changes, or each change to
  // any note would draw the section again. `countByClass` provides that.
  const counts = useOutlineStore(({ objects }) => countByClass(objects))
  // `sidebarTypes()` takes no arguments, so `classes` is listed as a dependency to have the order
  // computed again when the stored classes change.
  const ordered = useMemo(
    () => classes && sidebarTypeOrder(sidebarTypes(), counts, pinnedClasses),
    [classes, counts],
  )
  const isLoading = useOutlineStore(({ saveState }) => saveState === "loading")
  // "/notes?type=x" gives "x". On any other page this is empty, so no row is marked as active.
  const current = href.startsWith("/notes?") ? queryValue(href, "type") : ""
  // Icon mode has no button for showing fewer, so the stored choice is ignored there and the short
  // list is used.
  const { shown, hidden } = sidebarTypesShown(ordered, showsMore && !iconMode, current || null)
  const section = (
    <SidebarSection id="types" label={translate("appSidebar.type")}>
      {shown.map(classId => (
        <SidebarRow
          key={classId}
          to={`/notes${searchQuery({ type: classId })}`}
          label={classLabel(classId)}
          icon={<ClassIcon classId={classId} className={classIconColor(classId)} />}
          active={classId === current}
          iconOnly={iconMode}
          count={<SidebarCount>{formatNumber(counts.get(classId) ?? 0)}</SidebarCount>}
        />
      ))}
      {!iconMode && (hidden > 0 || showsMore) && (
        <button
          type="button"
          className={`${sidebarRowClass} text-muted-foreground!`}
          onClick={() => setPref(sidebarTypesMorePref, !showsMore)}
        >
          {showsMore ? <ChevronUp aria-hidden /> : <ChevronDown aria-hidden />}
          {showsMore ? translate("recent.less") : translate("appSidebar.moreTypes", { n: hidden })}
        </button>
      )}
    </SidebarSection>
  )
  // Before all notes are read, the numbers and the order would be wrong. The rows keep their room,
  // so that those below don't move.
  return <div className={isLoading ? "invisible" : "contents"}>{section}</div>
}

// Which classes the sidebar lists, and in which order

/** How many types are shown until the user asks for more. */
const shownAtFirst = 4

export const sidebarTypes = (): readonly string[] => [
  ...classesOrderedBy("sidebar"),
  ...customClassIds(),
]

/**
 * Gives null for a missing or deleted object. Comparing it before and after a change therefore
 * notices notes that are added, deleted, restored or given another class, while an edited title
 * makes no difference.
 */
const countedClass = (object: ObjectRecord | undefined): string | null =>
  object && isLive(object) ? object.objectClassId : null

/** Returns the same map until a number changes. */
export const countByClass = derivedFromObjects(
  (objects): ReadonlyMap<string, number> =>
    new Map(Array.from(liveByClass(objects), ([classId, { size }]) => [classId, size])),
  (old, now) => countedClass(old) !== countedClass(now),
)

/** Pinned types first, then those with the most notes. */
export const sidebarTypeOrder = (
  classIds: readonly string[],
  counts: ReadonlyMap<string, number>,
  pinned: readonly string[],
): string[] => {
  const countOf = (id: string) => counts.get(id) ?? 0
  // Pinned ids keep the order of `pinned`, and those not in `classIds` are left out. The sort is
  // stable, so types with equal counts stay in the order of `classIds`.
  return [
    ...pinned.filter(id => classIds.includes(id)),
    ...classIds.filter(id => !pinned.includes(id)).toSorted((a, b) => countOf(b) - countOf(a)),
  ]
}

/** The type of the page that is open is always shown. */
export const sidebarTypesShown = (
  ordered: readonly string[],
  showsAll: boolean,
  current: string | null,
): { readonly shown: readonly string[]; readonly hidden: number } => {
  // With 10 types and the eighth one open, this shows the first 4 and the eighth, and 5 are
  // hidden. The open type keeps its place in the order, so it comes last here.
  const shown = ordered.filter((id, index) => showsAll || index < shownAtFirst || id === current)
  return { shown, hidden: ordered.length - shown.length }
}
