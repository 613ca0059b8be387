/*
 * Shows one picture in a zoom dialog and measures it first if the caller doesn't know its size.
 * The size from the caller goes before the measured one.
 */
import { type ReactNode, useEffect, useState } from "react"
import { translate } from "#model/i18n/translate.ts"
import { ZoomDialog } from "../../media/ZoomDialog.tsx"
import type { Size } from "../../media/zoomView.ts"

interface ImagePreviewProps {
  readonly src: string
  readonly alt: string
  readonly title: string
  /** The size of the picture, where it is stored. */
  readonly known: Size | null
  readonly info: ReactNode
  readonly tools: ReactNode
  readonly onClose: () => void
}

/** One picture, as large as the window. */
export const ImagePreview = ({ src, alt, known, ...dialog }: ImagePreviewProps) => {
  const [measured, setMeasured] = useState<Size | null>(null)
  const isKnown = known !== null
  useEffect(() => {
    // With a known size no second image element is needed.
    if (isKnown) return
    const picture = new Image()
    picture.onload = () => setMeasured({ w: picture.naturalWidth, h: picture.naturalHeight })
    picture.src = src
    // Detaches the handler, so that a slow load of an earlier src can't overwrite the size of the
    // current one.
    return () => {
      picture.onload = null
    }
  }, [src, isKnown])
  return (
    <ZoomDialog
      {...dialog}
      size={known ?? measured}
      upscale={false}
      render={style => <img src={src} alt={alt} draggable={false} style={style} />}
      placeholder={<p className="media-notice">{translate("mediaBlock.loadingImage")}</p>}
    />
  )
}
