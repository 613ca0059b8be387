/*
 * Checks that an edit through a remembered spot is refused once another link has taken that place,
 * and goes through while the link is still there. Links of both kinds are written to one block in
 * the store and read back from it.
 */
import { expect, test } from "vitest"
import { treeFromSpecs } from "#model/blocks/blockSpecs.ts"
import type { InlineContent } from "#model/content/inlineContent.ts"
import { outlineStore, setTree } from "#model/store/outlineStore.ts"
import { editLinkRun, editWikiLink } from "./editLinks.ts"

const link = (text: string) =>
  ({
    type: "text",
    text,
    marks: [{ type: "link", attrs: { href: `https://${text}.example` } }],
  }) as const
const note = (id: string) => ({ type: "wikiLink", attrs: { id } }) as const

test("a card that is open changes no link but its own", () => {
  const write = (...content: InlineContent) =>
    setTree("note", treeFromSpecs([{ id: "block", content }], 0))
  const written = () => outlineStore.getState().trees.get("note")!.blocks.get("block")!.content
  // Index 0 fits both links because each kind is counted separately.
  const spot = { blockId: "block", objectId: "note", part: "notes", index: 0 } as const
  const ofLink = { ...spot, target: "https://own.example" }
  const ofNote = { ...spot, target: "own" }

  // Another device has put links before this one.
  write(link("other"), note("other"), link("own"), note("own"))
  // Index 0 now finds the "other" link of each kind, whose target doesn't match, so both edits
  // must return false.
  const before = written()
  expect(editLinkRun(ofLink, "new", null)).toBe(false)
  expect(editWikiLink(ofNote, { label: "new" })).toBe(false)
  expect(written()).toEqual(before)

  write(link("own"), note("own"))
  expect(editLinkRun(ofLink, "new", null)).toBe(true)
  expect(editWikiLink(ofNote, { label: "mine" })).toBe(true)
  expect(written()).toEqual([
    { type: "text", text: "new" },
    { type: "wikiLink", attrs: { id: "own", label: "mine" } },
  ])
})
