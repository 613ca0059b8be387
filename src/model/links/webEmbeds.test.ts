import { expect, test } from "vitest"
import {
  oembedExcerpt,
  oembedUrl,
  parseOembed,
  parseWebEmbed,
  tweetFrameHeight,
  tweetUrl,
} from "./webEmbeds.ts"

const docs = "https://docs.google.com"
const maps = "https://maps.google.com/maps"

test.each<[string, string | undefined]>([
  [
    "https://figma.com/design/k/A?node-id=0-1",
    "https://www.figma.com/embed?embed_host=plenkos&url=https%3A%2F%2Ffigma.com%2Fdesign%2Fk%2FA%3Fnode-id%3D0-1",
  ],
  [
    "https://figma.com/design/\ud800",
    "https://www.figma.com/embed?embed_host=plenkos&url=https%3A%2F%2Ffigma.com%2Fdesign%2F%EF%BF%BD",
  ],
  ["https://www.figma.com/pricing/", undefined],
  [`${docs}/document/d/1a-B/edit#h`, `${docs}/document/d/1a-B/preview`],
  [
    `${docs}/spreadsheets/d/e/2P-x/pubhtml?gid=0`,
    `${docs}/spreadsheets/d/e/2P-x/pub?embedded=true`,
  ],
  [`${docs}/presentation/d/e/2P-x/pub`, `${docs}/presentation/d/e/2P-x/embed`],
  [`${docs}/document/d/e/2P-x/edit`, undefined],
  [`${docs}/forms/d/1a-B/edit`, undefined],
  ["https://excalidraw.com/#json=1,2", "https://excalidraw.com/#json=1,2"],
  ["https://loom.com/share/1a2b/", "https://www.loom.com/embed/1a2b"],
  [
    "https://www.google.com/maps/place/Caf%C3%A9+Central/@48.2,16.36,17z",
    `${maps}?q=Caf%C3%A9%20Central&output=embed`,
  ],
  ["https://www.google.com/maps/@48.2,-16.36,15.5z", `${maps}?q=48.2%2C-16.36&z=15&output=embed`],
  ["https://maps.google.com/?q=Wien", `${maps}?q=Wien&output=embed`],
  ["https://www.google.com/search?q=Wien", undefined],
  ["https://www.google.com/maps/place/%E0%A4%A/", undefined],
  ["http://excalidraw.com/", undefined],
  ["https://excalidraw.com:8443/", undefined],
  ["https://me:secret@excalidraw.com/", undefined],
  ["https://excalidraw.com@evil.org/", undefined],
])("%s", (url, embedUrl) => {
  expect(parseWebEmbed(url)?.embedUrl).toBe(embedUrl)
})

test.each<[string, string | null]>([
  [" https://mobile.twitter.com/a_1/statuses/20?s=1 ", "https://x.com/a_1/status/20"],
  ["https://www.x.com/a_1/status/20/photo/1", "https://x.com/a_1/status/20"],
  ["https://x.com/a-1/status/20", null],
  ["http://x.com/a_1/status/20", null],
])("the post %s", (url, post) => {
  expect(tweetUrl(url)).toBe(post)
})

test.each<[string, string | null]>([
  [
    "https://youtu.be/abcdefghijk",
    "https://www.youtube.com/oembed?url=https%3A%2F%2Fwww.youtube.com%2Fwatch%3Fv%3Dabcdefghijk&format=json",
  ],
  [
    "https://player.vimeo.com/video/7",
    "https://vimeo.com/api/oembed.json?url=https%3A%2F%2Fvimeo.com%2F7",
  ],
  [
    "https://x.com/a/status/2",
    "https://publish.x.com/oembed?url=https%3A%2F%2Fx.com%2Fa%2Fstatus%2F2&omit_script=1",
  ],
  ["https://www.bilibili.com/video/BV1xx411c7mD", null],
])("asks about %s", (url, request) => {
  expect(oembedUrl(url)).toBe(request)
})

test("answers of services are cut and checked", () => {
  const long = `${"a".repeat(299)}😀`
  expect(
    parseOembed({ title: ` ${long} `, author_name: 7, thumbnail_url: "javascript:alert(1)" }),
  ).toEqual({ title: "a".repeat(299) })
  expect(parseOembed({ html: "<p>Hi</p>", thumbnail_url: "https://a.org/b.png" })).toEqual({
    title: "Hi",
    thumbnail: "https://a.org/b.png",
  })
  for (const answer of [null, "x", [], {}, { title: " " }]) expect(parseOembed(answer)).toBeNull()
})

test("the excerpt of a post", () => {
  const html =
    '<blockquote><p lang="en">One<br>two &lt;b&gt; &#128512;&nbsp;&hellip; &#1114112; <a href="x">three</a>\n</p>rest'
  expect(oembedExcerpt(html)).toBe("One two <b> 😀 &hellip; &#1114112; three")
  expect(oembedExcerpt(`<p>${"😀".repeat(141)}</p>`)).toBe(`${"😀".repeat(140)}…`)
  expect(oembedExcerpt("<p> </p>")).toBeUndefined()
  expect(oembedExcerpt("<p<br".repeat(200_000))).toBeUndefined()
})

test("only an embedded post sets its height", () => {
  const message = (method: string, params: unknown) => ({ "twttr.embed": { method, params } })
  const resize = "twttr.private.resize"
  expect(tweetFrameHeight(JSON.stringify(message(resize, [{ height: 300.2 }])))).toBe(301)
  for (const data of [
    "{",
    null,
    message("other", [{ height: 3 }]),
    message(resize, { height: 3 }),
    message(resize, [{ height: "3" }]),
    message(resize, [{ height: -3 }]),
  ]) {
    expect(tweetFrameHeight(data)).toBeNull()
  }
})
