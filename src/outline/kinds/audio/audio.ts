/*
 * Draws audio rows with a player that is imported on demand.
 */
import { lazyPart } from "../lazyPart.tsx"
import type { RowKind } from "../rowKind.ts"

export const audio: RowKind = {
  inside: lazyPart(async () => (await import("./AudioBlock.tsx")).AudioBlock),
  height: () => 98,
}
