/** Reads what only the styles of a web page say: where lines end, and which colours were meant. */

import { keepShiftedDigits } from "#exchange/foreignNotes/shiftedDigits.ts"

export const isBlank = (node: Node): boolean => !node.textContent?.trim()

export const isText = (node: Node): boolean => node.nodeType === 3 && !isBlank(node)

/** Removes the colours of links and code, which come from the page and weren't chosen. */
const dropOwnLooks = (root: Element): void => {
  for (const element of root.querySelectorAll<HTMLElement>(
    "a[href], a[href] [style], code, code [style]",
  )) {
    element.style.removeProperty("color")
    if (element.closest("a")) element.style.removeProperty("text-decoration")
  }
}

/**
 * Removes the page's text colour, which browsers write on copied text. A colour that the text has of its
 * own stands behind the other copied styles.
 */
const dropPageColor = (root: Element): void => {
  const copied = root.querySelectorAll<HTMLElement>(":scope > [style*='text-stroke-width']")
  const weights = new Map<string, number>()
  for (const element of copied) {
    const { color } = element.style
    // The colours of links were removed before.
    if (!color) continue
    const styles = element.getAttribute("style")!
    const isOwn = styles.search(/(?:^|; ?)color:/) > styles.indexOf("text-stroke-width")
    // If each part has its own colour, that of most of the text is taken for the page's.
    const weight = isOwn ? element.textContent!.length : Number.POSITIVE_INFINITY
    weights.set(color, (weights.get(color) ?? 0) + weight)
  }
  const heaviest = [...weights.values()].reduce((a, b) => Math.max(a, b), 0)
  for (const { style } of copied) {
    if (weights.get(style.color) === heaviest) style.removeProperty("color")
  }
}

/** Keeps the background colours of word processors, which mark text. On other pages they are decoration. */
const keepMarkers = (root: Element): void => {
  const isLibreOffice = root.ownerDocument.querySelector("meta[content^='LibreOffice']") !== null
  const marked = root.querySelectorAll<HTMLElement>(
    isLibreOffice
      ? "span[style*='background']"
      : "[style*='mso-highlight'], [id^='docs-internal-guid'] span[style*='background-color']",
  )
  for (const element of marked) {
    const color = element.style.backgroundColor
    if (!color || /^(?:transparent|white|#fff(?:fff)?|rgb\(255, 255, 255\))$/.test(color)) continue
    const mark = root.ownerDocument.createElement("mark")
    mark.style.backgroundColor = color
    mark.append(...element.childNodes)
    element.append(mark)
  }
}

/** Elements that stand within a line, and those with a hyphen, which pages define themselves. */
const inlineTag =
  /^(?:a|abbr|b|button|cite|code|del|em|font|i|ins|kbd|label|mark|s|small|span|strong|sub|sup|time|u|.+-.+)$/i

const isLineByLooks = (element: HTMLElement): boolean =>
  /^(?:block|flex|flow-root|grid|list-item|table|-webkit-box)/.test(element.style.display) ||
  // Children of a flexible box or a grid are blocks.
  /^(?:flex|grid)$/.test(element.parentElement!.style.display)

export const isWords = (node: Node | null): boolean =>
  node !== null &&
  (node.nodeType === 1
    ? inlineTag.test(node.nodeName) && !isLineByLooks(node as HTMLElement)
    : isText(node))

const putOnLine = (element: Element): void => {
  const line = element.ownerDocument.createElement("div")
  element.replaceWith(line)
  line.append(element)
}

/** Gives lines to inline elements that have them only by their styles, as in cards, posts and code. */
const keepStyledLines = (root: Element): void => {
  const elements = root.querySelectorAll<HTMLElement>("[style*='display'], [style*='display'] > *")
  for (const element of [...elements].filter(isLineByLooks)) {
    if (!inlineTag.test(element.tagName) || element.matches("[data-math]")) continue
    // Without text, an icon or a part of a formula stays in its line. In code it is an empty line.
    const isInLine = element.closest("[style*='display: inline-'], [style*='position: absolute']")
    if (isBlank(element) && isInLine && !element.closest("pre")) continue
    putOnLine(element)
  }
}

/**
 * Code editors copy lines that only look like code. A single line could be just a name, and becomes text without
 * the colours of the code.
 */
const markCode = (root: Element): void => {
  for (const element of root.querySelectorAll<HTMLElement>(":scope > div[style*='white-space']")) {
    const { whiteSpace, fontFamily } = element.style
    if (whiteSpace !== "pre" || !/mono/i.test(fontFamily)) continue
    if (element.children.length < 2) {
      for (const styled of element.querySelectorAll("[style]")) styled.removeAttribute("style")
      continue
    }
    for (const emptyLine of element.querySelectorAll(":scope > br")) putOnLine(emptyLine)
    const pre = element.ownerDocument.createElement("pre")
    const code = element.ownerDocument.createElement("code")
    element.replaceWith(pre)
    pre.append(code)
    code.append(...element.childNodes)
  }
}

const shifted = "sup, sub, [style*='vertical-align']"

const keepShifted = (root: Element): void => {
  for (const element of root.querySelectorAll<HTMLElement>(shifted)) {
    const align = element.style.verticalAlign || element.localName
    const height = /^su[bp]/.exec(align)?.[0] as "sub" | "sup" | undefined
    if (height && !element.closest("pre, code")) keepShiftedDigits(element, height)
  }
}

/** Elements that browsers put on lines of their own and the readers don't know. */
const otherLines = "center, details, legend, main, nav"

/** Replaces styles that have a meaning by elements with the same meaning. */
export const readLooks = (root: Element): void => {
  markCode(root)
  keepShifted(root)
  keepMarkers(root)
  dropOwnLooks(root)
  dropPageColor(root)
  keepStyledLines(root)
  for (const element of root.querySelectorAll(otherLines)) putOnLine(element)
}
