/*
 * Checks how a refused change, stored as a table row with a JSON payload, is turned into a message
 * code with parameters, the texts worth rescuing and the note to open. Each case goes through the
 * public conversion with the same small context of one loaded note and one block that can be
 * placed. The last test covers the reasons, known and unknown.
 */
import { expect, test } from "vitest"
import type { ObjectRecord } from "#model/objects/objectRecord.ts"
import { rejectedReasonIssue, toRejectedChangeView } from "./rejectedChanges.ts"

const context = {
  objects: new Map([["note", { id: "note", title: "Note" } as ObjectRecord]]),
  // Block "one" can be placed although its payload names no note. For "x" nothing is found, so its
  // description has an empty title.
  objectOfBlock: (id: string) => (id === "one" ? "note" : undefined),
}

const text = (value: string) => [{ type: "text", text: value }]

// The columns are the name of the case, the table, the row id, the payload and the expected view.
test.each<[string, string, string | null, unknown, object]>([
  [
    "a rename",
    "objects",
    "note",
    { op: "PATCH", data: { title: "New" } },
    { what: ["rename", { v0: "Note", v1: "New" }], texts: ["New"], objectId: "note" },
  ],
  [
    "a new note that is nowhere",
    "objects",
    "x",
    { op: "PUT", data: { title: "Lost" } },
    { what: ["create", { v0: "Lost" }], texts: ["Lost"] },
  ],
  [
    "a trip to the trash",
    "objects",
    "note",
    { op: "PATCH", data: { deleted_at: "2025" } },
    { what: ["trash", { v0: "Note" }], texts: [], objectId: "note" },
  ],
  [
    "a deletion of what is no longer loaded",
    "objects",
    "x",
    { op: "DELETE", data: { __before: { title: "Old" } } },
    { what: ["object", { v0: "Old" }], texts: [] },
  ],
  [
    "a block that only the device can place",
    "blocks",
    "one",
    { op: "PATCH", data: { content: JSON.stringify(text(" typed ")) } },
    { what: ["block", { v0: "Note" }], texts: ["typed"], objectId: "note" },
  ],
  [
    "an action of three changes",
    "atomic",
    null,
    {
      atomic: true,
      ops: [
        { table: "blocks", id: "a", data: { content: text("a") } },
        { type: "blocks", id: "b", data: { content: text("b") } },
        { table: "objects", id: "note" },
      ],
    },
    { what: ["atomic", { count: 3 }], texts: ["a", "b"], objectId: "note" },
  ],
  ["a payload that is none", "blocks", "x", "{", { what: ["block", { v0: "" }], texts: [] }],
  ["another table", "task_log", "x", { data: {} }, { what: ["other", undefined], texts: [] }],
])("%s is put into words", (_, table_name, row_id, payload, expected) => {
  const row = { id: "r", table_name, row_id, reason: "", created_at: "?" }
  // A string is stored as it stands, which lets the case with "{" reach the parser as broken JSON.
  const stored = typeof payload === "string" ? payload : JSON.stringify(payload)
  const { what, texts, objectId, at } = toRejectedChangeView({ ...row, payload: stored }, context)
  // Takes the last part of the code, so "pending.what.rename" is compared as "rename". A code of
  // another form makes the test fail here.
  const [, name] = /^pending\.what\.(\w+)$/.exec(what.code)!
  expect({ what: [name, what.params], texts, ...(objectId && { objectId }) }).toEqual(expected)
  // The "?" in created_at is no date, so the time falls back to 0.
  expect(at).toBe(0)
})

test("unknown reasons are told as they are", () => {
  expect(rejectedReasonIssue("cycle").code).toBe("pending.reason.cycle")
  expect(rejectedReasonIssue(" quota ").params).toEqual({ v0: "quota" })
  // An empty reason still needs something to show in the message.
  expect(rejectedReasonIssue("").params).toEqual({ v0: "?" })
})
