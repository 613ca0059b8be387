// @vitest-environment happy-dom
import { beforeEach, expect, test, vi } from "vitest"
import { defaultThemeFonts } from "#shared/lib/theme/themeShape.ts"
// Each test loads it anew; read once here, that takes no time.
import "./userThemes.ts"

const load = async (stored: unknown) => {
  vi.resetModules()
  const { dataStore } = await import("#data/store/dataStore.ts")
  const value = stored === null ? null : JSON.stringify(stored)
  vi.spyOn(dataStore, "getSetting").mockResolvedValue({ value })
  const write = vi.spyOn(dataStore, "setSetting").mockResolvedValue(undefined as never)
  const written = () => JSON.parse(String(write.mock.lastCall?.[0].value)) as { id: string }[]
  return {
    ...(await import("./userThemes.ts")),
    ...(await import("#core/navigation/theme/themeStore.ts")),
    ...(await import("#core/navigation/theme/userThemeCache.ts")),
    write,
    written,
  }
}

const theme = (id: string, change: object = {}) => ({
  kind: "plenk-os-theme",
  themeApi: 1,
  name: id,
  scheme: "light" as const,
  colors: {},
  fonts: defaultThemeFonts,
  radius: 1 as const,
  edited: [],
  id,
  ...change,
})

beforeEach(() => {
  localStorage.clear()
  vi.useFakeTimers()
})

test("a theme that was deleted on another device leaves this one too", async () => {
  const defs = [{ id: "user-a", name: "Mine", schemes: ["light"], fonts: false }]
  localStorage.setItem("plenk-os:user-themes", JSON.stringify({ css: ":root {}", defs }))
  const { initTheme, loadCachedUserThemes, allThemes, loadUserThemes } = await load(null)
  initTheme(loadCachedUserThemes)
  const hasOwn = () => allThemes().some(({ id }) => id === "user-a")
  expect(hasOwn()).toBe(true)
  await loadUserThemes()
  expect(hasOwn()).toBe(false)
  expect(loadCachedUserThemes()).toEqual([])
})

test("a theme made before the others were read joins them", async () => {
  const { saveUserThemes, loadUserThemes, write, written } = await load([theme("a")])
  saveUserThemes([theme("b")])
  await vi.runAllTimersAsync()
  expect(write).not.toHaveBeenCalled()
  await loadUserThemes()
  await vi.runAllTimersAsync()
  expect(written().map(({ id }) => id)).toEqual(["a", "b"])
})

test("a theme of a newer version is written back as it was", async () => {
  const newer = theme("new", { themeApi: 2, shadow: "deep" })
  const { userThemesStore, updateUserTheme, loadUserThemes, written } = await load([
    newer,
    theme("a"),
  ])
  await loadUserThemes()
  expect(userThemesStore.getState().list.map(({ id }) => id)).toEqual(["a"])
  updateUserTheme("a", now => ({ ...now, name: "Other" }))
  await vi.runAllTimersAsync()
  expect(written()).toEqual([newer, expect.objectContaining({ id: "a", name: "Other" })])
})

test("colours that are changed quickly neither fall back nor mix", async () => {
  const { userThemesStore, updateUserTheme, loadUserThemes, write } = await load([theme("a")])
  await loadUserThemes()
  const ends: (() => void)[] = []
  write.mockImplementation(
    () => new Promise(resolve => ends.push(() => resolve(undefined as never))),
  )
  for (const name of ["First", "Second"]) {
    updateUserTheme("a", now => ({ ...now, name }))
    await vi.runAllTimersAsync()
  }
  const [first, second] = write.mock.calls.map(([setting]) => setting)
  expect(second?.seen).toBe(first?.value)
  // What is read between the two is older than what is shown.
  ends[0]?.()
  await vi.runAllTimersAsync()
  await loadUserThemes()
  expect(userThemesStore.getState().list[0]?.name).toBe("Second")
})
