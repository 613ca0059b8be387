/*
 * Runs a query over the lines of a small note and compares the hits with the expected ones in
 * order, so a row of the table checks choice and ranking together. The helper makes the keys, lets
 * `find` pick lines, then sorts them by `rankOf`. Hits come back as first written, since the keys
 * have lost capitals and accents.
 */
import { expect, test } from "vitest"
import { createLineSearch, searchableText } from "./lineSearch.ts"

const found = (query: string, title: string, texts: readonly string[]) => {
  const search = createLineSearch(query)
  const lines = texts.map(text => ({ ...searchableText(text), written: text }))
  const { lines: hits, areApart } = search.find(lines, title)
  // Sorting is stable, so equal ranks keep the order of the note. Hits that stand apart all get 0
  // and aren't reordered.
  return hits
    .map(line => ({ line, rank: areApart ? 0 : search.rankOf(line) }))
    .sort((a, b) => a.rank - b.rank)
    .map(({ line }) => line.written)
}

// For "red cell", "a red cell" ranks 0, "cell, red" 2 for words not side by side, and "red cells"
// 4 for a part of a word.
test.each<[query: string, title: string, lines: string[], found: string[]]>([
  ["bat", "", ["batch", "a combat", "The bat."], ["The bat.", "batch", "a combat"]],
  [
    "red cell",
    "",
    ["cell, red", "red cells", "a red cell"],
    ["a red cell", "cell, red", "red cells"],
  ],
  ["cafe", "", ["Cafés", "café", "cafe"], ["cafe", "café", "Cafés"]],
  // Words in different lines and in the title
  ["okonkwo malaria", "", ["Met Okonkwo", "lunch", "on malaria"], ["Met Okonkwo", "on malaria"]],
  ["okonkwo malaria", "", ["Met Okonkwo", "malaria: Okonkwo"], ["malaria: Okonkwo"]],
  ["budget plan", "Budget 2026", ["a plan", "no", "planned"], ["a plan", "planned"]],
  ["预算 计划", "预算", ["今天的计划"], ["今天的计划"]],
  ["budget plan", "Budget plan", ["the budget"], []],
  ["cat log", "", ["education", "a catalog", "dialogue"], ["a catalog"]],
  ["cat log", "", ["education", "dialogue"], []],
  // Phrases
  ['"red blood cells"', "", ["cells of red blood", "red bloodcells"], []],
  ['"red blood cells"', "", ["Red blood cells!", "red blood cellsize"], ["Red blood cells!"]],
  ['"red blood" iron', "", ["iron, red blood", "red iron blood"], ["iron, red blood"]],
  ['"red blood" iron', "Iron", ["red and blood", "red blood"], ["red blood"]],
  ['"red blo', "", ["red blood", "blood red"], ["red blood"]],
  ['"的计划"', "", ["今天的计划书"], ["今天的计划书"]],
  ["", "", ["text"], []],
])("%j in the note %j with %j finds %j", (query, title, lines, expected) => {
  expect(found(query, title, lines)).toEqual(expected)
})
