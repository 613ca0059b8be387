/*
 * Checks in a browser how wide Chinese marks are drawn and when a reading font is fetched. One app
 * serves the file, and both tests get their page from `showNotes`, which keeps the device and
 * replaces its notes. The second test chooses a font that outlasts a reload, so it has to stay
 * behind the first, whose widths depend on the fonts in use.
 */
import { afterAll, beforeAll, expect, test } from "vitest"
import { accessProblems, collectErrors, openApp, type TestApp } from "./browser.ts"
import { shareDevice } from "./seedNotes.ts"

let app: TestApp

beforeAll(async () => {
  app = await openApp()
})
afterAll(() => app.close())

const showNotes = shareDevice(() => app)

test("only Chinese texts have the wide marks of Chinese", async () => {
  const { page } = await showNotes([{ title: "Marks" }])
  // Before the fonts are loaded, a fallback font would be measured.
  await page.evaluate(() => document.fonts.ready)
  const widths = await page.evaluate(() => {
    const outline = document.querySelector("[data-outline]")!
    const widthOf = (text: string, lang?: string) => {
      const line = document.createElement("span")
      line.dataset.blockText = ""
      line.textContent = text
      if (lang !== undefined) line.lang = lang
      outline.append(line)
      const { width } = line.getBoundingClientRect()
      line.remove()
      return width
    }
    // Without `lang` the span inherits the language around it, while an empty one cuts that off.
    // So the first two widths must agree, and the third must be more than half as wide again.
    return [widthOf("’"), widthOf("’", "en"), widthOf("’", "")]
  })
  expect(widths[0]).toBe(widths[1])
  expect(widths[2]).toBeGreaterThan(1.5 * widths[0]!)
})

// The last test, since the font stays.
test("a reading font is downloaded once it is chosen, and stays", async () => {
  const { name, page } = await showNotes([{ title: "夜航", lines: ["风沙"] }])
  const errors = collectErrors(page)
  const files: string[] = []
  page.on("request", request => {
    const [, file] = request.url().split("/app/fonts/")
    if (file) files.push(file)
  })
  await page.getByText("风沙").waitFor()
  expect(files).toEqual([])

  await page.getByRole("button", { name }).first().click()
  await page.getByRole("menuitem", { name: "Settings" }).click()
  const font = page.getByRole("radio", { name: /霞鹜文楷/ })
  await font.waitFor()
  expect(files.filter(file => file.includes("3500"))).toEqual([])
  // Starts to listen before the click, or the response could pass unnoticed.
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
