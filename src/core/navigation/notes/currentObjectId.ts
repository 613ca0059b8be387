import { type OutlineState, resolveRedirect } from "#model/store/outlineState.ts"

/**
 * Where to find the object that an address or a tab names: it may have been merged into another. The
 * redirect can arrive before the object that it leads to; until then it leads nowhere.
 */
export const currentObjectId = (
  { objects, redirects }: Pick<OutlineState, "objects" | "redirects">,
  objectId: string,
): string => {
  const target = resolveRedirect(objectId, redirects)
  return objects.has(target) ? target : objectId
}
