/*
 * Takes screenshots of a seeded outline in several themes, widths and languages. A table of
 * variants is built first, then each variant gets a device of its own with the same notes, one
 * after the other on a single app. The loop shows the note, then the journal, and then a third
 * view that depends on the width. The pictures go to /tmp/F under the variant's name.
 */
import { openApp, openPage, waitUntilSaved } from "./browser.ts"
import { openWithNotes } from "./seedNotes.ts"
const app = await openApp()
/**
 * An optional regular expression for the variant names: "nord" runs three of them, and without an
 * argument all run.
 */
const only = process.argv[2]
const notes = [
  { title: "Reading list", lines: ["The best outline is the one you return to every morning, and the one that answers at once.", { to: "Deep work" }, "一个好的大纲，每天早上都想打开；中文与 English 混排也要好看。", { to: "Zhang Wei" }, "Short line", { to: "写作计划" }] },
  { title: "Deep work", lines: ["Focus is a skill", { to: "Reading list" }] },
  { title: "Zhang Wei", classId: "RootPerson", lines: ["Met in Shanghai"] },
  { title: "写作计划", classId: "RootProject", lines: ["每天五百字"] },
  { title: "Quarterly review of everything that we have promised to everybody", lines: ["x"] },
]
const variants: Record<string, { w: number; h: number; store: Record<string, string>; locale: string }> = {}
const themes: Record<string, Record<string, string>> = {
  light: { "plenk-os:theme": "light" },
  dark: { "plenk-os:theme": "dark" },
  nord: { "plenk-os:theme": "dark", "plenk-os:color-theme": "nord" },
  hc: { "plenk-os:theme": "light", "plenk-os:contrast": "high" },
  hcdark: { "plenk-os:theme": "dark", "plenk-os:contrast": "high" },
}
// Light comes in both languages at each width, dark only at 1440. Nord is in Chinese, the rest in
// English. That makes 6 + 4 + 3 + 3 + 1 = 17 variants, with names such as "light-390-zh".
for (const [name, store] of Object.entries(themes))
  for (const w of name === "hcdark" ? [1440] : [1440, 1024, 390])
    for (const locale of name === "light" || (name === "dark" && w === 1440) ? ["en-US", "zh-CN"] : [name === "nord" ? "zh-CN" : "en-US"])
      variants[`${name}-${w}-${locale.slice(0, 2)}`] = { w, h: w === 390 ? 844 : 900, store, locale }
for (const [name, v] of Object.entries(variants)) {
  if (only && !new RegExp(only).test(name)) continue
  const { device, ids } = await openWithNotes(app, name, notes, {
    viewport: { width: v.w, height: v.h }, locale: v.locale,
    ...(v.w === 390 && { hasTouch: true, isMobile: true }),
  })
  // This runs before the page's own scripts, so the theme is there when they first read it. It
  // runs again at later page loads, hence keys that exist are kept.
  await device.addInitScript(s => { for (const [k, x] of Object.entries(s)) if (localStorage.getItem(k) === null) localStorage.setItem(k, x) }, v.store)
  const page = await openPage(device, `/o/${ids["Reading list"]}`)
  await waitUntilSaved(page)
  await page.locator("[data-first-sync]").waitFor({ state: "detached" })
  await page.waitForTimeout(700)
  await page.screenshot({ path: `/tmp/F/${name}-note.png` })
  await page.goto("/app/?debug#/journal"); await page.waitForTimeout(900)
  await page.screenshot({ path: `/tmp/F/${name}-journal.png` })
  if (v.w !== 390) {
    await page.goto(`/app/?debug#/o/${ids["Reading list"]}`); await page.waitForTimeout(500)
    await page.getByRole("main").locator("a", { hasText: "Deep work" }).first().click({ modifiers: ["Shift"] })
    await page.waitForTimeout(700)
    await page.screenshot({ path: `/tmp/F/${name}-panel.png` })
  } else {
    await page.locator("[data-slot=sidebar-inset] header button, [data-slot=sidebar-inset] button").first().click()
    await page.waitForTimeout(500)
    await page.screenshot({ path: `/tmp/F/${name}-sheet.png` })
  }
  await device.close()
}
await app.close()
