/*
 * Checks the steps around the TeX engine that need no engine: building the document, reading the
 * log, and renaming ids in the finished SVG.
 */
import { expect, test } from "vitest"
import { tikzDocument, tikzProblemFromLog } from "./tikzDocument.ts"
import { scopeSvgIds } from "./tikzEngine.ts"

test("what people write becomes a whole document", () => {
  const picture = (...lines: string[]) =>
    ["\\begin{tikzpicture}", ...lines, "\\end{tikzpicture}"].join("\n")
  const document = (body: string) => `\\begin{document}\n${body}\n\\end{document}\n`
  // Leading preamble lines and comments stay before the document, while a comment after the first
  // drawing line stays in the body. Text with an environment of its own isn't wrapped in a second
  // picture.
  const cases = [
    [
      "\\usetikzlibrary{arrows}\r\n\r\n  \\draw (0,0) -- (1,1);",
      `\\usetikzlibrary{arrows}\n${document(picture("\\draw (0,0) -- (1,1);"))}`,
    ],
    ["% a\n\\draw;\n% b", `% a\n${document(picture("\\draw;", "% b"))}`],
    ["\\begin {tikzcd}\nA\n\\end{tikzcd}", document("\\begin {tikzcd}\nA\n\\end{tikzcd}")],
    ["\\begin{document}\n x\n\\end{document}", document("x")],
  ]
  for (const [text, expected] of cases) expect(tikzDocument(text!)).toBe(expected)
})

test("the first thing that TeX complains of is the problem", () => {
  // One character over the limit of 200, so the message is cut to 200 and gets an ellipsis.
  const long = "x".repeat(201)
  const cases = [
    [["(input.tex", "! Undefined control sequence.", "! Later"], "Undefined control sequence."],
    [[`! ${long}`], `${long.slice(1)}…`],
    [["no complaint"], ""],
  ] as const
  for (const [log, message] of cases) {
    expect(tikzProblemFromLog(log)).toEqual({ kind: "tex", message })
  }
  const unicode = ["! LaTeX Error: Unicode character 中 (U+4E2D) not set up for use with LaTeX."]
  expect(tikzProblemFromLog(unicode)).toEqual({ kind: "nonAscii" })
})

test("drawings on one page share no ids, and references follow theirs", () => {
  const svg =
    '<svg><g id="pgf1"/><g id="pgf12"/><path fill="url(#pgf12)"/><use href="#pgf1"/></svg>'
  const scoped = scopeSvgIds(svg)
  const [, prefix] = /id="(pgf[0-9a-z]+-)1"/.exec(scoped)!
  // Replacing each "pgf" by the prefix found must give the same text, which shows that pgf12
  // wasn't mistaken for pgf1.
  expect(scoped).toBe(svg.replaceAll("pgf", prefix!))
  // The prefix comes from a hash of the markup, so a changed drawing gets another one.
  expect(scopeSvgIds(svg.replace("<g", "<a"))).not.toContain(prefix)
})
