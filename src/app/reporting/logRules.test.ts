/*
 * Checks the rules for reports with plain strings and numbers, without the reporting service or a
 * real browser. The log filter gets a clock that the test moves by hand, and the user agent and
 * touch points are passed as arguments, so no result depends on the machine.
 */
import { expect, test } from "vitest"
import {
  browserAttributes,
  cleanAttributes,
  createLogFilter,
  isNetworkNoise,
  withoutLabels,
  withoutQueries,
} from "./logRules.ts"

test("what somebody searched for stays on the device", () => {
  expect(
    withoutQueries({ url: "http://e.com/app/#/search?q=secret", method: "GET?" }, ["url"]),
  ).toEqual({ url: "http://e.com/app/#/search", method: "GET?" })
  expect(
    cleanAttributes({ "http.url": "/api/read/search?q=secret", "route.path": "/notes?q=x", n: 1 }),
  ).toEqual({ "http.url": "/api/read/search", "route.path": "/notes", n: 1 })
  // The quotes inside the label show that a label ends at `"]`, not at the next quote.
  const clicked = 'div.tab > button[aria-label="Close My "own" note"][title="Close"][role="tab"]'
  expect(withoutLabels(clicked)).toBe('div.tab > button[role="tab"]')
})

test("the sync client's lines pass once in five minutes", () => {
  let now = 0
  const passes = createLogFilter(() => now)
  // Longer than the 120 characters that the filter compares, so the endings 1 and 2 fall outside
  // and both lines count as the same.
  const line = `[PowerSync] ${"x".repeat(120)}`
  expect([passes(`${line} 1`), passes(`${line} 2`), passes("ours"), passes("ours")]).toEqual([
    true,
    false,
    true,
    true,
  ])
  // Exactly the interval: 300,000 is no longer less than 300,000, so the line passes again.
  now = 300_000
  expect(passes(line)).toBe(true)
})

test.for([
  ['[PowerSync] Sync error {"message":"Failed to fetch"}', true],
  ['[PowerSync] {"message": "upload 426"}', true],
  ['[PowerSync] {"message":"upload 500"}', false],
  ["[PowerSync] No data received on WebSocket in 20000ms", true],
  ["JWT has expired", false],
] as const)("%s is noise: %s", ([message, expected]) => {
  expect(isNetworkNoise(message)).toBe(expected)
})

// The first two rows share one user agent; only the touch points tell the iPad from the Mac.
test.for([
  [
    "Mozilla/5.0 (Macintosh; Intel Mac OS X 10_15_7) Version/18.1 Safari/605.1.15",
    0,
    "Safari",
    "18",
    "macOS",
  ],
  [
    "Mozilla/5.0 (Macintosh; Intel Mac OS X 10_15_7) Version/18.1 Safari/605.1.15",
    5,
    "Safari",
    "18",
    "iPadOS",
  ],
  [
    "Mozilla/5.0 (Windows NT 10.0) Chrome/130.0 Safari/537.36 Edg/130.1",
    0,
    "Edge",
    "130",
    "Windows",
  ],
  ["Mozilla/5.0 (Linux; Android 14) Chrome/130.0 MicroMessenger/8.0", 5, "WeChat", "8", "Android"],
  ["curl", 0, "Other", undefined, "Other"],
] as const)("%s with %i touch points", ([userAgent, touchPoints, name, version, system]) => {
  const attributes = browserAttributes(userAgent, touchPoints)
  expect(attributes["browser.name"]).toBe(name)
  expect(attributes["browser.version"]).toBe(version)
  expect(attributes["os.name"]).toBe(system)
})
