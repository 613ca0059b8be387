/** This script is in the page itself, since it watches whether the application's own files arrive. */
import { loadAgain } from "./loadAgain.ts"

const isReloaded = performance
  .getEntriesByType("navigation")
  .some(entry => "type" in entry && entry.type === "reload")

/**
 * The page's own scripts and styles. Browser extensions add others, which may fail each time. They can also
 * block a style sheet for good: the page then stays after one reload, since one can write without styles.
 */
const isNeeded = (target: EventTarget | null): boolean => {
  const isStyle = target instanceof HTMLLinkElement && target.rel === "stylesheet" && !isReloaded
  const address = target instanceof HTMLScriptElement ? target.src : isStyle ? target.href : ""
  return address.startsWith(location.origin)
}

const listening = new AbortController()
const { signal } = listening
const onError = ({ target }: Event) => {
  if (!isNeeded(target)) return
  listening.abort()
  void loadAgain()
}
addEventListener("error", onError, { capture: true, signal })
// From then on, files are only missing where a screen asks for them, and says so.
addEventListener("load", () => listening.abort(), { signal })
