import { safeSessionStorage, storedText } from "#data/prefs/localValues.ts"
import { signInPath } from "#exchange/serverTerms.ts"
import { languageKey, pickLanguage, supportedLanguages } from "#model/i18n/languages.ts"
import { loadableTexts } from "#model/i18n/texts/loadable.ts"
import { pause } from "#shared/lib/pause.ts"

/** How long the page waits before each time that it loads again by itself. */
const pausesMs = [2000, 4000, 8000]

const storedTries = storedText("plenk-os:load-tries", safeSessionStorage)

/** How often in a row the page has loaded again by itself. A reload by the user begins anew. */
export const tries = Number(storedTries.read())
storedTries.remove()

/** Whether the application is stored on the device. */
const hasCopy = (): boolean => Boolean(navigator.serviceWorker?.controller)

const isServerThere = async (): Promise<boolean> => {
  try {
    return (await fetch(location.pathname, { method: "HEAD", cache: "no-store" })).ok
  } catch {
    return false
  }
}

/** The user's language, without the application, which isn't there. */
const readLanguage = () => {
  const language = pickLanguage(navigator.languages, storedText(languageKey).read())
  const column = supportedLanguages.findIndex(({ code }) => code === language)
  return { language, column }
}

const wait = ".skeleton-page + p"

const showNotice = (): void => {
  const { language, column } = readLanguage()
  const notice = document.createElement("div")
  notice.role = "alert"
  notice.lang = language
  notice.className =
    "fixed inset-x-4 top-1/3 z-50 mx-auto flex w-fit flex-wrap items-center gap-x-3.5 gap-y-2 rounded-lg bg-muted px-3.5 py-2.5 text-sm text-foreground shadow-lg"
  const button = document.createElement("button")
  button.className =
    "h-8 rounded-md bg-primary px-3 font-medium text-primary-foreground pointer-coarse:h-11"
  button.textContent = loadableTexts["loadable.reload"][column]!
  button.addEventListener("click", () => location.reload())
  notice.append(loadableTexts["loadable.incomplete"][column]!, button)
  document.querySelector(wait)?.remove()
  // The page may have no body yet.
  document.documentElement.append(notice)
}

let isCalled = false

/** Says below the grey lines why a new device waits. The application takes their place, and the text's. */
export const explainWait = (): void => {
  // With a stored copy it isn't the first time.
  if (isCalled || hasCopy()) return
  const { language, column } = readLanguage()
  const text = document.createElement("p")
  text.role = "status"
  text.lang = language
  text.textContent = loadableTexts["loadable.firstTime"][column]!
  document.querySelector(".skeleton-page")?.after(text)
}

/**
 * Reloads a page that came without its scripts, as when the server ended between the two for an update.
 * Words that were typed meanwhile are stored, and the next page has them. If the scripts stay away, as when
 * something blocks them, the page says so and leaves the next try to the user.
 */
export const loadAgain = async (): Promise<void> => {
  // The form for signing in works without scripts, and may be filled in.
  if (isCalled || location.pathname === signInPath) return
  isCalled = true
  const pauseMs = pausesMs[tries]
  if (pauseMs) {
    do await pause(pauseMs)
    while (!hasCopy() && !(await isServerThere()))
  }
  if (pauseMs && storedTries.write(String(tries + 1))) location.reload()
  else showNotice()
}
