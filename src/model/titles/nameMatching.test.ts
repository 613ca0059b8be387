/*
 * Checks how typed text finds names and in which order. One shared list of notes, each older than
 * the one before, serves the table of queries; a second list mixes notes with open and ticked
 * tasks. The last table covers the stricter match at the beginning of words.
 */
import { expect, test } from "vitest"
import { classIds } from "../objects/builtinClasses.ts"
import { taskStatusProperty } from "../objects/builtinProperties.ts"
import { beginsAsTyped, rankObjectsByTitle } from "./nameMatching.ts"

const paper = "Okonkwo et al. 2012 – Gene flow in isolated populations"
const note = (title: string, lastUpdated = 0, aliases: readonly string[] = []) => ({
  id: title,
  title,
  objectClassId: classIds.concept as string,
  properties: { aliases },
  createdAt: 0,
  lastUpdated,
})
/**
 * The status is a list, as `choiceOf` reads only the first item of an array.
 */
const task = (title: string, lastUpdated: number, status: string) => ({
  ...note(title, lastUpdated),
  objectClassId: classIds.task,
  properties: { [taskStatusProperty.id]: [status] },
})
// The first ones are the newest.
const objects = [
  paper,
  "Okonkwo 2021",
  "Tomáš Dvořák",
  "Blood, red and white cells",
  "Combat 2012",
  "The bat cave",
  "Red blood cells",
  "Bat",
  "第 3 章 计划",
  "Chapter 3",
  "Ann’s “Big” day",
  "CO₂ max",
  "Muller’s plan",
  "Muller",
  "Müller",
].map((title, at) => note(title, -at, title === "Bat" ? ["Chiroptera of the north"] : []))

const titles = (found: ReturnType<typeof rankObjectsByTitle>) =>
  found.map(({ object }) => object.title)

// Closeness goes before age: "okonkwo 2" begins the title of 2021, while the newer paper merely
// has both words. For "müller" the accent puts Müller before the newer Muller.
test.each<[query: string, found: string[]]>([
  ["okonkwo 2012", [paper]],
  ["2012 oko", [paper]],
  ["okonkwo 2", ["Okonkwo 2021", paper]],
  ["dvorak tomas", ["Tomáš Dvořák"]],
  ["DVOŘ tom", ["Tomáš Dvořák"]],
  ["red blood", ["Red blood cells", "Blood, red and white cells"]],
  ['"red blood" cells', ["Red blood cells"]],
  ['"red blo', ["Red blood cells"]],
  ["bat", ["Bat", "Combat 2012", "The bat cave"]],
  ["3 chap", ["Chapter 3"]],
  ["计划 第3章", ["第 3 章 计划"]],
  ["north chiro", ["Bat"]],
  ['"big" ann\'s', ["Ann’s “Big” day"]],
  ["muller", ["Muller", "Müller", "Muller’s plan"]],
  ["müller", ["Müller", "Muller", "Muller’s plan"]],
  ["CO2 max", ["CO₂ max"]],
  ["okonkwo 2013", []],
])("%j finds %j", (query, found) => {
  expect(titles(rankObjectsByTitle(objects, query))).toEqual(found)
})

test("what is called so comes first, and ticked tasks come last among equals", () => {
  const found = rankObjectsByTitle(
    [
      task("Baker’s bill", 9, "done"),
      note("Mary Baker", 8),
      note("Flour", 7, ["Bakers"]),
      task("Baker: send the bill", 6, "doing"),
      note("Bakery", 5),
      task("Baker", 4, "done"),
      note("Baker", 3),
    ],
    "baker",
  )
  // Rank is closeness times two, plus one for a closed task. Names that begin with "baker" get 4,
  // Baker’s bill 5 and Mary Baker 6. Flour also has 4, but matches by an alias, so it follows
  // Bakery although it is newer.
  expect(titles(found)).toEqual([
    "Baker",
    "Baker",
    "Baker: send the bill",
    "Bakery",
    "Flour",
    "Baker’s bill",
    "Mary Baker",
  ])
  // Both first titles are equal, so the class shows that the note precedes the newer, ticked task.
  expect(found[0]!.object.objectClassId).toBe(classIds.concept)
})

// "kyo" begins a word after the slash, but lies inside Tokyo.
test.each([
  ["Ada Lovelace", "love", true],
  ["Ada Lovelace", "ove", false],
  ["Places/Kyoto", "kyo", true],
  ["Tokyo", "kyo", false],
  ["Chapter 3", "chapter3", true],
  ["王小明", "小明", true],
  ["Tomáš Dvořák", "dvor", true],
  ["Ann’s day", "ann's", true],
])("a word of %s begins with %s: %s", (name, typed, begins) => {
  expect(beginsAsTyped([name], typed)).toBe(begins)
})
