// @vitest-environment happy-dom
import { createRootRoute, createRoute, createRouter, redirect } from "@tanstack/react-router"
import { expect, test } from "vitest"
import { createHashHistory, readHashLocation } from "./hashHistory.ts"
import { navigateToHref, navigateToObject, setRouter } from "./router.ts"

// In the last row the text after the first # splits into "/o/a?x=1", "top" and "end". The query is
// cut off at index 4, and the other two are joined again as "#top#end".
test.each([
  ["", "/", "", ""],
  ["#/notes?q=x", "/notes", "?q=x", ""],
  ["#/o/a?x=1#top#end", "/o/a", "?x=1", "#top#end"],
])("the address %j", (hash, pathname, search, inner) => {
  const { state, ...location } = readHashLocation(hash, { __TSR_index: 0 })
  expect(location).toEqual({ pathname, search, hash: inner, href: pathname + search + inner })
})

test("the query of the page stays out of the routes and lives through every navigation", async () => {
  // The page's query has a `q` of its own, so that a mix-up with the `q` of a route would show.
  window.location.href = "http://localhost/app/?debug&q=page"
  const root = createRootRoute()
  const route = (path: string) => createRoute({ getParentRoute: () => root, path })
  const home = createRoute({
    getParentRoute: () => root,
    path: "/",
    beforeLoad: () => {
      throw redirect({ to: "/journal", replace: true })
    },
  })
  const routes = [home, ...["/journal", "/notes", "/o/$objectId"].map(route)]
  const history = createHashHistory()
  const router = createRouter({ routeTree: root.addChildren(routes), history })
  setRouter(router)
  const entries = window.history.length
  const address = async () => {
    await router.load()
    // The history puts off writing the address, so it is flushed before the address is read.
    router.history.flush()
    return window.location.href.replace("http://localhost/app/", "")
  }
  expect(await address()).toBe("?debug&q=page#/journal")
  // The redirect from / replaces its entry. With an added one, going back would lead to / and
  // straight into the redirect again.
  expect(window.history.length).toBe(entries)
  expect(router.state.location.search).toEqual({})
  navigateToHref("/notes?q=mine")
  expect(await address()).toBe("?debug&q=page#/notes?q=mine")
  expect(router.state.location.search).toEqual({ q: "mine" })
  navigateToObject("a")
  expect(await address()).toBe("?debug&q=page#/o/a")
  expect(router.state.matches.at(-1)?.params).toEqual({ objectId: "a" })
  // Takes the history's listeners off the window and gives `pushState` and `replaceState` back.
  history.destroy()
})
