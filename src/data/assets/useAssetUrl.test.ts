/*
 * Checks the type under which a file opens and the charset added to a text, both without rendering
 * the hooks.
 */
import { expect, test } from "vitest"
import { openableType, withCharset } from "./useAssetUrl.ts"

test.each([
  ["application/pdf", "application/pdf"],
  ["IMAGE/PNG", "image/png"],
  ["audio/webm;codecs=opus", "audio/webm"],
  ["text/html", "application/octet-stream"],
  ["text/plain, text/html", "application/octet-stream"],
  ["image/svg+xml", "application/octet-stream"],
  ["audio/any+xml; charset=utf-8", "application/octet-stream"],
  ["", "application/octet-stream"],
])("a file of the type %j opens as %s", (mime, opened) => {
  expect(openableType(mime)).toBe(opened)
})

test("a text says that it is UTF-8, if it is", async () => {
  // 90,000 bytes at three each: the sample of 65,536 ends one byte into a character, which must
  // not count as an error.
  const cut = new TextEncoder().encode("中".repeat(30_000))
  expect(await withCharset("text/plain", new Blob([cut]))).toBe("text/plain;charset=utf-8")
  const gbk = new Uint8Array([0xd6, 0xd0, 0xce, 0xc4])
  expect(await withCharset("text/plain", new Blob([gbk]))).toBe("text/plain")
})
