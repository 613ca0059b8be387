/*
 * Checks which content can become a link, how titles are scored against words, and when a new note
 * is offered. Most cases call the functions with plain values; the last one fills the shared store
 * first.
 */
import { expect, test } from "vitest"
import type { InlineContent, InlineMark } from "#model/content/inlineContent.ts"
import { classIds } from "#model/objects/builtinClasses.ts"
import { newObjectRecord } from "#model/store/newObject.ts"
import { outlineStore, setObjects } from "#model/store/outlineStore.ts"
import { superLinkItems, superLinkScore, titleTokens, wikiLinkFromSelection } from "./superLink.ts"

/**
 * Without marks the property is left out, as spreading 0 adds nothing.
 */
const text = (value: string, ...marks: InlineMark[]) =>
  ({ type: "text", text: value, ...(marks.length && { marks }) }) as const

const bold = { type: "bold" } as const
const yellow = { type: "highlight", attrs: { color: "#fef08a" } } as const

// A formula between dollar signs counts as code, although it has no mark.
test.each<[string, InlineContent]>([
  ["break", [text("a"), { type: "hardBreak" }, text("b")]],
  ["link", [text("a "), { type: "wikiLink", attrs: { id: "x" } }]],
  ["url", [text("a", { type: "link", attrs: { href: "https://a.org" } })]],
  ["code", [text("a", { type: "code" })]],
  ["code", [text("so $x^2$")]],
  ["empty", [text("  ")]],
])("text with a %s can't become a link", (reason, content) => {
  expect(wikiLinkFromSelection(content, "n")).toEqual({ ok: false, reason })
})

test("the link keeps the looks that all of the text has, and names the others", () => {
  expect(wikiLinkFromSelection([text("deep ", bold, yellow), text("work", yellow)], "n")).toEqual({
    ok: true,
    node: { type: "wikiLink", attrs: { id: "n", label: "deep work" }, marks: [yellow] },
    dropped: ["bold"],
  })
})

// "Machine learning" has 15 of the 31 letters of the words, which gives 500 * 15 / 31, and its key
// adds 16. The Chinese title lies inside one long run that counts as a single word, so no word is
// shared and only its length of 4 is added to 6000. "Go" is too short to tell anything.
test.each([
  ["Deep Work", "deep  work", 10_000],
  ["Deep Work habits", "deep work", 8500],
  ["On deep work", "deep work", 8000],
  ["Plan 2024", "the plan for 2023", 0],
  ["Garden and kitchen plans", "kitchen garden", 7100],
  ["Machine learning", "an introduction to machine learning", 6016 + (500 * 15) / 31],
  ["机器学习", "我在读机器学习的书", 6004],
  ["Go", "go to the shop", 0],
  ["Something else", "nothing here", 0],
])("%s for “%s” scores %d", (title, words, score) => {
  expect(superLinkScore(titleTokens(title), titleTokens(words))).toBeCloseTo(score, 5)
})

test("a name that several notes share is not offered for a new one", () => {
  const aliases = ["Ada"]
  setObjects([
    newObjectRecord("Ada Lovelace", classIds.person, { aliases }),
    newObjectRecord("Ada (language)", classIds.concept, { aliases }),
  ])
  const kinds = (query: string) =>
    superLinkItems(outlineStore.getState().objects, query, false).map(({ kind }) => kind)
  // Exactly two rows: the shared alias finds both notes, and no row for a new one follows.
  expect(kinds("ada")).toEqual(["object", "object"])
  expect(kinds("grace")).toContain("newObject")
})
