// @vitest-environment happy-dom
import { beforeEach, expect, test, vi } from "vitest"

/** The media queries of this test, with the answers that it gives to them. */
const system = new Map<string, { matches: boolean; listeners: Set<() => void> }>()
/**
 * The query must already have gone through the stubbed `matchMedia`, or there is no state to
 * change. `matches` is set before the listeners run, because they work out the theme anew from it.
 */
const answer = (query: string, matches: boolean) => {
  const state = system.get(query)!
  state.matches = matches
  for (const listener of state.listeners) listener()
}
const darkQuery = "(prefers-color-scheme: dark)"
const contrastQuery = "(prefers-contrast: more)"

/**
 * The reset makes themeStore.ts run again, and it reads local storage while it is imported, so a
 * test must store its values before calling this. `tellFollowers` is imported after the reset too:
 * a static import would belong to another instance of preference.ts, without the store's
 * followers.
 */
const load = async () => {
  vi.resetModules()
  const store = await import("./themeStore.ts")
  const { tellFollowers } = await import("#data/prefs/preference.ts")
  store.initTheme(() => [])
  return { ...store, tellFollowers }
}

const look = () => {
  const { dataset, classList, style } = document.documentElement
  const { theme, appearance, contrast, themeFonts } = dataset
  return {
    theme,
    appearance,
    contrast,
    fonts: themeFonts !== undefined,
    dark: classList.contains("dark"),
    scheme: style.colorScheme,
  }
}

beforeEach(() => {
  localStorage.clear()
  system.clear()
  vi.stubGlobal("matchMedia", (query: string) => {
    const state = { matches: false, listeners: new Set<() => void>() }
    system.set(query, state)
    return {
      // A getter, so that an object handed out earlier still gives the latest answer; a plain
      // property would stay false.
      get matches() {
        return state.matches
      },
      addEventListener: (_: string, listener: () => void) => state.listeners.add(listener),
    }
  })
})

test("the page follows the system until the user decides", async () => {
  const { setColorMode, setContrast, toggleDarkMode } = await load()
  expect(look()).toMatchObject({ theme: "default", appearance: "system", dark: false })
  answer(darkQuery, true)
  expect(look()).toMatchObject({ dark: true, scheme: "dark", appearance: "system" })
  // The toggle goes by what is shown, not by the mode: "system" is showing dark here, so it
  // chooses "light".
  toggleDarkMode()
  expect(look()).toMatchObject({ dark: false, scheme: "light", appearance: "light" })
  expect(localStorage.getItem("plenk-os:theme")).toBe("light")
  setColorMode("system")

  setContrast("system")
  expect(look().contrast).toBeUndefined()
  answer(contrastQuery, true)
  expect(look().contrast).toBe("high")
  answer(contrastQuery, false)
  expect(look().contrast).toBeUndefined()
})

test("a dark theme stays dark and keeps the user's mode", async () => {
  const { setColorTheme, toggleDarkMode } = await load()
  setColorTheme("matrix")
  // The page is dark already, so the toggle stores "light", although this theme goes on showing
  // dark.
  toggleDarkMode()
  expect(look()).toMatchObject({ theme: "matrix", dark: true, appearance: "dark", fonts: true })
  expect(localStorage.getItem("plenk-os:theme")).toBe("light")
})

test("a user theme shows once it is known; a choice from another device shows at once", async () => {
  localStorage.setItem("plenk-os:color-theme", "user-sea")
  const { setUserThemeDefs, themeStore, tellFollowers } = await load()
  expect(look().theme).toBe("default")
  expect(themeStore.getState().theme).toBe("user-sea")
  setUserThemeDefs([{ id: "user-sea", name: "Sea", schemes: ["dark"], fonts: false }])
  expect(look()).toMatchObject({ theme: "user-sea", dark: true })

  localStorage.setItem("plenk-os:color-theme", "nord")
  // Writing to local storage directly tells nobody; this call makes the store read the stored
  // choice again.
  tellFollowers(["plenk-os:color-theme"])
  expect(look()).toMatchObject({ theme: "nord", dark: false })
})
