/*
 * Draws bookmark rows as a card that is imported on demand.
 */
import { lazyPart } from "../lazyPart.tsx"
import { plainLayout, type RowKind } from "../rowKind.ts"

export const bookmark: RowKind = {
  layout: { ...plainLayout, marker: "h-14" },
  body: lazyPart(async () => (await import("./BookmarkCard.tsx")).BookmarkCard),
  // The same for every bookmark, whatever its title or address.
  height: () => 62,
}
