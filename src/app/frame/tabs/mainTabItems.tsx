/*
 * Works out how a main tab looks from its address and the notes at hand. The title is settled
 * first, as a placeholder, the route's title or a fallback, and then shortened for some addresses.
 * The class of the tab's object, if it is known, decides the icon and the description. Nothing is
 * stored, so a later call with other objects can give another result.
 */
import { Activity, Bookmark } from "lucide-react"
import type { ReactNode } from "react"
import { ClassIcon, classIconColor } from "#core/navigation/classLooks/classAppearance.tsx"
import { knownRouteTitle, routeTitle } from "#core/navigation/routes/routeTitles.ts"
import type { MainTabRecord } from "#core/navigation/tabs/mainTabs.ts"
import { classIds } from "#model/objects/builtinClasses.ts"
import { classLabel } from "#model/objects/classLabels.ts"
import type { OutlineState } from "#model/store/outlineState.ts"
import { shortTitle } from "#model/titles/shortTitle.ts"

export interface MainTabItem {
  readonly tab: MainTabRecord
  readonly title: string
  readonly fullTitle: string
  readonly description: string
  readonly icon: ReactNode
}

/** The title and icon of a tab, which aren't stored but computed from its address. */
export const mainTabItem = (
  tab: MainTabRecord,
  objects: OutlineState["objects"],
  isLoading: boolean,
): MainTabItem => {
  const { href, objectId } = tab
  // Until all notes are read, a missing note or type may still be found.
  const isAwaited = isLoading && knownRouteTitle(href, objects) === null
  // An empty route title also falls through to the fixed name, because of `||`.
  const fullTitle = isAwaited ? "…" : routeTitle(href, objects) || "morvi-os"
  const classId = objectId && objects.get(objectId)?.objectClassId
  const isPath = Boolean(objectId) || href.startsWith("/path?")
  const title = isPath ? shortTitle(objects, fullTitle, classId === classIds.tag) : fullTitle
  // No class is found when the tab has no object or the object isn't among the notes. Such a tab
  // continues below with a general icon and its full title as description.
  if (classId) {
    return {
      tab,
      title,
      fullTitle,
      description: `${fullTitle} · ${classLabel(classId)}`,
      icon: <ClassIcon classId={classId} className={classIconColor(classId)} />,
    }
  }
  const Icon = href === "/health-check" ? Activity : Bookmark
  return { tab, title, fullTitle, description: fullTitle, icon: <Icon aria-hidden /> }
}
