/*
 * Checks both directions of video links, from a pasted address to a reference and from a stored
 * reference to a player address, and the reading and writing of times.
 */
import { expect, test } from "vitest"
import { formatDuration, parseTimeOffset, parseVideoUrl, videoPlayerUrl } from "./videoLinks.ts"

const youtube = { provider: "youtube", videoId: "a-b_c-d_e-f" }
const bilibili = { provider: "bilibili", videoId: "BV1xx411c7mD" }
const vimeo = { provider: "vimeo", videoId: "76979871" }

// An unreadable time is passed over for the next place, so `t=soon&start=0` starts at 0. A page of
// 0 or a time such as `1e9` is dropped without refusing the video. For Vimeo only the fragment
// counts, so `?t=30s` gives no start.
test.each<[string, object | null]>([
  [" https://youtu.be/a-b_c-d_e-f/?t=1m5s ", { ...youtube, start: 65 }],
  ["https://www.youtube.com/watch?v=a-b_c-d_e-f&start=65", { ...youtube, start: 65 }],
  ["http://m.youtube.com/shorts/a-b_c-d_e-f#t=65", { ...youtube, start: 65 }],
  ["https://youtube.com/live/a-b_c-d_e-f?t=soon&start=0", { ...youtube, start: 0 }],
  ["https://youtu.be/a-b_c-d_e-", null],
  ["https://youtube.com.evil.org/watch?v=a-b_c-d_e-f", null],
  ["https://youtu.be/a-b_c-d_e-f and more", null],
  ["https://www.bilibili.com/video/BV1xx411c7mD/?p=0&t=12.7", { ...bilibili, start: 12 }],
  ["https://m.bilibili.com/video/BV1xx411c7mD?p=3&t=1e9", { ...bilibili, page: 3 }],
  ["https://www.bilibili.com/video/av170001", null],
  ["https://vimeo.com/76979871?t=30s", vimeo],
  ["https://player.vimeo.com/video/76979871#t=30s", { ...vimeo, start: 30 }],
  ["https://vimeo.com/channels/76979871", null],
  ["javascript:alert('https://youtu.be/a-b_c-d_e-f')", null],
])("%s", (url, ref) => {
  expect(parseVideoUrl(url)).toEqual(ref)
})

// The second member is the override of the start. A stored start that isn't a whole number is left
// out of the address, but a bad id or an unknown provider gives no address at all.
test.each<[object, number | undefined, string | null]>([
  [youtube, 9, "https://www.youtube.com/embed/a-b_c-d_e-f?autoplay=1&enablejsapi=1&start=9"],
  [bilibili, undefined, "https://player.bilibili.com/player.html?bvid=BV1xx411c7mD&p=1&autoplay=1"],
  [{ ...vimeo, start: 0 }, undefined, "https://player.vimeo.com/video/76979871?autoplay=1#t=0s"],
  [{ ...vimeo, start: "0&x" }, undefined, "https://player.vimeo.com/video/76979871?autoplay=1"],
  [{ provider: "youtube", videoId: "../x?a=b&c=" }, undefined, null],
  [{ provider: "constructor", videoId: ["76979871"] }, undefined, null],
])("the player of %j", (ref, start, url) => {
  expect(videoPlayerUrl(ref, start)).toBe(url)
})

test("times are read and written", () => {
  // Units must come in the order h, m, s, which rules out "3s2m"; thirty nines exceed the safe
  // integers.
  expect(["90", "1h2m3s", "2m", "", "3s2m", "9".repeat(30)].map(parseTimeOffset)).toEqual([
    90,
    3723,
    120,
    undefined,
    undefined,
    undefined,
  ])
  // Fractions are cut off, not rounded, and whatever isn't a valid time is written as zero.
  expect([45.9, 3723, -1, Number.NaN, "7"].map(formatDuration)).toEqual([
    "0:45",
    "1:02:03",
    "0:00",
    "0:00",
    "0:00",
  ])
})
