/** What only the looks of a web page say: where its lines end, and which colours count. */

export const isBlank = (node: Node): boolean => !node.textContent?.trim()

export const isText = (node: Node): boolean => node.nodeType === 3 && !isBlank(node)

/** Links and code come coloured because they are that, not because someone wanted it so. */
const dropOwnLooks = (root: Element): void => {
  for (const element of root.querySelectorAll<HTMLElement>(
    "a[href], a[href] [style], code, code [style]",
  )) {
    element.style.removeProperty("color")
    if (element.closest("a")) element.style.removeProperty("text-decoration")
  }
}

/**
 * On whatever is copied without its surroundings, browsers write the colour that the page has there.
 * A colour that it has of its own comes behind these styles.
 */
const dropPageColor = (root: Element): void => {
  const copied = root.querySelectorAll<HTMLElement>(":scope > [style*='text-stroke-width']")
  const weights = new Map<string, number>()
  for (const element of copied) {
    const { color } = element.style
    // Links have none any more.
    if (!color) continue
    const styles = element.getAttribute("style")!
    const isOwn = styles.search(/(?:^|; ?)color:/) > styles.indexOf("text-stroke-width")
    // Where each part has its own, the page's is that of most of the text.
    const weight = isOwn ? element.textContent!.length : Number.POSITIVE_INFINITY
    weights.set(color, (weights.get(color) ?? 0) + weight)
  }
  const heaviest = [...weights.values()].reduce((a, b) => Math.max(a, b), 0)
  for (const { style } of copied) {
    if (weights.get(style.color) === heaviest) style.removeProperty("color")
  }
}

/** Word processors have text markers; on other pages colours behind words are mere looks. */
const keepMarkers = (root: Element): void => {
  const marked = root.querySelectorAll<HTMLElement>(
    "[style*='mso-highlight'], [id^='docs-internal-guid'] span[style*='background-color']",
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

/** Elements for words in a line, among them those that web pages make up, with a hyphen. */
const inlineTag =
  /^(?:a|abbr|b|button|cite|code|del|em|font|i|ins|kbd|label|mark|s|small|span|strong|sub|sup|time|u|.+-.+)$/i

const isLineByLooks = (element: HTMLElement): boolean =>
  /^(?:block|flex|flow-root|grid|list-item|table|-webkit-box)/.test(element.style.display) ||
  // What lies in a flexible box or a grid is a block of its own.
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

/** Cards, posts, lists of links and code may have their lines from their looks alone. */
const keepStyledLines = (root: Element): void => {
  const elements = root.querySelectorAll<HTMLElement>("[style*='display'], [style*='display'] > *")
  for (const element of [...elements].filter(isLineByLooks)) {
    if (!inlineTag.test(element.tagName) || element.matches("[data-math]")) continue
    // Icons, fractions and targets of links lie in the midst of sentences, but code has empty lines.
    const isInLine = element.closest("[style*='display: inline-'], [style*='position: absolute']")
    if (isBlank(element) && isInLine && !element.closest("pre")) continue
    putOnLine(element)
  }
}

/** Code editors copy lines that only look like code. A single one may be a name. */
const markCode = (root: Element): void => {
  for (const element of root.querySelectorAll<HTMLElement>(":scope > div[style*='white-space']")) {
    const { whiteSpace, fontFamily } = element.style
    if (whiteSpace !== "pre" || !/mono/i.test(fontFamily) || element.children.length < 2) continue
    for (const emptyLine of element.querySelectorAll(":scope > br")) putOnLine(emptyLine)
    const pre = element.ownerDocument.createElement("pre")
    const code = element.ownerDocument.createElement("code")
    element.replaceWith(pre)
    pre.append(code)
    code.append(...element.childNodes)
  }
}

/** Browsers give these lines of their own; the readers don't know them. */
const otherLines = "center, details, legend, main, nav"

/** Changes the elements into ones that say the same without their looks. */
export const readLooks = (root: Element): void => {
  markCode(root)
  keepMarkers(root)
  dropOwnLooks(root)
  dropPageColor(root)
  keepStyledLines(root)
  for (const element of root.querySelectorAll(otherLines)) putOnLine(element)
}
