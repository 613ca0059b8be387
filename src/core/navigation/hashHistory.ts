import {
  createBrowserHistory,
  type HistoryLocation,
  type RouterHistory,
} from "@tanstack/react-router"

/**
 * The place in the application as the page's address holds it: "#/notes?q=x#top" is the path /notes
 * with its query and a hash of its own.
 */
export const readHashLocation = (
  pageHash: string,
  state: HistoryLocation["state"],
): HistoryLocation => {
  const [route = "", ...rest] = pageHash.replace(/^#/, "").split("#")
  const inner = route || "/"
  const hash = rest.length ? `#${rest.join("#")}` : ""
  const queryAt = inner.indexOf("?")
  return {
    href: inner + hash,
    pathname: queryAt < 0 ? inner : inner.slice(0, queryAt),
    search: queryAt < 0 ? "" : inner.slice(queryAt),
    hash,
    state,
  }
}

/**
 * The router's own hash history reads the page's query as that of the route. Here the two stay
 * apart, and the page's query with its flags (`?debug`) lives through every navigation.
 */
export const createHashHistory = (page: Window = window): RouterHistory =>
  createBrowserHistory({
    window: page,
    // An address that the user typed, or a plain link, makes an entry without a state.
    parseLocation: () =>
      readHashLocation(page.location.hash, page.history.state ?? { __TSR_index: 0 }),
    createHref: href => `${page.location.pathname}${page.location.search}#${href}`,
  })
