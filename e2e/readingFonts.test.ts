import { afterAll, beforeAll, expect, test } from "vitest"
import { accessProblems, collectErrors, openApp, openNote, type TestApp } from "./browser.ts"
import { openWithNotes } from "./seedNotes.ts"

let app: TestApp

beforeAll(async () => {
  app = await openApp()
})
afterAll(() => app.close())

test("a reading font is downloaded once it is chosen, and stays", async () => {
  const { device, ids } = await openWithNotes(app, "Reader", [{ title: "夜航", lines: ["风沙"] }])
  const page = await openNote(device, ids.夜航)
  const errors = collectErrors(page)
  const files: string[] = []
  page.on("request", request => {
    const [, file] = request.url().split("/app/fonts/")
    if (file) files.push(file)
  })
  await page.getByText("风沙").waitFor()
  expect(files).toEqual([])

  await page
    .getByRole("button", { name: /Reader/ })
    .first()
    .click()
  await page.getByRole("menuitem", { name: "Settings" }).click()
  const font = page.getByRole("radio", { name: /霞鹜文楷/ })
  await font.waitFor()
  expect(files.filter(file => file.includes("3500"))).toEqual([])
  const loaded = page.waitForResponse(/lxgw-wenkai-3500/)
  await font.click()
  expect((await loaded).ok()).toBe(true)
  expect(await accessProblems(page)).toEqual([])

  await page.reload()
  await page.getByText("风沙").waitFor()
  const hasFont = () => document.fonts.check('16px "LXGW WenKai Reading"', "风")
  await page.waitForFunction(hasFont)
  expect(await page.locator("html").getAttribute("data-reading-font")).toBe("wenkai")
  expect(errors).toEqual([])
})
