type MathPiece =
  | { readonly text: string }
  | {
      readonly tex: string
      /** Whether the formula stands between double dollar signs. */
      readonly display: boolean
      /** The length of the formula in the text, with its dollar signs. */
      readonly rawLength: number
    }

/** The offset of the closing dollar signs, or of the end of what was searched for them. */
const findFence = (text: string, from: number, fence: string) => {
  let at = from
  for (; at < text.length; at++) {
    if (text[at] === "\\") at++
    else if (fence === "$" && text[at] === "\n") break
    else if (text.startsWith(fence, at)) return { at, isFound: true }
  }
  return { at, isFound: false }
}

/**
 * The parts of a text in which no formula ends, by the dollar signs that would end it. Otherwise a thousand
 * formulas without an end would each be read to the end of the text.
 */
export type OpenFormulas = Map<string, { readonly from: number; readonly to: number }>

export const formulaAt = (text: string, at: number, open: OpenFormulas = new Map()) => {
  const fence = text[at + 1] === "$" ? "$$" : "$"
  const known = open.get(fence)
  if (known && at >= known.from && at < known.to) return null
  const found = findFence(text, at + fence.length, fence)
  if (!found.isFound) {
    open.set(fence, { from: at, to: found.at })
    return null
  }
  const end = found.at + fence.length
  const tex = text.slice(at + fence.length, end - fence.length)
  if (!tex.trim()) return null
  const display = fence === "$$"
  // A dollar sign next to a blank or before a digit belongs to a price.
  const isMoney = /^\s/.test(tex) || /\s/.test(tex.at(-1)!) || /\d/.test(text[end] ?? "")
  return !display && isMoney ? null : { tex: tex.trim(), display, rawLength: end - at }
}

/** Splits a text into formulas and the text between them. The pieces cover all of the text. */
export const splitMath = (text: string): MathPiece[] => {
  const pieces: MathPiece[] = []
  const open: OpenFormulas = new Map()
  let plainFrom = 0
  let at = text.indexOf("$")
  while (at >= 0) {
    const isEscaped = at > plainFrom && text[at - 1] === "\\"
    const formula = isEscaped ? null : formulaAt(text, at, open)
    if (formula) {
      if (at > plainFrom) pieces.push({ text: text.slice(plainFrom, at) })
      pieces.push(formula)
      plainFrom = at + formula.rawLength
    }
    at = text.indexOf("$", formula ? plainFrom : at + 1)
  }
  if (plainFrom < text.length || !pieces.length) pieces.push({ text: text.slice(plainFrom) })
  return pieces
}

/**
 * Signs that stand in text between two prices or variables, but never in a formula. Formulas do have
 * indices such as "^**" and quotes such as "``a''".
 */
const neverInFormula = /\[\[|\]\(\w+:|(?<![*^])\*\*(?!\**\})|(?<![\\`])`(?!`[^`$]*'')/
/**
 * A formula in which every sign of Markdown is escaped, as our own writer leaves it. In any other formula
 * a backslash belongs to TeX.
 */
const isEscaped = /^(?:[^\\*`~]|\\[\\*`~])*$/

/** The formula in a piece of Markdown, without its escapes, or null if the piece can't be a formula. */
export const readFormula = (source: string): string | null => {
  if (neverInFormula.test(source)) return null
  return isEscaped.test(source) ? source.replace(/\\([\\*`~])/g, "$1") : source
}

/** The closing bracket of formulas in `\(…\)` and `\[…\]`. */
const closing: Readonly<Record<string, string>> = { "(": ")", "[": "]" }

/** Whether `\(` begins a group of a pattern or a command, and not a formula. */
const isGroup = (before: string, tex: string): boolean =>
  /[\w^/'".]\*?$/.test(before) || /(?:^|\s)-[a-z]{4,}(?:\s|$)/.test(tex)

/** Whether `\[…\]` holds a formula. It can also be an escaped bracket of the text, as in "see \[1\]". */
const isTex = (source: string): boolean =>
  /^\s.*\s$/s.test(source) || /[\\^_=]/.test(source.replace(/\\[^a-z]/gi, ""))

/** Reads a formula between `\(` and `\)` or `\[` and `\]` and writes it with dollar signs, or null. */
export const bracketFormulaAt = (text: string, at: number) => {
  const bracket = text[at + 1] ?? ""
  const close = closing[bracket]
  if (text[at] !== "\\" || !close) return null
  let end = text.indexOf("\\", at + 2)
  while (end >= 0 && !/[()[\]]/.test(text[end + 1] ?? "")) end = text.indexOf("\\", end + 2)
  const source = text.slice(at + 2, end)
  const tex = source.trim()
  if (end < 0 || text[end + 1] !== close || !tex) return null
  const length = end + 2 - at
  if (bracket === "[") return isTex(source) ? { formula: `$$${tex}$$`, length } : null
  const isOther = /\n|(?<!\\)\$/.test(tex) || isGroup(text.slice(Math.max(0, at - 2), at), tex)
  return isOther ? null : { formula: `$${tex}$`, length }
}

/** The text with all formulas in brackets written with dollar signs. */
export const rewriteFormulas = (text: string): string => {
  let rewritten = ""
  let from = 0
  for (let at = text.indexOf("\\"); at >= 0; at = text.indexOf("\\", at)) {
    const found = bracketFormulaAt(text, at)
    if (found) rewritten += text.slice(from, at) + found.formula
    at += found?.length ?? 2
    if (found) from = at
  }
  return rewritten + text.slice(from)
}
