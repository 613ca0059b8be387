/*
 * Renders a small picture for a stored file or a web address, or a line of text while it loads or
 * when it can't be shown.
 */
import { useState } from "react"
import { useAssetUrl } from "#data/assets/useAssetUrl.ts"
import type { BlockProps } from "#model/blocks/block.ts"
import { translate } from "#model/i18n/translate.ts"
import { httpSrc } from "#model/links/httpUrl.ts"
import { pictureSize } from "./pictureSize.ts"

interface ImageThumbnailProps {
  readonly props: BlockProps | undefined
  readonly caption: string
}

/** The small picture that a reference to an image block shows. */
export const ImageThumbnail = ({ props, caption }: ImageThumbnailProps) => {
  const asset = useAssetUrl(props?.assetId ? props : null, "image/png")
  const src = props?.assetId ? asset.src : httpSrc(props)
  // Keeps the address that failed, so a different src is tried without any reset.
  const [brokenSrc, setBrokenSrc] = useState("")
  const size = pictureSize(props)
  if (!src || src === brokenSrc) {
    // Only a stored file without an error can still be loading; a web picture without a valid
    // address is unavailable at once.
    const isLoading = !src && props?.assetId && !asset.error
    return translate(
      isLoading ? "mediaBlock.loadingImage" : "mediaBlock.imageUnavailableMissingFileOrInvalidUrl",
    )
  }
  return (
    <img
      src={src}
      alt={caption || translate("mediaBlock.image")}
      width={size?.w}
      height={size?.h}
      loading="lazy"
      className="inline-block h-auto max-h-20 w-auto max-w-40 rounded-sm object-contain align-middle"
      onError={() => setBrokenSrc(src)}
    />
  )
}
