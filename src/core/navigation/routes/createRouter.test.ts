// @vitest-environment happy-dom
import { beforeEach, expect, test } from "vitest"
import { createRouter, type Route, type Router, readAddress } from "./createRouter.ts"
import { isNoteOnItsWay } from "./router.ts"

const Screen = () => null
const shown = (router: Router) => router.state.shown
const address = () => window.location.href.replace("http://localhost/app/", "")

// The page's own query has a `q` too, which shows that the router takes its search from the part
// after the hash and leaves the page's query alone.
beforeEach(() => {
  window.location.href = "http://localhost/app/?debug&q=page"
})

// The first question mark begins the query and the next hash sign ends it, so `?x=1?2` stays whole
// and `#top#end` is one hash.
test.each([
  ["", "/", "", ""],
  ["#/notes?q=x", "/notes", "?q=x", ""],
  ["#/o/a?x=1?2#top#end", "/o/a", "?x=1?2", "#top#end"],
])("the address %j", (pageHash, pathname, query, hash) => {
  expect(readAddress(pageHash)).toEqual({ pathname, query, hash })
})

test("the first row that fits counts, and a place that leads elsewhere leaves no trace", async () => {
  const note: Route = { screen: Screen }
  const router = createRouter({
    "/": { leadsTo: () => "/journal" },
    "/journal": { screen: Screen },
    "/notes": { screen: Screen, search: ({ q = "" }) => ({ q }) },
    "/o/$objectId": note,
    "/o/$objectId/z/$zoomId": note,
    "/old/$objectId": { leadsTo: ({ params }) => `/o/${params.objectId}` },
    $: { leadsTo: () => "/" },
  })
  // The count of history entries tells replacing from adding: being led from `/` to `/journal`
  // must add none, or going back would land on a place that leads forward again.
  const entries = window.history.length
  await router.load()
  expect(address()).toBe("?debug&q=page#/journal")
  expect(window.history.length).toBe(entries)

  await router.navigate({ href: "/notes?q=mine&x=1" })
  expect(address()).toBe("?debug&q=page#/notes?q=mine&x=1")
  expect(shown(router)).toMatchObject({ pattern: "/notes", search: { q: "mine" } })
  // Going to the address that is already there adds no second entry.
  await router.navigate({ href: "/notes?q=mine&x=1" })
  expect(window.history.length).toBe(entries + 1)

  await router.navigate({ href: "/o/a%20b/z/c", replace: true })
  expect(shown(router)?.params).toEqual({ objectId: "a b", zoomId: "c" })
  expect(window.history.length).toBe(entries + 1)
  await router.navigate({ href: "/old/d" })
  expect(address()).toBe("?debug&q=page#/o/d")
  // No row for objects fits this path, so `$` leads to `/`, which leads on to `/journal`.
  await router.navigate({ href: "/o/d/unknown" })
  expect(address()).toBe("?debug&q=page#/journal")
})

test("the place before stays until the next is prepared, unless the user has gone on", async () => {
  const ends = new Map<string, () => void>()
  const seen: string[] = []
  // Keeps the end of each preparation in `ends`, so the test decides when it finishes. The promise
  // yields a function that notes the path in `seen` when the router calls it.
  const prepare: Route["prepare"] = ({ pathname }) =>
    new Promise(resolve => void ends.set(pathname, () => resolve(() => seen.push(pathname))))
  const router = createRouter({
    "/slow": { screen: Screen, prepare },
    "/slower": { screen: Screen, prepare },
    $: { screen: Screen },
  })
  await router.load()
  const slow = router.navigate({ href: "/slow" })
  // The location moves at once, while `shown` waits for the preparation.
  expect([router.state.location.pathname, shown(router)?.pathname]).toEqual(["/slow", "/"])
  const slower = router.navigate({ href: "/slower" })
  // The first place gets ready after the user has gone on, so it is neither shown nor has its
  // function called; `seen` ends with `/slower` alone.
  ends.get("/slow")!()
  await slow
  expect(shown(router)?.pathname).toBe("/")
  ends.get("/slower")!()
  await slower
  expect(shown(router)?.pathname).toBe("/slower")
  expect(seen).toEqual(["/slower"])
})

test("the shown note takes presses again when the user comes back before another one is there", async () => {
  let isSlow = false
  // Once slow, a preparation never ends, so the later navigations can't be awaited.
  const prepare: Route["prepare"] = () => (isSlow ? new Promise(() => {}) : undefined)
  const router = createRouter({ "/o/$objectId": { screen: Screen, prepare }, $: {} })
  await router.navigate({ href: "/o/shown" })
  isSlow = true
  void router.navigate({ href: "/o/other" })
  expect(isNoteOnItsWay(router.state)).toBe(true)
  // This preparation hangs as well, yet no note is on its way, because the place asked for is the
  // one still shown.
  void router.navigate({ href: "/o/shown" })
  expect(isNoteOnItsWay(router.state)).toBe(false)
})
