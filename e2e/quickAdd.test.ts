/*
 * Adds tasks by typing them into the quick-add field, which the key t opens, and checks what is
 * read out of the words. The first test types while the page is still loading, the others go
 * through dates, chips, marks and the keys that dismiss them. All share one app, and wait until
 * everything is saved before they load another address.
 */
import { afterAll, beforeAll, expect, test } from "vitest"
import { collectErrors, goTo, openApp, type TestApp, waitUntilSaved } from "./browser.ts"
import { shareDevice } from "./seedNotes.ts"

let app: TestApp

beforeAll(async () => {
  app = await openApp()
})
afterAll(() => app.close())

const showNotes = shareDevice(() => app)

test.each(["as soon as the page shows", "before the application is there"])(
  "a task that is typed %s is there",
  async moment => {
    const { page } = await showNotes([{ title: "Plans" }])
    await goTo(page, "/tasks")
    await page.getByRole("heading", { name: "Today" }).first().waitFor()
    await waitUntilSaved(page)
    const isEarly = moment === "before the application is there"
    // The promise's function runs at once, so this already holds the real resolve when it is
    // called further down. If no scripts are held back, the call has no effect.
    let letThrough = () => {}
    const typed = new Promise<void>(resolve => {
      letThrough = resolve
    })
    if (isEarly) {
      // Holds back the scripts until the typing is over, so the keys meet a page without its
      // application.
      await page.route("**/assets/*.js", async route => {
        await typed
        await route.continue()
      })
    }
    // The load event can't come while scripts are held back, so waiting for it would never end.
    await page.reload({ waitUntil: "commit" })
    const sign = isEarly
      ? page.locator(".skeleton-page")
      : page.getByRole("heading", { name: "Today" })
    await sign.first().waitFor()
    await page.keyboard.press("t")
    await page.keyboard.type(`Call the plumber ${moment}`)
    await page.keyboard.press("Enter")
    letThrough()
    await page
      .locator("[data-task-row]")
      .filter({ hasText: `Call the plumber ${moment}` })
      .waitFor()
  },
)

test("one line typed anywhere becomes a task with its date, place and note", async () => {
  const { page } = await showNotes([{ title: "Plans" }])
  const errors = collectErrors(page)
  const field = page.getByRole("combobox", { name: "Quick add task" })
  const chips = page.locator("[data-chips]")
  await waitUntilSaved(page)
  await page.goto("/app/?debug#/tasks?s=next")

  await page.getByRole("heading", { name: "Next" }).click()
  await page.keyboard.press("t")
  await field.waitFor()
  await page.keyboard.type("tomorrow 3pm-5pm Write the report !1 every fri due 12-30")
  // The date with its times, the !1, the repetition and the deadline make four.
  expect(await chips.locator("[data-kind]").count()).toBe(4)
  // The first Escape drops what was read and keeps the field; the second one closes it.
  await page.keyboard.press("Escape")
  await chips.locator("[data-kind]").first().waitFor({ state: "detached" })
  await page.keyboard.press("Escape")
  await field.waitFor({ state: "detached" })

  await page.keyboard.press("t")
  await page.keyboard.type("tomorrow Write the report")
  await page.keyboard.press("Enter")
  const row = page.locator("[data-task-row]").filter({ hasText: "Write the report" })
  await row.filter({ hasText: "Tomorrow" }).waitFor()

  // The same words as in the task before, apart from the capital, bring up the alert. Changing
  // them takes it away.
  await page.keyboard.press("t")
  await page.keyboard.type("write the report")
  await page.keyboard.press("Enter")
  await page.getByRole("alert").waitFor()
  await page.keyboard.type(" again")
  await page.getByRole("alert").waitFor({ state: "detached" })
  await page.keyboard.type(" @")
  await page.keyboard.press("Backspace")
  await page.keyboard.press("ControlOrMeta+Enter")
  await page.waitForURL(/#\/o\//)
  await page.getByRole("textbox", { name: "Title" }).first().waitFor()
  expect(errors).toEqual([])
})

test("the field marks what was read, and a deadline alone plans nothing for today", async () => {
  const { page } = await showNotes([{ title: "王敏" }])
  const field = page.getByRole("combobox", { name: "Quick add task" })
  const marks = page.locator(".quick-add-marks mark")
  const rows = page.locator("[data-task-row]")
  await waitUntilSaved(page)
  await page.goto("/app/?debug#/tasks?s=today")
  await page.getByRole("heading", { name: "Today" }).first().click()

  await page.keyboard.press("t")
  await field.waitFor()
  // Inserted as text, since these characters have no keys of their own to press.
  await page.keyboard.insertText("明天下午3点 给@王")
  expect(await marks.allInnerTexts()).toEqual(["明天", "下午3点"])
  await page.keyboard.press("Enter")
  await page.locator("[data-context]").filter({ hasText: "王敏" }).waitFor()
  expect(await field.inputValue()).toBe("明天下午3点 给")
  await page.keyboard.insertText("她回电")
  // From here the date counts as ordinary words, which is why the task's title still contains it.
  await page.keyboard.press("Escape")
  expect(await marks.count()).toBe(0)
  await page.keyboard.press("Enter")
  await rows.filter({ hasText: "明天下午3点 给她回电" }).waitFor()

  await page.keyboard.press("t")
  await page.keyboard.insertText("论文修改周五前交")
  await page.keyboard.press("Enter")
  await page.keyboard.press("t")
  await page.keyboard.insertText("买菜")
  await page.keyboard.press("Enter")
  // This task was typed after the one about the paper, so once it shows, the absence of the other
  // isn't just a matter of time.
  await rows.filter({ hasText: "买菜" }).waitFor()
  expect(await rows.filter({ hasText: "论文" }).count()).toBe(0)
  await page.goto("/app/?debug#/tasks?s=upcoming")
  // The words for the deadline, “周五前”, have been taken out of the title.
  await rows.filter({ hasText: "论文修改交" }).waitFor()
})
