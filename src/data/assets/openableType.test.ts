/*
 * Pins down which claimed types survive the check: case and parameters go first, and whatever does
 * not match the pattern as a whole turns into `application/octet-stream`.
 */
import { expect, test } from "vitest"
import { openableType } from "./openableType.ts"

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
