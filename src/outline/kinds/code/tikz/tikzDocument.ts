/** Turns the text of a code block into a whole TeX document, and the log of TeX into a message. */

export type TikzProblem =
  | { readonly kind: "tex"; readonly message: string }
  | { readonly kind: "nonAscii" }
  | { readonly kind: "timeout" }
  | { readonly kind: "load" }

const preambleLine = /^(?:\\usepackage|\\usetikzlibrary|\\pgfplotsset|%)/

/** The document has no class, since the engine starts with one already loaded. */
export const tikzDocument = (text: string): string => {
  const lines = text
    .split(/\r\n?|\n/)
    .map(line => line.trim())
    .filter(Boolean)
  const whole = lines.join("\n")
  if (/\\begin\s*\{document\}/.test(whole)) return `${whole}\n`
  const firstOfBody = lines.findIndex(line => !preambleLine.test(line))
  const end = firstOfBody < 0 ? lines.length : firstOfBody
  const body = lines.slice(end).join("\n")
  const drawing = /\\begin\s*\{/.test(body)
    ? body
    : `\\begin{tikzpicture}\n${body}\n\\end{tikzpicture}`
  return [...lines.slice(0, end), "\\begin{document}", drawing, "\\end{document}", ""].join("\n")
}

const longestMessage = 200

export const tikzProblemFromLog = (log: readonly string[]): TikzProblem => {
  const line = log.find(each => each.startsWith("! "))
  if (!line) return { kind: "tex", message: "" }
  if (/Unicode character|not set up for use with LaTeX|Invalid UTF-8/i.test(line)) {
    return { kind: "nonAscii" }
  }
  const message = line.slice(2).trim()
  const isLong = message.length > longestMessage
  return { kind: "tex", message: isLong ? `${message.slice(0, longestMessage)}…` : message }
}
