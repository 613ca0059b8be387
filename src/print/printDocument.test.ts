/*
 * Checks the data side of printing without a browser: how references become text, which embedded
 * notes are printed whole, and how a title is escaped in the page footer. Small builders make
 * objects, rows and contents with defaults, so each test states only the values that matter to it.
 */
import { expect, test } from "vitest"
import type { BlockRow } from "#exchange/rowMappers.ts"
import type { InlineContent } from "#model/content/inlineContent.ts"
import { classIds } from "#model/objects/builtinClasses.ts"
import type { ObjectRecord } from "#model/objects/objectRecord.ts"
import { buildPrintDocument, expandedEmbedIds } from "./printDocument.ts"
import { footerRule } from "./runPrint.ts"

const object = (id: string, values: Partial<ObjectRecord> = {}): ObjectRecord => ({
  id,
  title: id,
  objectClassId: classIds.concept,
  properties: {},
  createdAt: 0,
  lastUpdated: 0,
  ...values,
})

/**
 * The id doubles as the sort key, so rows sort by their ids. Content is stored as JSON, as the row
 * mappers expect it.
 */
const row = (id: string, content: InlineContent, values: Partial<BlockRow> = {}): BlockRow => ({
  id,
  object_id: "note",
  part: "notes",
  parent_id: null,
  sort_key: id,
  content: JSON.stringify(content),
  kind: "text",
  props: null,
  collapsed: 0,
  created_at: 0,
  last_updated: 0,
  ...values,
})

const text = (value: string): InlineContent => [{ type: "text", text: value }]
const link = (id: string): InlineContent => [{ type: "wikiLink", attrs: { id } }]
const reference = (id: string): InlineContent => [{ type: "blockRef", attrs: { id } }]
const writing = { language: "en", titleOf: (id: string) => id } as const

test("references are printed as their texts, in table cells and embedded notes too", () => {
  // The reference sits in a table cell and points to a block of another note, which is passed in
  // as a referenced row.
  const cells = [[reference("far")]]
  const { sections, embeds } = buildPrintDocument(
    {
      object: object("note"),
      rows: [
        row("a", reference("gone")),
        row("b", text(""), { kind: "table", props: JSON.stringify({ cells }) }),
      ],
      referenced: [row("far", text("far\n away"), { object_id: "other" })],
      embedded: new Map([["inner", [row("c", reference("a"), { object_id: "inner" })]]]),
      layout: "outline",
      withProperties: false,
    },
    writing,
  )
  // The line break in the text of "far" becomes a single space.
  expect(sections[0]!.blocks).toMatchObject([
    { content: text("(reference to a missing block)") },
    { props: { cells: [[text("(reference: far away)")]] } },
  ])
  // References are followed one step only: "c" shows the text of "a", and the reference inside "a"
  // stays as its bare id.
  expect(embeds.get("inner")).toMatchObject([{ content: text("(reference: ((gone)))") }])
})

test("notes are printed whole only where they are shown so and it has an end", () => {
  const objects = new Map(
    [
      object("note"),
      object("inner"),
      object("card"),
      object("trashed", { deletedAt: 1 }),
      object("database", { objectClassId: classIds.database }),
    ].map(each => [each.id, each]),
  )
  const expanded = { kind: "embed", props: JSON.stringify({ display: "expanded" }) }
  // In order: a note embedded twice, the printed note itself, a deleted one, a database, and an id
  // without an object. Only the first may remain, and only once.
  const rows = ["inner", "inner", "note", "trashed", "database", "unknown"].map((id, index) =>
    row(String(index), link(id), expanded),
  )
  // A live note, but without the expanded display, so it isn't printed whole.
  rows.push(row("x", link("card"), { kind: "embed" }))
  expect(expandedEmbedIds(rows, "note", objects)).toEqual(["inner"])
})

test("no title breaks out of the rule for the foot of the page", () => {
  // The quote, the backslash and the line break turn into hex escapes, each ended by a space. The
  // page marker in the title stays plain text, because only markers of the translated footer are
  // replaced.
  expect(footerRule('a"; } \\ __PRINT_PAGE__\n', "en")).toContain(
    'content: "a\\22 ; } \\5c  __PRINT_PAGE__\\a " " · Page " counter(page) " of " counter(pages);',
  )
})
