/*
 * Runs `readJson` behind a real HTTP server, with limits of 1,000,000 bytes and 1000 values, and
 * checks the status that a client gets. A thrown refusal is sent as its own reply; otherwise the
 * empty response has status 200.
 */
import { createServer, type Server } from "node:http"
import type { AddressInfo } from "node:net"
import { afterAll, beforeAll, expect, test } from "vitest"
import { readJson } from "./readBody.ts"
import { type HttpError, sendReply } from "./reply.ts"

let server: Server
let url: string

beforeAll(async () => {
  server = createServer(async (request, response) => {
    try {
      await readJson(request, { bytes: 1_000_000, values: 1000 })
      response.end()
    } catch (error) {
      sendReply(response, (error as HttpError).reply)
    }
  })
  await new Promise<void>(done => server.listen(0, "127.0.0.1", done))
  url = `http://127.0.0.1:${(server.address() as AddressInfo).port}`
})

afterAll(() => server.close())

/**
 * `fetch` demands `duplex: "half"` when the body is a stream.
 */
const post = (body: string | ReadableStream) =>
  fetch(url, { method: "POST", body, duplex: "half" } as RequestInit)

/**
 * A stream is sent without `Content-Length`, so an overlong body is only noticed by counting what
 * arrives.
 */
const inPieces = (text: string) =>
  new ReadableStream({
    start: controller => {
      for (let at = 0; at < text.length; at += 50_000) {
        controller.enqueue(new TextEncoder().encode(text.slice(at, at + 50_000)))
      }
      controller.close()
    },
  })

const nested = (levels: number) => "[".repeat(levels) + "]".repeat(levels)

// The 400,000 ones take 800,001 bytes, so the limit on values refuses them and not the one on
// bytes. The first text has 600,002 bytes but is a single value.
test.each<[name: string, text: string, status: number]>([
  ["a long text full of commas and brackets", JSON.stringify('[,"\\'.repeat(100_000)), 200],
  ["a thousand values", JSON.stringify(Array(1000).fill(1)), 200],
  ["many more", JSON.stringify(Array(400_000).fill(1)), 413],
  ["a list within lists", nested(50), 200],
  ["many more levels", nested(1000), 413],
  ["a text that is too long", JSON.stringify("x".repeat(3_000_000)), 413],
  ["no JSON", "{", 400],
])("%s: %#", async (_, text, status) => {
  expect((await post(text)).status).toBe(status)
  expect((await post(inPieces(text))).status).toBe(status)
})
