import { signInPath } from "#exchange/serverTerms.ts"
import { pause } from "#shared/lib/pause.ts"

const pauseMs = 2000

const isServerThere = async (): Promise<boolean> => {
  try {
    return (await fetch(location.pathname, { method: "HEAD", cache: "no-store" })).ok
  } catch {
    return false
  }
}

/**
 * Reloads a page that came without its scripts, as when the server ended between the two for an update.
 * Words that were typed meanwhile are stored, and the next page has them.
 */
export const loadAgain = async (): Promise<void> => {
  // The form for signing in works without scripts, and may be filled in.
  if (location.pathname === signInPath) return
  const hasCopy = Boolean(navigator.serviceWorker?.controller)
  do await pause(pauseMs)
  while (!hasCopy && !(await isServerThere()))
  location.reload()
}
