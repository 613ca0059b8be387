/*
 * Draws the cover of a note from a preset, a stored asset or a plain address. A preset wins and
 * becomes a background through two CSS variables, between which the class chooses by appearance.
 * Otherwise an image is drawn once its address is known.
 */
import type { CSSProperties } from "react"
import { useAssetUrl } from "#data/assets/useAssetUrl.ts"
import { type CoverValue, coverPresets } from "#model/links/iconsAndCovers.ts"
import { classNames } from "#shared/lib/classNames.ts"

/** A background that has one value for light appearance and one for dark. */
export const schemeBackgroundClass =
  "[background:var(--light-background)] dark:[background:var(--dark-background)]"

/**
 * The cast is needed because CSSProperties has no custom properties.
 */
export const schemeBackground = (light: string, dark: string): CSSProperties =>
  ({ "--light-background": light, "--dark-background": dark }) as CSSProperties

/** The strip with the cover of a note, at the head of its card. */
export const GalleryCover = ({ cover }: { readonly cover: CoverValue }) => {
  // Hooks must run on every drawing, so other covers pass null.
  const asset = useAssetUrl("assetId" in cover ? { assetId: cover.assetId } : null, "image/png")
  // False without a preset, undefined for an unknown name: both leave the strip to the image.
  const preset = "preset" in cover && coverPresets.find(({ name }) => name === cover.preset)
  const src = "src" in cover ? cover.src : asset.src
  return (
    <div
      aria-hidden
      data-gallery-cover=""
      className={classNames("h-16 overflow-hidden bg-muted", preset && schemeBackgroundClass)}
      style={preset ? schemeBackground(preset.light, preset.dark) : undefined}
    >
      {!preset && src && (
        <img
          src={src}
          alt=""
          loading="lazy"
          draggable={false}
          className="size-full object-cover"
          style={{ objectPosition: `50% ${cover.y ?? 50}%` }}
        />
      )}
    </div>
  )
}
