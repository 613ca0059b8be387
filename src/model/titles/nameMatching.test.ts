import { expect, test } from "vitest"
import { classIds } from "../objects/builtinClasses.ts"
import { taskStatusProperty } from "../objects/builtinProperties.ts"
import { rankObjectsByTitle } from "./nameMatching.ts"

const paper = "Okonkwo et al. 2012 – Gene flow in isolated populations"
const names = [
  paper,
  "Okonkwo 2021",
  "Tomáš Dvořák",
  "Red blood cells",
  "Blood, red and white cells",
]
const more = ["Chapter 3", "第 3 章 计划", "Combat 2012", "Bat", "The bat cave", "Ann’s “Big” day"]
const objects = [...names, ...more].map((title, at) => ({
  id: title,
  title,
  objectClassId: classIds.concept,
  properties: { aliases: title === "Bat" ? ["Chiroptera of the north"] : [] },
  createdAt: 0,
  lastUpdated: -at,
}))

test.each<[query: string, found: string[]]>([
  ["okonkwo 2012", [paper]],
  ["2012 oko", [paper]],
  ["gene okonkwo", [paper]],
  ["okonkwo 2", ["Okonkwo 2021", paper]],
  ["dvorak tomas", ["Tomáš Dvořák"]],
  ["DVOŘ tom", ["Tomáš Dvořák"]],
  ["red blood", ["Red blood cells", "Blood, red and white cells"]],
  ['"red blood cells"', ["Red blood cells"]],
  ['"red blood" cells', ["Red blood cells"]],
  ['"red blo', ["Red blood cells"]],
  ["bat", ["Bat", "The bat cave", "Combat 2012"]],
  ["cave bat", ["The bat cave"]],
  ["2012 bat", ["Combat 2012"]],
  ["3 chap", ["Chapter 3"]],
  ["计划 第3章", ["第 3 章 计划"]],
  ["north chiro", ["Bat"]],
  ['"big" ann\'s', ["Ann’s “Big” day"]],
  ["okonkwo 2013", []],
])("%j finds %j", (query, found) => {
  expect(rankObjectsByTitle(objects, query).map(({ object }) => object.title)).toEqual(found)
})

test("a name comes before what only mentions it, and ticked tasks come last", () => {
  const named = (title: string, objectClassId: string = classIds.concept, done = false) => ({
    id: title,
    title,
    objectClassId,
    properties: done ? { [taskStatusProperty.id]: ["done"] } : {},
    createdAt: 0,
    lastUpdated: 0,
  })
  const titles = [
    named("Baker’s bill", classIds.task, true),
    named("Studebaker"),
    named("Baker: send the bill", classIds.task),
    named("Bakery"),
    named("Mary Baker"),
    named("People/Baker"),
    named("Baker"),
  ]
  const found = (query: string) =>
    rankObjectsByTitle(titles, query).map(({ object }) => object.title)
  expect(found("baker")).toEqual([
    "Baker",
    "People/Baker",
    "Mary Baker",
    "Baker: send the bill",
    "Bakery",
    "Studebaker",
    "Baker’s bill",
  ])
  titles.push(named("Old bakers", classIds.tag))
  expect([found("#baker")[0], found("＃baker").length]).toEqual(["Old bakers", titles.length])
  expect(found("ba").slice(0, 2)).toEqual(["Bakery", "Baker"])
})
