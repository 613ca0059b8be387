import type { ComponentType } from "react"
import type { BlockProps } from "#model/blocks/block.ts"

interface ReferencePreviewProps {
  readonly props: BlockProps | undefined
  readonly caption: string
}

/** How a reference shows an image; only its caption until the view of image blocks is registered. */
export let ReferencePreview: ComponentType<ReferencePreviewProps> = ({ caption }) => caption

export const registerReferencePreview = (view: ComponentType<ReferencePreviewProps>): void => {
  ReferencePreview = view
}
