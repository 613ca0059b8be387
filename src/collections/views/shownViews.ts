import { useEffect, useState } from "react"
import { recentVisitsStore } from "#core/navigation/notes/recentVisits.ts"
import { useUnfolded } from "#core/navigation/tabs/unfolded.ts"

/** The view that is chosen on the page of each open database. Printing and export use the same view. */
export const shownViews = new Map<string, string>()

/**
 * The view and the search in the list of a page. The page shows them again on return, as from a card of a
 * board. Only the search is gone if the page is opened anew, or it would hide notes that nobody looks for.
 */
export const useShownView = (host: string, objectId: string) => {
  const place = `${host}:${objectId}`
  const [viewId, onViewId] = useUnfolded<string | undefined>(`view:${place}`, undefined)
  const [lastSearch, keepSearch] = useUnfolded(`search:${place}`, "")
  // The way back is no visit that the user has asked for.
  const [q, setSearch] = useState(() =>
    recentVisitsStore.getState().mainIntent?.id === objectId ? "" : lastSearch,
  )
  // Nor may the way back bring a search from before this visit.
  useEffect(() => keepSearch(q), [q])
  return { viewId, onViewId, q, onQ: setSearch }
}
