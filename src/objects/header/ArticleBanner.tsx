/** Articles come with a small picture; it sits on a band in a tint of its own. */
import { useState } from "react"
import { bannerDark, bannerLight } from "#model/links/articles.ts"
import { classNames } from "#shared/lib/classNames.ts"
import { schemeBackground, schemeBackgroundClass } from "#shared/objectDisplay/schemeBackground.ts"

/**
 * The seed yields two tints, one for each colour scheme, and both go into the style, while the
 * tile below takes only the light one. The band says nothing a reader needs, so it is hidden from
 * screen readers.
 */
export const ArticleBand = ({ seed }: { readonly seed: string }) => (
  <div
    aria-hidden
    data-zevrin-band=""
    className={classNames("cover-band", schemeBackgroundClass)}
    style={schemeBackground(bannerLight(seed), bannerDark(seed))}
  />
)

export const ArticleTile = ({ src, seed }: { readonly src: string; readonly seed: string }) => {
  // Set when the picture can't be loaded. The image is then taken out, and the tinted square stays
  // in its place.
  const [failed, setFailed] = useState(false)
  return (
    <div
      aria-hidden
      data-zevrin-tile=""
      className="on-cover relative size-16 overflow-hidden rounded-xl border-3 border-background"
      style={{ background: bannerLight(seed) }}
    >
      {!failed && (
        <img
          src={src}
          alt=""
          draggable={false}
          className="size-full object-contain p-[5px]"
          onError={() => setFailed(true)}
        />
      )}
    </div>
  )
}
