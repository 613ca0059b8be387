/** This script is in the page itself, since it watches whether the application's own files arrive. */
import { explainWait, loadAgain, tries } from "./loadAgain.ts"

/** For scripts that the application asks for later, while it starts. */
Object.assign(globalThis, { morviLoadAgain: loadAgain })

/**
 * The page's own scripts and styles. Browser extensions add others, which may fail each time. They can also
 * block a style sheet for good: the page then stays after one reload, since one can write without styles.
 */
const isNeeded = (target: EventTarget | null): boolean => {
  const isStyle = target instanceof HTMLLinkElement && target.rel === "stylesheet" && !tries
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

/** After this time, a page without a word would look broken. */
const silenceMs = 3000
setTimeout(explainWait, silenceMs)
