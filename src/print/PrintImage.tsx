import type { CSSProperties } from "react"
import type { BlockProps } from "#model/blocks/block.ts"
import { httpSrc } from "#model/links/httpUrl.ts"
import { displayWidthOf } from "#model/links/mediaFiles.ts"
import { usePrintContext } from "./printContext.ts"

interface PrintImageProps {
  readonly props: BlockProps | undefined
  readonly alt: string
  readonly className?: string
  readonly style?: CSSProperties
}

/** A picture of the notes or of the web; nothing where it couldn't be read. */
export const PrintImage = ({ props, alt, ...look }: PrintImageProps) => {
  const { assets } = usePrintContext()
  const src = props?.assetId ? assets.get(String(props.assetId)) : httpSrc(props)
  return src ? <img src={src} alt={alt} width={displayWidthOf(props)} {...look} /> : null
}
