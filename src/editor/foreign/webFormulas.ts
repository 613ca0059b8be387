import { rewriteFormulas } from "#exchange/markdown/formulas.ts"

/** Turns formulas of web pages back into TeX. Browsers copy their signs, often twice, or a picture. */

const functionName =
  /^(?:arc(?:cos|sin|tan)|arg|cosh?|cot|csc|deg|det|dim|exp|gcd|inf|ker|lim|ln|log|max|min|Pr|sec|sinh?|sup|tanh?)$/

const accents: Readonly<Record<string, string>> = {
  "¯": "\\bar",
  ˉ: "\\bar",
  "‾": "\\overline",
  "^": "\\hat",
  "~": "\\tilde",
  "→": "\\vec",
  "⃗": "\\vec",
  "˙": "\\dot",
  "¨": "\\ddot",
}

const alphabets: Readonly<Record<string, string>> = {
  "double-struck": "\\mathbb",
  bold: "\\mathbf",
  script: "\\mathcal",
  fraktur: "\\mathfrak",
}

/** The text without invisible signs, such as the one between a function and its argument. */
const textOf = (element: Element): string =>
  (element.textContent ?? "").replace(/[\u2061-\u2064]/g, "").trim()

const escaped = (text: string): string =>
  text
    .replace(/\\/g, "\\backslash ")
    .replace(/[{}%&#$_]/g, "\\$&")
    .replaceAll("∥", "\\|")

const nameToTex = (element: Element): string => {
  const text = textOf(element)
  const alphabet = alphabets[element.getAttribute("mathvariant") ?? ""]
  if (alphabet) return `${alphabet}{${escaped(text)}}`
  if (functionName.test(text)) return `\\${text} `
  return [...text].length > 1 ? `\\mathrm{${escaped(text)}}` : escaped(text)
}

/** An index belongs to the whole base, so a longer base needs braces. */
const baseOf = (tex = ""): string => (/^(?:.|\\[a-z]+ ?)$/iu.test(tex) ? tex : `{${tex}}`)

const writers: Readonly<Record<string, (parts: readonly string[]) => string>> = {
  mfrac: ([above, below]) => `\\frac{${above}}{${below}}`,
  msqrt: parts => `\\sqrt{${parts.join("")}}`,
  mroot: ([base, index]) => `\\sqrt[${index}]{${base}}`,
  msub: ([base, below]) => `${baseOf(base)}_{${below}}`,
  munder: ([base, below]) => `${baseOf(base)}_{${below}}`,
  msup: ([base, above]) => `${baseOf(base)}^{${above}}`,
  mover: ([base, above = ""]) =>
    accents[above] ? `${accents[above]}{${base}}` : `${baseOf(base)}^{${above}}`,
  msubsup: ([base, below, above]) => `${baseOf(base)}_{${below}}^{${above}}`,
  munderover: ([base, below, above]) => `${baseOf(base)}_{${below}}^{${above}}`,
  mtr: cells => cells.join(" & "),
  mtable: rows => `\\begin{matrix}${rows.join(" \\\\ ")}\\end{matrix}`,
}

/** Writes brackets that are as high as their content. A full stop stands for a missing one. */
const fencedToTex = (open: Element, parts: readonly string[]): string | null => {
  const close = open.parentElement!.lastElementChild!
  const isFenced = [open, close].every(each => each.getAttribute("fence") === "true")
  if (!isFenced || open === close) return null
  return `\\left${parts[0] || "."}${parts.slice(1, -1).join("")}\\right${parts.at(-1) || "."}`
}

const toTex = (element: Element): string => {
  const tag = element.localName.toLowerCase()
  if (tag === "mi") return nameToTex(element)
  if (tag === "mn" || tag === "mo") return escaped(textOf(element))
  if (tag === "mtext") return `\\text{${escaped(element.textContent ?? "")}}`
  if (tag === "mspace") return " "
  // The other children repeat the formula in another language.
  const parts = [...element.children].slice(0, tag === "semantics" ? 1 : undefined).map(toTex)
  const fenced =
    tag === "mrow" && parts.length > 0 && fencedToTex(element.firstElementChild!, parts)
  return fenced || (writers[tag]?.(parts) ?? parts.join(""))
}

const sourceOf = (math: Element): string =>
  math.querySelector("annotation[encoding='application/x-tex']")?.textContent ?? toTex(math)

const put = (formula: Element, source: string, isDisplay: boolean): void => {
  const tex = source
    // In one line, a comment would end the formula.
    .replace(/(?<!\\)((?:\\\\)*)%.*/g, "$1")
    .trim()
    .replace(/^\{\\(?:display|text)style (.*)\}$/s, "$1")
    .replace(/\s+/g, " ")
    .trim()
  const fence = isDisplay ? "$$" : "$"
  if (tex) formula.replaceWith(fence + tex + fence)
}

const anyFormula = /<math\b|alt="\{\\(?:display|text)style /i

export const hasWebFormulas = (html: string): boolean => anyFormula.test(html)

/** Reads formulas that the page hasn't typeset yet. */
const restoreWritten = (root: Element): void => {
  if (!/\\[([]/.test(root.textContent)) return
  const texts = root.ownerDocument.createTreeWalker(root, 4)
  while (texts.nextNode()) {
    const { parentElement, data } = texts.currentNode as Text
    const isExact = parentElement?.closest("code, pre, [data-pm-slice], [data-copied-text]")
    if (data.includes("\\") && !isExact) (texts.currentNode as Text).data = rewriteFormulas(data)
  }
}

/** Replaces all formulas of a page by TeX between dollar signs. */
export const restoreFormulas = (root: Element): void => {
  restoreWritten(root)
  for (const math of root.querySelectorAll("math")) {
    const drawing = math.closest(".katex, .MathJax, mjx-container, .mwe-math-element") ?? math
    const display = drawing.closest(".katex-display")
    // A drawing can contain several formulas for screen readers. The first one replaces it all.
    if (!root.contains(math)) continue
    const isDisplay = display !== null || math.getAttribute("display") === "block"
    put(display ?? drawing, sourceOf(math), isDisplay)
  }
  for (const picture of root.querySelectorAll(
    "img[alt^='{\\\\displaystyle '], img[alt^='{\\\\textstyle ']",
  )) {
    put(picture, picture.getAttribute("alt")!, picture.className.includes("display"))
  }
}
