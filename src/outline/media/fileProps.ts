import type { BlockProps } from "#model/blocks/block.ts"

const textOf = (value: unknown): string => (typeof value === "string" ? value : "")

/** What a block of a file holds, as texts; empty for what is missing. */
export const fileProps = (props: BlockProps | undefined) => ({
  assetId: textOf(props?.assetId),
  name: textOf(props?.name),
  mime: textOf(props?.mime),
})
