/*
 * Checks which display forms an address is offered, in menu order, and how web addresses are
 * normalized, recognized as images and shortened for labels.
 */
import { expect, test } from "vitest"
import { imageUrl, normalizeHttpUrl, shortUrl, urlHostLabel } from "./httpUrl.ts"
import { type LinkDisplay, linkDisplayOptions } from "./linkBlocks.ts"

test.each<[string, LinkDisplay[]]>([
  ["https://zevrin.example/zevrin/articles/a_1/", ["link", "zevrin", "bookmark"]],
  ["https://youtu.be/abcdefghijk", ["link", "video", "bookmark"]],
  ["https://x.com/a/status/2", ["link", "tweet", "bookmark"]],
  ["https://excalidraw.com/", ["link", "webembed", "bookmark"]],
  ["mailto:me@example.org", ["link", "bookmark"]],
])("%s", (url, options) => {
  expect(linkDisplayOptions(url)).toEqual(options)
})

test("only whole web addresses pass", () => {
  // The blank inside the trimmed text makes it more than one address, so it is refused instead of
  // being encoded as `%20`.
  expect(normalizeHttpUrl(" HTTPS://Example.org/a b ")).toBeNull()
  expect(normalizeHttpUrl(" HTTPS://Example.org/ä ")).toBe("https://example.org/%C3%A4")
  for (const text of ["javascript:alert(1)", "example.org", "https://", "//a.org", 7, null]) {
    expect(normalizeHttpUrl(text)).toBeNull()
  }
  expect(imageUrl("https://a.org/b.JPEG?x=1")).toBe("https://a.org/b.JPEG?x=1")
  expect(imageUrl("https://a.org/?b.png")).toBeNull()
})

test("labels of addresses", () => {
  expect(["https://www.a.org/x", "x"].map(urlHostLabel)).toEqual(["a.org", "x"])
  expect(shortUrl("https://a.org/%E5%9B%BE.png?x#y")).toBe("a.org/图.png")
  // The limit of 44 less 5 for the host and 2 for `/…` leaves 37 characters: 27 times "x" and the
  // 10 of `/photo.png`.
  expect(shortUrl(`https://a.org/${"x".repeat(90)}/photo.png`)).toBe(
    `a.org/…${"x".repeat(27)}/photo.png`,
  )
  // `%E5` alone is no complete UTF-8 character, so decoding throws and the path stays encoded.
  expect(shortUrl("https://a.org/%E5")).toBe("a.org/%E5")
})
