import { expect, test } from "vitest"
import { serviceWorkerAction } from "./registration.ts"
import { classifyRequest } from "./requestRules.ts"

const scope = "https://notes.example/app/"
const precache = new Set(["index.html", "logo.png"])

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

test.for([
  [{}, "register"],
  [{ dev: true }, "skip"],
  [{ supported: false, shell: true }, "skip"],
  [{ shell: true }, "unregister"],
  [{ search: "?debug&nosw" }, "unregister"],
  [{ enabled: false }, "unregister"],
] as const)("a page with %o will %s its worker", ([facts, action]) => {
  const plain = { dev: false, supported: true, shell: false, enabled: true, search: "" }
  expect(serviceWorkerAction({ ...plain, ...facts })).toBe(action)
})
