/*
 * Runs the service worker's rules as plain functions over tables of requests, answers and page
 * facts, without a browser. Each request path is resolved against one scope and classified with a
 * two-file precache list; answers and pages are small hand-made objects.
 */
import { expect, test } from "vitest"
import { serviceWorkerAction } from "./registration.ts"
import { classifyRequest, isCacheable, isOwnPage } from "./requestRules.ts"

const scope = "https://notes.example/app/"
const precache = new Set(["index.html", "logo.png"])

// The URL parser resolves "../api/auth/me" to "/api/auth/me", which has the right origin but lies
// outside "/app/", so it passes. The film and the POST would be "cache-first" by their "assets/"
// path, but range and method are checked earlier.
test.for([
  ["assets/index-1a.js", {}, "cache-first"],
  ["logo.png", {}, "cache-first"],
  ["emojibase/zh/data.json", {}, "swr"],
  ["", { mode: "navigate" }, "navigate"],
  ["sign-in?redirect=%2Fapp%2F", { mode: "navigate" }, "pass"],
  ["version.json?t=1", {}, "pass"],
  ["sw.js", {}, "pass"],
  ["somewhere", {}, "pass"],
  ["assets/film.mp4", { range: "bytes=0-" }, "pass"],
  ["assets/index-1a.js", { method: "POST" }, "pass"],
  ["../api/auth/me", {}, "pass"],
  ["https://other.example/app/logo.png", {}, "pass"],
] as const)("%s %o is answered by %s", ([path, facts, expected]) => {
  const { method = "GET", mode = "cors", range } = facts as Record<string, string>
  const request = {
    url: new URL(path, scope).href,
    method,
    mode: mode as RequestMode,
    headers: new Headers(range ? { Range: range } : {}),
  }
  expect(classifyRequest(request, scope, precache)).toBe(expected)
})

test("nothing is stored as a file of the program that is a network's sign-in page", () => {
  // Null leaves the header out. The rule then reads "" as the type, which is no page, so the font
  // without a type is still stored.
  const answer = (type: string | null) => ({
    ok: true,
    type: "basic" as const,
    redirected: false,
    headers: new Headers(type === null ? {} : { "Content-Type": type }),
  })
  const stored = [
    ["assets/index-1a.js", "text/javascript"],
    ["assets/index-1a.js", "text/html; charset=utf-8"],
    ["fonts/a.woff2", null],
    ["fonts/a.woff2", "text/html"],
    ["index.html", "text/html"],
  ].map(([path, type]) => isCacheable(answer(type!), path!))
  expect(stored).toEqual([true, false, true, false, true])
  const build = { version: "1", precache: [], precacheWithoutFiles: [], assets: ["assets/a-1.js"] }
  const pages = ['<script src="/app/assets/a-1.js">', "<h1>Welcome to our hotel</h1>"]
  expect(pages.map(page => isOwnPage(page, build))).toEqual([true, false])
})

test.for([
  [{}, "register"],
  [{ dev: true }, "skip"],
  [{ supported: false, shell: true }, "skip"],
  [{ shell: true }, "unregister"],
  [{ search: "?debug&nosw" }, "unregister"],
  [{ enabled: false }, "unregister"],
] as const)("a page with %o will %s its worker", ([facts, action]) => {
  // These facts alone give "register"; each row overrides only what it tests. Without support the
  // answer is "skip", even inside a shell.
  const plain = { dev: false, supported: true, shell: false, enabled: true, search: "" }
  expect(serviceWorkerAction({ ...plain, ...facts })).toBe(action)
})
