/*
 * These tests follow an article from its address and the service's metadata to the title,
 * properties and picture shown for it. They also cover the checks on covers and icons that the
 * picture relies on. Many inputs are deliberately malformed, since metadata and stored properties
 * can hold values of any type.
 */
import { expect, test } from "vitest"
import { classIds } from "../objects/builtinClasses.ts"
import type { ObjectRecord } from "../objects/objectRecord.ts"
import {
  articleBanner,
  articleProperties,
  articleTitle,
  bannerHue,
  objectVisual,
  parseArticleUrl,
} from "./articles.ts"
import { cleanProperties, readCover } from "./iconsAndCovers.ts"

// The service counts only over https, without a port or user name. A query and a final slash are
// ignored, an id has at most 128 characters, and local addresses need the development flag.
test.each<[string, boolean, string | undefined]>([
  ["https://zevrin.example/zevrin/articles/a_1/?x=1", false, "a_1"],
  ["http://zevrin.example/zevrin/articles/a_1", false, undefined],
  ["https://zevrin.example:8443/zevrin/articles/a_1", false, undefined],
  ["https://me@zevrin.example/zevrin/articles/a_1", false, undefined],
  ["http://localhost:3000/zevrin/articles/a_1", false, undefined],
  ["http://127.0.0.1:3000/zevrin/articles/a_1", true, "a_1"],
  [`https://zevrin.example/zevrin/articles/${"a".repeat(129)}`, false, undefined],
])("%s", (url, development, articleId) => {
  expect(parseArticleUrl(url, development)?.articleId).toBe(articleId)
})

test("what the service tells becomes properties, what it leaves out sets nothing", () => {
  // The score 4 picks the fourth option. The origin ai-daily outranks the category book, and the
  // blank issue is left out. An unusable main address is kept as text, whereas an unusable source
  // address is dropped.
  const properties = articleProperties({
    qualityScore: 4,
    sourceTitle: " On notes ",
    issueNo: " ",
    origin: "ai-daily",
    category: "book",
    url: "not an address",
    sourceUrl: "javascript:alert(1)",
    bannerUrl: "https://a.org/b.png",
  })
  expect(properties).toEqual({
    "6ec59ede-2690-450d-a84f-1888a61fb44f": ["e9803519-9c1d-4246-a3c2-bf48fbc59dc5"],
    "101fbb11-a0c0-4dea-8ca4-cf1aacbd180d": "On notes",
    "1ffd7f35-a6d8-439e-b060-445d52738331": ["a1b37a1f-1bc1-4390-84d8-d65ef6e134f9"],
    "5c614a3c-5545-4cd0-9714-2ed1b69fadde": "not an address",
    zevrinBanner: "https://a.org/b.png",
  })
  // A score without an option, an unknown category and an intro that isn't text each set nothing.
  expect(articleProperties({ qualityScore: 6, category: "constructor", intro: 7 })).toEqual({})
  expect(articleTitle({ title: " A \n b " })).toBe("A b")
  expect(articleTitle({ title: 7 })).toBe("AI zevrin文章")
})

test("covers and icons are checked before anything draws them", () => {
  const cover = (value: unknown) => readCover({ properties: { cover: value } })
  const assetId = "0f".repeat(32)
  // Positions are limited to 100, and one that isn't a number becomes 50, as the string "0" shows
  // below.
  expect(cover({ assetId, y: 150 })).toEqual({ assetId, y: 100 })
  // The malformed asset id is dropped, but the cover survives through its address.
  expect(cover({ assetId: "x", src: " https://a.org/b ", y: "0" })).toEqual({
    src: "https://a.org/b",
    y: 50,
  })
  for (const bad of [null, [], "teal", { preset: "toString" }, { src: "javascript:alert(1)" }]) {
    expect(cover(bad)).toBeUndefined()
  }
  // This emoji is one visible sign made of 11 UTF-16 units, so a check for a single unit or code
  // point would wrongly refuse it.
  const family = "👩‍👩‍👧‍👦"
  // An invalid cover is removed, while a property that isn't an icon or cover passes through.
  expect(cleanProperties({ icon: ` ${family} `, cover: 7, other: 1 })).toEqual({
    icon: family,
    other: 1,
  })
  expect(cleanProperties({ icon: "x".repeat(17) })).toEqual({})
})

test("an article shows the user's picture before its banner", () => {
  const article: ObjectRecord = {
    id: "a",
    title: "",
    objectClassId: classIds.article,
    properties: { zevrinBanner: "https://a.org/b.png" },
    createdAt: 0,
    lastUpdated: 0,
  }
  // The article has no link from which to read an article id, so its own id becomes the seed.
  expect(articleBanner(article)).toEqual({ src: "https://a.org/b.png", seed: "a" })
  const withIcon = { ...article, properties: { ...article.properties, icon: "🌱" } }
  expect(objectVisual(withIcon)).toEqual({ kind: "icon", icon: "🌱" })
  expect(articleBanner(withIcon)).toBeNull()
  // Even with an icon, an object of another class has no article picture.
  expect(objectVisual({ ...withIcon, objectClassId: classIds.book })).toBeNull()
  expect(bannerHue("")).toBe(bannerHue("morvitusk"))
})
