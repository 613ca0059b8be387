/**
 * Finding is generous; with the field for replacing open, only exactly the typed signs are found and changed,
 * upper and lower case aside. The outlines are searched, since the page has only some of the rows.
 */
import type { FindHost } from "#core/navigation/notes/findHost.ts"
import { blockRefText, objectTitleOrMissing } from "#editor/content/linkLooks.ts"
import {
  type BlockTree,
  findPartOrder,
  normalizePart,
  type ObjectPart,
  treeKey,
} from "#model/blocks/block.ts"
import { linkLabel } from "#model/content/contentText.ts"
import { exactKey, type FindMatch, findInObject, type ReadLink } from "#model/find/findMatches.ts"
import { casedKey, plainKey } from "#model/find/searchTerms.ts"
import { hasParts } from "#model/objects/classRegistry.ts"
import { linkedObject, partPaneKey } from "#model/store/outlineState.ts"
import { type DispatchTarget, outlineStore } from "#model/store/outlineStore.ts"
import { isTag } from "#model/titles/objectNames.ts"
import { findStore } from "./findState.ts"

const { getState } = outlineStore

/** If the note is zoomed into a block, only that block is searched. */
export const zoomOf = ({
  host,
  objectId,
}: FindHost): { readonly part: ObjectPart; readonly scope: string } | null => {
  const { panes, trees } = getState()
  const shown = panes.get(host)
  const part = normalizePart(shown?.part)
  const scope = shown?.scope
  return scope && trees.get(treeKey(objectId, part))?.blocks.has(scope) ? { part, scope } : null
}

export const searchedParts = (host: FindHost): readonly ObjectPart[] => {
  const zoom = zoomOf(host)
  if (zoom) return [zoom.part]
  const classId = getState().objects.get(host.objectId)?.objectClassId
  return classId && hasParts(classId) ? findPartOrder : ["notes"]
}

const treesOf = (host: FindHost): Partial<Record<ObjectPart, BlockTree>> => {
  const { trees } = getState()
  return Object.fromEntries(
    searchedParts(host).flatMap(part => {
      const tree = trees.get(treeKey(host.objectId, part))
      return tree ? [[part, tree]] : []
    }),
  )
}

/** The text of a link as the page shows it, with the sign that it draws before tags. */
const readLink: ReadLink = ({ type, attrs }) => {
  if (type === "blockRef") return { text: blockRefText(attrs.id) }
  const object = linkedObject(getState(), attrs.id)
  const text = linkLabel(attrs) ?? objectTitleOrMissing(attrs.id)
  return object && isTag(object) ? { sign: "#", text } : { text }
}

let last: { readonly asked: readonly unknown[]; readonly matches: readonly FindMatch[] } = {
  asked: [],
  matches: [],
}

/** Returns the same list until the note or the search changes. */
export const findInNote = (host: FindHost): readonly FindMatch[] => {
  const { query, matchCase, replaceOpen } = findStore.getState()
  const zoom = zoomOf(host)
  const trees = treesOf(host)
  const { objects, refBlocks } = getState()
  const asked = [
    objects,
    refBlocks,
    query,
    matchCase,
    replaceOpen,
    zoom?.scope,
    zoom?.part,
    ...findPartOrder.map(part => trees[part]),
  ]
  if (!asked.every((value, index) => value === last.asked[index])) {
    const generousKey = matchCase ? casedKey : plainKey
    const keyOf = replaceOpen ? exactKey(matchCase) : generousKey
    last = { asked, matches: findInObject(trees, query, keyOf, zoom, readLink) }
  }
  return last.matches
}

/** The index of the current match, or -1. */
export const currentIndex = (matches: readonly FindMatch[]): number =>
  Math.min(findStore.getState().activeIndex, matches.length - 1)

/** The pane of a part of the note, which exists only while its drawer is open. */
export const paneOfPart = (host: FindHost, part: ObjectPart): string =>
  zoomOf(host) ? host.host : partPaneKey(host.host, part)

/**
 * Where to replace a match: the pane of its part, or the outline itself if the drawer is closed.
 */
export const targetOfPart = (host: FindHost, part: ObjectPart): DispatchTarget => {
  const pane = paneOfPart(host, part)
  const { objectId } = host
  return getState().panes.get(pane)?.objectId === objectId ? pane : { objectId, part }
}
