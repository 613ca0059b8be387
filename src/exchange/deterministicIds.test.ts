/*
 * Pins the ids to literal values and compares the digest with the SHA-1 of Node.
 */
import { createHash } from "node:crypto"
import { expect, test } from "vitest"
import {
  articleIdFor,
  assignTemplateIds,
  blockIdFor,
  collapseRowIdFor,
  dailyNoteIdIn,
  sha1Digest,
} from "./deterministicIds.ts"

const space = "11111111-1111-4111-8111-111111111111"
const user = "22222222-2222-4222-8222-222222222222"
const item = "33333333-3333-4333-8333-333333333333"

const template = {
  objectId: item,
  part: "notes",
  templateLabel: "official:bf4915cd-7ef1-486a-871b-9676afae9082",
  salt: "create",
}

// Stored data depends on these exact ids.
test("ids of the same thing are the same on every device", () => {
  expect(dailyNoteIdIn(space, "2024-05-01")).toBe("62cc648b-c2ed-5406-b581-c06ec3579b64")
  expect(collapseRowIdFor(user, item)).toBe("48d096c0-c497-52f9-800b-5ddb8795828d")
  expect(blockIdFor(template, "0.2")).toBe("db7d8e78-8db9-5ef1-bb5b-d16c4de8edf2")
  expect(articleIdFor(space, "abc")).toBe("6b0d2901-63e4-5b25-b1fb-662c612e1cfe")
})

test("a spec tree takes the ids of its places", () => {
  type Spec = { id?: string; children?: Spec[] }
  const specs: Spec[] = [{ children: [{}, {}, { id: "x" }] }]
  const [first] = assignTemplateIds(template, specs)
  // The third child of the first spec stands at "0.2", and the id of its place replaces the "x" it
  // came with.
  expect(first?.children?.[2]).toEqual({ id: blockIdFor(template, "0.2") })
})

test("the digest holds at every padding boundary", () => {
  // The marker byte and the length take 9 bytes, so 55 bytes still fit one block of 64 and 56 need
  // a second; 119 and 120 part two blocks from three.
  for (const length of [0, 1, 55, 56, 63, 64, 119, 120, 1000]) {
    // Values above 255 wrap around in the byte array.
    const bytes = new Uint8Array(length).map((_, i) => i * 7)
    const expected = createHash("sha1").update(bytes).digest("hex")
    expect(Buffer.from(sha1Digest(bytes)).toString("hex"), `${length} bytes`).toBe(expected)
  }
})
