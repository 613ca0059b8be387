import { translate } from "#model/i18n/translate.ts"
import { classLabel } from "#model/objects/classLabels.ts"
import { classDefinition } from "#model/objects/classRegistry.ts"
import type { Objects } from "#model/objects/objectGroups.ts"
import { isTag } from "#model/titles/objectNames.ts"
import { shortTitle } from "#model/titles/shortTitle.ts"
import { dayOfJournalPath, isNamedPlace, objectIdOfPath, placeNames, queryValue } from "./routes.ts"

/** The name of the place that an address leads to. Null while its note, tag or type isn't known. */
export const knownRouteTitle = (href: string, objects: Objects): string | null => {
  const objectId = objectIdOfPath(href)
  if (objectId) return objects.get(objectId)?.title ?? null
  const path = href.replace(/\?.*$/s, "")
  if (path === "/path") return queryValue(href, "p")
  const day = dayOfJournalPath(path)
  if (day) return day
  if (isNamedPlace(path)) return translate(placeNames[path])
  const tag = queryValue(href, "tag")
  if (tag) return objects.get(tag)?.title ?? null
  const classId = queryValue(href, "type")
  if (classId) return classDefinition(classId) ? classLabel(classId) : null
  return translate("appSidebar.allObjects")
}

export const routeTitle = (href: string, objects: Objects): string =>
  knownRouteTitle(href, objects) ??
  translate(objectIdOfPath(href) ? "mediaBlock.objectNotFound" : "appSidebar.allObjects")

/** The title of a page that has no name, or whose note isn't known yet. */
export const application = "morvi-os"

/** The title of the browser's window. */
export const documentTitle = (href: string, objects: Objects): string => {
  const id = objectIdOfPath(href) ?? (href.startsWith("/notes?") ? queryValue(href, "tag") : "")
  const object = objects.get(id)
  const title = object
    ? shortTitle(objects, object.title, isTag(object))
    : knownRouteTitle(href, objects)
  return title ? `${title} - ${application}` : application
}
