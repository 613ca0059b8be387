/*
 * Checks the whole text that noteHead writes for one object, whose values are picked so that
 * quoting, skipping and renaming all show in a single expected head.
 */
import { expect, test } from "vitest"
import { type ClassDefinition, newCustomClass } from "#model/objects/classDefinitions.ts"
import type { PropertyDefinition } from "#model/objects/propertyKinds.ts"
import { noteHead } from "./noteHead.ts"

/**
 * The id equals the name, so the values given to noteHead can be keyed by the names that the head
 * shows.
 */
const property = (name: string, kind: PropertyDefinition["kind"], more = {}) =>
  ({ id: name, name, kind, visibility: "always", ...more }) as const

const paper: ClassDefinition = {
  ...newCustomClass("paper", "Paper", 0),
  properties: [
    ...newCustomClass("paper", "Paper", 0).properties,
    property("Authors", "object", { multiple: true }),
    property("Year", "number"),
    property("Status", "label", { options: [{ id: "s", name: "Read: twice", color: "red" }] }),
    property("URL", "url"),
    property("Motto", "text"),
    property("Owned", "checkbox"),
    property("Type", "text"),
  ],
}

test("what a note says about itself is written as other programs read it", () => {
  const titles = new Map([
    ["a", 'Roe, "Ada"'],
    ["t", "methods/meta"],
  ])
  // The tag "gone" has no title in the map, so the expected list leaves it out.
  const head = noteHead(
    "paper",
    paper,
    {
      aliases: ["#1"],
      tags: ["t", "gone"],
      Authors: ["a"],
      Year: 1999,
      Status: ["s"],
      URL: "https://doi.org/10.1/x",
      Motto: 'Say "no"\n- twice',
      Owned: false,
      Type: "2024-01-05",
    },
    id => titles.get(id),
  )
  // "Type" becomes "Type (2)" because the head's own field has taken that name. The false checkbox
  // is still written, as only empty values are skipped.
  expect(head).toBe(`---
type: Paper
tags:
  - methods/meta
aliases:
  - "#1"
Authors:
  - "[[Roe, \\"Ada\\"]]"
Year: 1999
Status: "Read: twice"
URL: https://doi.org/10.1/x
Motto: "Say \\"no\\"\\n- twice"
Owned: false
Type (2): "2024-01-05"
---

`)
})
