/** Reads the pictures of web pages. In notes each picture is a block, so it moves out of its text. */
import { translate } from "#model/i18n/translate.ts"
import { normalizeHttpUrl } from "#model/links/httpUrl.ts"
import { showToast } from "#shared/lib/toasts.ts"

/** The element that replaces a picture until it is read. It contains the caption. */
export const pictureTag = "web-picture"

/** The address of a picture. Pages that load it late have it in another attribute than `src`. */
const addressOf = (image: Element): string | null => {
  const names = ["src", "data-src", "data-original"]
  return names.map(name => normalizeHttpUrl(image.getAttribute(name))).find(Boolean) ?? null
}

/** In pixels. Smaller pictures are icons, emoji and trackers. */
const smallestSide = 50

const isSmall = (image: HTMLElement): boolean =>
  (["width", "height"] as const).some(side => {
    const written = [image.getAttribute(side), image.style[side]]
    return written.some(
      size => /^[\d.]+(?:px)?$/.test(size ?? "") && parseFloat(size!) < smallestSide,
    )
  })

/** Whether a picture can't be loaded from the web. Short data addresses are placeholders. */
const isOutOfReach = (image: Element): boolean => {
  const source = image.getAttribute("src") ?? ""
  return /^(?:file|blob|cid|webkit-fake-url):/i.test(source) || /^data:.{1000}/is.test(source)
}

/** Elements that become a block, or text in a block. They can't contain a picture. */
const texts = "a, strong, b, em, i, u, s, del, strike, mark, code, h1, h2, h3, h4, h5, h6"
const wholes = "blockquote, pre, table"

const holdsText = (element: Element): boolean => {
  // A `b` of normal weight stands around all that was copied, and a table of one cell around a whole page.
  if (element.matches("b[style*='font-weight:normal'], b[style*='font-weight: normal']"))
    return false
  return !element.matches("table") || element.querySelectorAll("td, th").length > 1
}

/** The outermost element around the picture that can't contain a block. */
const textAround = (image: Element, root: Element): Element | null => {
  let outermost: Element | null = null
  for (let around = image.parentElement; around && around !== root; ) {
    if (around.matches(`${texts}, ${wholes}`) && holdsText(around)) outermost = around
    around = around.parentElement
  }
  return outermost
}

const tellOfLostPictures = (): void => {
  showToast(translate("mediaBlock.picturesLost"), { id: "pictures-lost", duration: 8000 })
}

/** Puts an element for each picture between the texts. */
export const placePictures = (root: Element): void => {
  const lastBehind = new Map<Element, Element>()
  for (const image of root.querySelectorAll("img")) {
    if (isSmall(image)) continue
    const address = addressOf(image)
    if (!address) {
      if (isOutOfReach(image)) tellOfLostPictures()
      continue
    }
    const picture = root.ownerDocument.createElement(pictureTag)
    picture.setAttribute("src", address)
    const figure = image.closest("figure")
    const caption =
      figure?.querySelectorAll("img").length === 1 && figure.querySelector("figcaption")
    if (caption) picture.append(caption)
    const text = textAround(image, root)
    if (!text) image.replaceWith(picture)
    else if (text.matches(wholes)) {
      ;(lastBehind.get(text) ?? text).after(picture)
      lastBehind.set(text, picture)
    } else text.before(picture)
  }
}

const emoji = /^(?:\p{Extended_Pictographic}|\p{Regional_Indicator}{2}|[\d#*]\ufe0f?\u20e3)/u

/** Replaces pictures of emoji by the emoji. */
export const restoreEmoji = (root: Element): void => {
  for (const image of root.querySelectorAll("img")) {
    if (emoji.test(image.alt) && image.alt.length < 20) image.replaceWith(image.alt)
  }
}
