import { lazyPart } from "../lazyPart.tsx"
import type { RowKind } from "../rowKind.ts"
import { frameHeightOf } from "./frameHeight.ts"

export const webembed: RowKind = {
  inside: lazyPart(async () => (await import("./WebEmbedBlock.tsx")).WebEmbedBlock),
  height: ({ props }) => 54 + frameHeightOf(props),
  slash: ["webembed"],
}
