/*
 * Checks that `repairContent` turns damaged stored content into nodes that the editor accepts, and
 * leaves other content untouched. Each damaged case is compared with its expected repair and then
 * loaded into the schema, so a repair that looks right but breaks an editor rule fails, too.
 */
import { expect, test } from "vitest"
import { repairContent } from "#model/content/storedContent.ts"
import { contentToEditorDoc, editorSchema } from "./schema.ts"

const text = (value: string, marks?: readonly object[]) => ({
  type: "text",
  text: value,
  ...(marks && { marks }),
})
const bold = { type: "bold" }
const linkTo = (attrs: object) => ({ type: "wikiLink", attrs })

test.each<[name: string, stored: unknown, repaired: readonly object[]]>([
  ["no node at all", [null, 7, "x"], [text("7"), text("x")]],
  ["no list", "words", [text("words")]],
  ["a text that is a number", [text("a"), { type: "text", text: 3 }], [text("a"), text("3")]],
  ["a text without text", [{ type: "text" }, text("a")], [text("a")]],
  ["marks that are no list", [{ ...text("a"), marks: "bold" }], [text("a")]],
  ["a mark twice", [text("a", [bold, bold])], [text("a", [bold])]],
  ["a mark without a type", [text("a", [{}, bold])], [text("a", [bold])]],
  ["a web link without an address", [text("a", [{ type: "link" }, bold])], [text("a", [bold])]],
  ["a link without an id", [linkTo({ title: "Sun" }), { type: "wikiLink" }], [text("Sun")]],
  ["a label that is a number", [linkTo({ id: "o", label: 4 })], [linkTo({ id: "o" })]],
  ["a reference without an id", [{ type: "blockRef", attrs: null }, text("a")], [text("a")]],
])("%s is repaired and can be edited", (_, stored, repaired) => {
  const content = repairContent(stored)
  expect(content).toEqual(repaired)
  // `check` is needed besides the loading, since `nodeFromJSON` doesn't test whether nodes may
  // stand where they are.
  expect(() => editorSchema.nodeFromJSON(contentToEditorDoc(content)).check()).not.toThrow()
})

test("sound content stays the same, and so does what a newer version wrote", () => {
  const sound = [text("a", [{ type: "highlight", attrs: { color: null } }]), linkTo({ id: "o" })]
  // `toBe` asks for the very same array, not just an equal one.
  expect(repairContent(sound)).toBe(sound)
  const newer = [{ type: "formula", attrs: { tex: "x" } }, text("a", [{ type: "spoiler" }])]
  // The schema has neither of these types, so this content is compared only and not loaded into
  // the editor.
  expect(repairContent(newer)).toBe(newer)
})
