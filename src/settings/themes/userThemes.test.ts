// @vitest-environment happy-dom
import { expect, test, vi } from "vitest"
import { allThemes, initTheme } from "#core/navigation/theme/themeStore.ts"
import { loadCachedUserThemes } from "#core/navigation/theme/userThemeCache.ts"
import { dataStore } from "#data/store/dataStore.ts"
import { userThemes } from "./userThemes.ts"

test("a theme that was deleted on another device leaves this one too", async () => {
  const defs = [{ id: "user-a", name: "Mine", schemes: ["light"], fonts: false }]
  // A copy from an earlier visit. It has to be in place before initTheme gets the function that
  // reads it.
  localStorage.setItem("plenk-os:user-themes", JSON.stringify({ css: ":root {}", defs }))
  vi.spyOn(dataStore, "getSetting").mockResolvedValue({ value: null })
  initTheme(loadCachedUserThemes)
  const hasOwn = () => allThemes().some(({ id }) => id === "user-a")
  expect(hasOwn()).toBe(true)
  // The account has no themes, so the list is empty. That empty list must still reach the store's
  // subscriber, which clears both the offered themes and the stored copy.
  await userThemes.load()
  expect(hasOwn()).toBe(false)
  expect(loadCachedUserThemes()).toEqual([])
})
