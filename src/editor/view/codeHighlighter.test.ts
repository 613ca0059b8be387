/*
 * Checks that colouring code and cutting it into lines lose none of its text. The loaded grammars
 * are kept in module state, so the first test must run before anything else loads them.
 */
import { expect, test } from "vitest"
import { codeLanguages } from "#model/blocks/codeLanguages.ts"
import {
  highlightTokens,
  loadHighlighter,
  onHighlighterLoaded,
  splitCodeLines,
} from "./codeHighlighter.ts"

test("code is plain until the grammars are there, then every language has its colours", async () => {
  const code = "/* a\n<b> */ SELECT 1;"
  let isTold = false
  onHighlighterLoaded(() => {
    isTold = true
  })
  // This call already starts the load, and the await below joins the same promise.
  expect(highlightTokens(code, "css")).toBeNull()
  await loadHighlighter()
  expect(isTold).toBe(true)
  for (const { id, grammar } of codeLanguages) {
    const tokens = highlightTokens(code, id)
    expect(tokens?.map(({ text }) => text).join("") ?? null, id).toBe(grammar ? code : null)
  }
  expect(highlightTokens("let a", "ts")?.[0]).toEqual({ text: "let", className: "hljs-keyword" })
})

test("tokens are cut into lines, with or without colours", () => {
  const tokens = [{ text: "a\n\nb", className: "x" }, { text: "c\n" }]
  // The last newline of a text leaves an empty line at the end.
  expect(splitCodeLines("a\n\nbc\n", tokens)).toEqual([
    [{ text: "a", className: "x" }],
    [],
    [{ text: "b", className: "x" }, { text: "c" }],
    [],
  ])
  expect(splitCodeLines("a\n", null)).toEqual([[{ text: "a" }], []])
})
