import type { BlockProps } from "#model/blocks/block.ts"
import { textOf } from "#shared/lib/textOf.ts"

/** What a block of a file holds, as texts; empty for what is missing. */
export const fileProps = (props: BlockProps | undefined) => ({
  assetId: textOf(props?.assetId),
  name: textOf(props?.name),
  mime: textOf(props?.mime),
})
