/*
 * Connects image rows to their lazily loaded component and to pictureHeight for their height.
 */
import { lazyPart } from "../lazyPart.tsx"
import type { RowKind } from "../rowKind.ts"
import { pictureHeight } from "./pictureSize.ts"

export const image: RowKind = {
  inside: lazyPart(async () => (await import("./ImageBlock.tsx")).ImageBlock),
  height: ({ props }, column) => pictureHeight(props, column),
}
