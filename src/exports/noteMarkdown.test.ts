/*
 * Compares the whole Markdown text of a note with an expected string, so a change of order,
 * spacing or punctuation fails. The first case builds stored rows by hand, with block references
 * and an untouched template part. The second has neither rows nor properties and leaves the
 * optional arguments to their defaults.
 */
import { expect, test } from "vitest"
import type { BlockRow } from "#exchange/rowMappers.ts"
import { textToContent } from "#model/content/contentText.ts"
import type { InlineContent } from "#model/content/inlineContent.ts"
import { classIds } from "#model/objects/builtinClasses.ts"
import { importanceProperty } from "#model/objects/builtinProperties.ts"
import type { ObjectRecord } from "#model/objects/objectRecord.ts"
import { partTemplates } from "#model/objects/templateKeys.ts"
import { objectToMarkdown } from "./noteMarkdown.ts"

/**
 * The iteration days stand out of order and "gone" has no title, so the expected text shows sorted
 * days and an id in place of a title.
 */
const note: ObjectRecord = {
  id: "note",
  title: "Note",
  objectClassId: classIds.concept,
  properties: {
    tags: ["food", "gone"],
    aliases: ["Other", "Third"],
    description: "What it is",
    iteration: ["2025-02-01", "2025-01-01"],
    [importanceProperty.id]: [importanceProperty.options[0]!.id],
  },
  createdAt: 0,
  lastUpdated: 0,
}

/**
 * The sort key is the id, so the letters a, b and c also set the order. `values` is spread last
 * and can override any field.
 */
const row = (
  id: string,
  text: string | InlineContent,
  values: Partial<BlockRow> = {},
): BlockRow => ({
  id,
  object_id: "note",
  part: "notes",
  parent_id: null,
  sort_key: id,
  content: JSON.stringify(typeof text === "string" ? textToContent(text) : text),
  kind: "text",
  props: null,
  collapsed: 0,
  created_at: 0,
  last_updated: 0,
  ...values,
})

const titleOf = (id: string) => (id === "food" ? "Food" : undefined)

test("a note is written with what it is, its text and its begun parts", () => {
  const part = "agency"
  // Each template block also gets an empty child. The part still counts as untouched, so the
  // expected text has no agency line.
  const skeleton = partTemplates.agency.flatMap(({ kind = "", content }, index) => [
    row(`s${index}`, content, { part, kind }),
    row(`t${index}`, "", { part, parent_id: `s${index}` }),
  ])
  const text = objectToMarkdown({
    object: note,
    rows: [
      row("a", "Section", { kind: "h2" }),
      row("b", [
        { type: "wikiLink", attrs: { id: "food" } },
        { type: "blockRef", attrs: { id: "far" } },
        { type: "blockRef", attrs: { id: "lost" } },
      ]),
      row("c", "Source", { part: "reference" }),
      ...skeleton,
    ],
    referenced: [row("far", "far\n away", { object_id: "other" })],
    titleOf,
    isTag: id => id === "food",
    language: "en",
    layout: "document",
  })
  expect(text).toMatchInlineSnapshot(`
    "# Note

    Type: Concept ｜ Importance: ★☆☆☆☆ ｜ iteration: 2025-01-01, 2025-02-01 ｜ Tags: Food, gone
    Description: What it is
    Aliases: Other, Third

    ## Section

    #Food(reference: far away)(reference to a missing block)

    **reference**

    Source
    "
  `)
})

test("a note without a text has its title and what it is", () => {
  // Without a language the words come out in zh-CN, and `deletedAt` adds the words for the trash.
  const object = { ...note, properties: {}, deletedAt: 1 }
  expect(objectToMarkdown({ object, rows: [], titleOf })).toBe(
    "# Note\n\n类型：概念 ｜ 已在回收站中\n",
  )
})
