import { translate } from "#model/i18n/translate.ts"
import { classLabel } from "#model/objects/classLabels.ts"
import type { ObjectRecord } from "#model/objects/objectRecord.ts"
import { splitTitleParent } from "#model/titles/titlePaths.ts"
import { dayOfJournalPath, isNamedPlace, objectIdOfPath, placeNames, queryValue } from "./routes.ts"

type Objects = ReadonlyMap<string, ObjectRecord>

/** The name of the place that an address leads to. */
export const routeTitle = (href: string, objects: Objects): string => {
  const objectId = objectIdOfPath(href)
  if (objectId) return objects.get(objectId)?.title ?? translate("mediaBlock.objectNotFound")
  const path = href.replace(/\?.*$/s, "")
  if (path === "/path") return queryValue(href, "p")
  const day = dayOfJournalPath(path)
  if (day) return day
  if (isNamedPlace(path)) return translate(placeNames[path])
  const tag = objects.get(queryValue(href, "tag"))
  if (tag) return tag.title
  const classId = queryValue(href, "type")
  return classId ? classLabel(classId) : translate("appSidebar.allObjects")
}

/** The title of a page that has no name, or whose note isn't known yet. */
export const application = "morvi-os"

/** The title of the browser's window. */
export const documentTitle = (href: string, objects: Objects): string => {
  const id = objectIdOfPath(href) ?? (href.startsWith("/notes?") ? queryValue(href, "tag") : "")
  const object = objects.get(id)
  if (id && !object) return application
  const title = object ? splitTitleParent(object.title).leaf.trim() : routeTitle(href, objects)
  return title ? `${title} - ${application}` : application
}
