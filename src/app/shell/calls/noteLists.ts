/** The lists that a shell draws: notes, favourites, recent notes, tags and classes. */
import { tagUsage, tagUsageSummary } from "#collections/tags/tagUsage.ts"
import { recentIds, recentVisitsStore } from "#core/navigation/notes/recentVisits.ts"
import { liveObjectsOf } from "#data/objects/findObjects.ts"
import { dataStore } from "#data/store/dataStore.ts"
import { classIds, pinnedClasses } from "#model/objects/builtinClasses.ts"
import { isLive, type ObjectRecord } from "#model/objects/objectRecord.ts"
import { tagsOf } from "#model/objects/propertyValues.ts"
import { outlineStore } from "#model/store/outlineStore.ts"
import { compareTitlesZh } from "#model/titles/titleKeys.ts"
import { countByClass, sidebarTypeOrder, sidebarTypes } from "../../frame/sidebar/typeList.ts"
import { listedNotes, newestFirst } from "../records/listedNotes.ts"
import {
  type ClassChoice,
  classChoice,
  classKind,
  type ShellObjectSummary,
  shellObjectSummary,
} from "../records/shellObjectSummary.ts"
import { type CallArguments, countArgument, textArgument } from "./callArguments.ts"

const summariesOf = (ids: readonly string[]): ShellObjectSummary[] => {
  const { objects } = outlineStore.getState()
  return ids.flatMap(id => {
    const object = objects.get(id)
    return object && isLive(object) ? [shellObjectSummary(object)] : []
  })
}

const candidates = ({ tagId, classId }: CallArguments): ObjectRecord[] => {
  const objects = [...outlineStore.getState().objects.values()]
  const tag = textArgument(tagId)
  const type = textArgument(classId)
  if (!tag && !type) return listedNotes(objects)
  const fits = (object: ObjectRecord) =>
    tag ? tagsOf(object).includes(tag) : object.objectClassId === type
  return objects.filter(object => isLive(object) && fits(object))
}

export const listNotesForShell = (args: CallArguments) => {
  const kind = textArgument(args.kind)
  const found = candidates(args)
    .filter(({ objectClassId }) => !kind || classKind(objectClassId) === kind)
    .sort(args.sort === "title" ? compareTitlesZh : newestFirst)
  const offset = countArgument(args.offset, 0)
  const rows = found.slice(offset, offset + countArgument(args.limit, 100)).map(shellObjectSummary)
  return { total: found.length, rows }
}

export const listFavorites = () => summariesOf(outlineStore.getState().favorites)

const recentCount = 50

export const listRecent = ({ mode }: CallArguments) => {
  const { objects, redirects } = outlineStore.getState()
  const { visits } = recentVisitsStore.getState()
  const ids = recentIds(
    mode === "modified" ? mode : "viewed",
    visits,
    objects,
    redirects,
    recentCount,
  )
  return summariesOf(ids)
}

export const tagCounts = async () => {
  // Without them only the notes count that have the tag as a whole.
  const { rows } = await dataStore.tagRefs().catch(() => ({ rows: [] }))
  const { objects } = outlineStore.getState()
  const usage = tagUsage(rows)
  return liveObjectsOf(classIds.tag)
    .map(({ id, title }) => ({ id, title, count: tagUsageSummary(usage, [id], objects).notes }))
    .sort((a, b) => b.count - a.count || compareTitlesZh(a, b))
}

export const typeCounts = (): (ClassChoice & { kind: string; count: number })[] => {
  const counts = countByClass(outlineStore.getState().objects)
  return sidebarTypeOrder(sidebarTypes(), counts, pinnedClasses).map(id => ({
    ...classChoice(id),
    kind: classKind(id),
    count: counts.get(id) ?? 0,
  }))
}
