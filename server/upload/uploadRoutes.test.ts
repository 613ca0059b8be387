/*
 * Feeds `readUpload` with request bodies cut into pieces of a chosen size, and checks that changes
 * come back in order, that oversized ones shrink to their names, and that faults become replies
 * with a status.
 */
import type { IncomingMessage } from "node:http"
import { Readable } from "node:stream"
import { expect, test } from "vitest"
import { limits } from "#model/limits.ts"
import { readUpload } from "./uploadRoutes.ts"

const send = (text: string, pieceBytes: number) => {
  const bytes = Buffer.from(text)
  const pieces = Array.from({ length: Math.ceil(bytes.length / pieceBytes) }, (_, at) =>
    bytes.subarray(at * pieceBytes, (at + 1) * pieceBytes),
  )
  const request = Object.assign(Readable.from(pieces), { headers: {}, setTimeout: () => {} })
  return readUpload(request as unknown as IncomingMessage)
}

test("an upload is read change by change, however it is cut on its way", async () => {
  // Brackets and an escaped quote inside a text must not count as nesting, and pieces of one byte
  // also split the Chinese characters.
  const data = { content: '[{"type":"text","text":"] 笔记 \\" }{"}]', __before: { list: [1, [2]] } }
  // `null` is no record, so it stays in the surrounding text and is put back as it is.
  const body = { operationId: "a:1", ops: [{ op: "PUT", data }, null, { id: "x" }], atomic: true }
  for (const pieceBytes of [1, 7, 1000]) {
    expect(await send(JSON.stringify(body), pieceBytes)).toEqual(body)
  }
  await expect(send('{"ops":[{"a":}]}', 5)).rejects.toMatchObject({ reply: { status: 400 } })
})

test("of a change that no row can hold only its name is read, and the longest text is read whole", async () => {
  // Each quote takes two bytes in JSON, so both texts together need four times the limit, below
  // the five that a change may have.
  const content = '"'.repeat(limits.value)
  const whole = { ops: [{ op: "PATCH", data: { content, __before: { content } } }] }
  const read = (await send(JSON.stringify(whole), 60_000)) as typeof whole
  expect(read.ops[0]?.data?.content.length).toBe(limits.value)
  const long = { op: "PUT", table: "blocks", id: "b", data: { content: "x".repeat(30_000_000) } }
  // Short in bytes, but 2000 records exceed the 1000 values of a change.
  const full = { ...long, data: { content: Array(2000).fill({}) } }
  const { ops } = (await send(JSON.stringify({ ops: [long, full, { id: "c" }] }), 60_000)) as {
    ops: object[]
  }
  const refused = { op: "PUT", table: "blocks", id: "b", refused: "too_large" }
  expect(ops).toEqual([refused, refused, { id: "c" }])
})

test("an upload of countless empty changes is refused while it arrives", async () => {
  // The list never ends, so status 413 instead of 400 shows that change 100,001 was refused before
  // the frame was parsed.
  const endless = `{"ops":[${"{},".repeat(100_001)}`
  await expect(send(endless, 60_000)).rejects.toMatchObject({ reply: { status: 413 } })
})
