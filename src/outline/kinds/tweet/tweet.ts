/*
 * Defines a row whose component is imported on demand, with a constant height.
 */
import { lazyPart } from "../lazyPart.tsx"
import type { RowKind } from "../rowKind.ts"

export const tweet: RowKind = {
  inside: lazyPart(async () => (await import("./TweetBox.tsx")).TweetBox),
  height: () => 244,
}
