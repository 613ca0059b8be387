import { lazyPart } from "../lazyPart.tsx"
import { plainLayout, type RowKind } from "../rowKind.ts"

export const tabs: RowKind = {
  layout: { ...plainLayout, marker: "h-9.5" },
  body: lazyPart(async () => (await import("./TabsBlock.tsx")).TabsBlock),
  // The strip with a few lines under it.
  height: () => 130,
  bullet: "grip",
  showsChildren: true,
}
