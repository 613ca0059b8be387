type MathPiece =
  | { readonly text: string }
  | {
      readonly tex: string
      /** Written between double dollar signs. */
      readonly display: boolean
      /** How many characters of the text it stands for, with the dollar signs. */
      readonly rawLength: number
    }

/** The offset after the closing dollar signs; -1 when there are none. */
const formulaEnd = (text: string, from: number, fence: string): number => {
  for (let at = from; at < text.length; at++) {
    if (text[at] === "\\") at++
    else if (fence === "$" && text[at] === "\n") return -1
    else if (text.startsWith(fence, at)) return at + fence.length
  }
  return -1
}

export const formulaAt = (text: string, at: number) => {
  const fence = text[at + 1] === "$" ? "$$" : "$"
  const end = formulaEnd(text, at + fence.length, fence)
  const tex = text.slice(at + fence.length, end - fence.length)
  if (end < 0 || !tex.trim()) return null
  const display = fence === "$$"
  // Two prices in one sentence are no formula.
  const isMoney = /^\s/.test(tex) || /\s/.test(tex.at(-1)!) || /\d/.test(text[end] ?? "")
  return !display && isMoney ? null : { tex: tex.trim(), display, rawLength: end - at }
}

/** Cuts the formulas out of a text. The pieces cover all of it, in order. */
export const splitMath = (text: string): MathPiece[] => {
  const pieces: MathPiece[] = []
  let plainFrom = 0
  let at = text.indexOf("$")
  while (at >= 0) {
    const isEscaped = at > plainFrom && text[at - 1] === "\\"
    const formula = isEscaped ? null : formulaAt(text, at)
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

/** Between the dollar signs of two prices or variables; formulas have indices "**" and quotes "``". */
const neverInFormula = /\[\[|\]\(\w+:|(?<![*^])\*\*(?!\**\})|(?<![\\`])`(?!`[^`$]*'')/
/** As our own writer leaves a text; in any other formula every sign counts. */
const isEscaped = /^(?:[^\\*`~]|\\[\\*`~])*$/

/** The text that a formula in Markdown stands for; null when it can't be one. */
export const readFormula = (source: string): string | null => {
  if (neverInFormula.test(source)) return null
  return isEscaped.test(source) ? source.replace(/\\([\\*`~])/g, "$1") : source
}

/** How a formula ends that begins with the bracket. */
const closing: Readonly<Record<string, string>> = { "(": ")", "[": "]" }

/** Only pages and chats write them like this; elsewhere they are groups of a pattern or a command. */
const isGroup = (before: string, tex: string): boolean =>
  /[\w^/'".]\*?$/.test(before) || /(?:^|\s)-[a-z]{4,}(?:\s|$)/.test(tex)

/** In Markdown, a bracket of the text may have a backslash, too, as in "see \[1\]". */
const isTex = (source: string): boolean =>
  /^\s.*\s$/s.test(source) || /[\\^_=]/.test(source.replace(/\\[^a-z]/gi, ""))

/** A formula between `\(` and `\)` or `\[` and `\]`, written as here; null when none begins. */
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

/** The text with such formulas written as here. */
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
