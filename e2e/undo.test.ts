import type { Page } from "playwright-core"
import { afterAll, beforeAll, expect, test } from "vitest"
import { collectErrors, goTo, openApp, outline, type TestApp, waitUntilSaved } from "./browser.ts"
import { shareDevice } from "./seedNotes.ts"

let app: TestApp

beforeAll(async () => {
  app = await openApp()
})
afterAll(() => app.close())

const showNotes = shareDevice(() => app)

const line = (page: Page, text: string) =>
  page.locator(`${outline} [data-block-text]`).getByText(text, { exact: true })

/** Writes in the second line of a new note, then makes a task of the first. */
const writeAndMakeTask = async () => {
  const { device, page } = await showNotes([{ title: "Plan", lines: ["Buy milk", "Other"] }])
  await line(page, "Other").click()
  await page.keyboard.press("End")
  await page.keyboard.type(" words")
  await line(page, "Buy milk").click()
  await page.keyboard.press("Control+k")
  await page.keyboard.type("convert")
  await page.getByText("Turn into a task").click()
  const task = page.locator("[data-task-block]")
  await task.waitFor()
  return { device, page, task }
}

test("what one types while a line becomes a task shows behind its text", async () => {
  const { device, page } = await showNotes([{ title: "Plan", lines: ["Buy milk"] }])
  await line(page, "Buy milk").click()
  await page.keyboard.press("End")
  await page.keyboard.press("Control+k")
  await page.keyboard.type("convert")
  const choice = page.getByText("Turn into a task")
  await choice.waitFor()
  const devtools = await device.newCDPSession(page)
  await devtools.send("Emulation.setCPUThrottlingRate", { rate: 6 })
  const shown = page.waitForFunction(() => {
    const field = document.activeElement
    return field?.matches("body > textarea") && getComputedStyle(field).opacity === "1"
  })
  await choice.click()
  await page.keyboard.type(" for tea")
  await shown
  const title = page.locator("[data-task-block] input")
  await title.waitFor()
  await expect.poll(() => title.inputValue(), { timeout: 20_000 }).toBe("Buy milk for tea")
  await devtools.send("Emulation.setCPUThrottlingRate", { rate: 1 })
})

test("each undo takes back the last deed: a task's date, its making, and the words before", async () => {
  const { page, task } = await writeAndMakeTask()
  const errors = collectErrors(page)
  await task.hover()
  await task.getByRole("button", { name: "Task menu" }).click()
  await page.getByRole("menuitem", { name: /^Date/ }).click()
  await page.getByRole("menuitem", { name: "Tomorrow" }).click()
  await task.getByText("Tomorrow").waitFor()
  await page.keyboard.press("Control+z")
  await task.getByText("Tomorrow").waitFor({ state: "detached" })
  await page.keyboard.press("Control+z")
  await line(page, "Buy milk").waitFor()
  await page.keyboard.press("Control+z")
  await line(page, "Other").waitFor()
  expect(errors).toEqual([])
})

test("a change that is undone out of sight is named, and the message leads there", async () => {
  const { page, ids } = await showNotes([
    { title: "Plan", lines: ["Here"] },
    { title: "Idea", lines: ["There"] },
  ])
  await goTo(page, `/o/${ids.Idea}`)
  await line(page, "There").click()
  await page.keyboard.press("End")
  await page.keyboard.insertText(" and then")
  await page.getByRole("textbox", { name: "Title" }).first().fill("Thought")
  await page.keyboard.press("Enter")
  await goTo(page, `/o/${ids.Plan}`)
  await line(page, "Here").waitFor()
  const notice = (title: string) =>
    page.locator("[data-sonner-toast]").filter({ hasText: `Undid a change in “${title}”` })
  await page.keyboard.press("Control+z")
  await notice("Idea").waitFor()
  await page.keyboard.press("Control+z")
  await notice("Idea").getByRole("button", { name: "Open" }).click()
  await line(page, "There").waitFor()
})

test("in a field, undo takes back what was made from there, and nothing from before", async () => {
  const { page, ids } = await showNotes([{ title: "Plan", lines: ["Apple pie"] }])
  await line(page, "Apple pie").click()
  await page.keyboard.press("Control+h")
  await page.keyboard.type("apple")
  await page.getByPlaceholder("Replace with").click()
  await page.keyboard.type("Cherry")
  await page.getByRole("button", { name: "Replace all" }).click()
  await line(page, "Cherry pie").waitFor()
  await page.keyboard.press("Control+z")
  await line(page, "Apple pie").waitFor()
  await page.keyboard.press("Control+Shift+z")
  await line(page, "Cherry pie").waitFor()
  await page.keyboard.press("Escape")

  await goTo(page, "/tasks?s=all")
  await page.getByRole("button", { name: "New task" }).click()
  const task = (title: string) => page.locator("[data-task-row]").filter({ hasText: title })
  for (const title of ["Shopping", "Laundry"]) {
    await page.keyboard.type(title)
    await page.keyboard.press("Enter")
    await task(title).waitFor()
  }
  for (const title of ["Laundry", "Shopping"]) {
    await page.keyboard.press("Control+z")
    await task(title).waitFor({ state: "detached" })
  }
  await page.keyboard.press("Control+z")
  await goTo(page, `/o/${ids.Plan}`)
  await line(page, "Cherry pie").waitFor()
})

test("a new note goes to the trash with its creation, which its page shows", async () => {
  const { page } = await showNotes([{ title: "Plan", lines: ["Here"] }])
  await page.getByRole("button", { name: /^New note/ }).click()
  await page.getByRole("textbox", { name: "Title of the new note" }).fill("Trip")
  await page.keyboard.press("Enter")
  await page.keyboard.type("Pack bags")
  await line(page, "Pack bags").waitFor()
  await page.keyboard.press("Control+z")
  await line(page, "Pack bags").waitFor({ state: "detached" })
  await page.keyboard.press("Control+z")
  const banner = page.getByText("This note is in the trash")
  await expect.poll(async () => (await banner.boundingBox())?.y).toBeGreaterThan(50)
  await page.keyboard.press("Control+Shift+z")
  await banner.waitFor({ state: "detached" })
})

test("whoever undoes a conversion goes on in the line", async () => {
  const { page } = await writeAndMakeTask()
  const caret = page.locator(`${outline} .ProseMirror-focused`)
  await page.keyboard.press("Control+z")
  await caret.getByText("Buy milk").waitFor()
  await page.keyboard.type(" for")
  await line(page, "Buy milk for").waitFor()
})

test("whoever types on while a conversion is undone writes", async () => {
  const { page } = await writeAndMakeTask()
  await line(page, "Other words").click()
  await page.keyboard.press("End")
  await page.keyboard.press("Control+z")
  await page.keyboard.type(" at once")
  await line(page, "Buy milk").waitFor()
  await line(page, "Other words at once").waitFor()
})

test("offline a conversion says that it has to wait, and what came before is undone", async () => {
  const { device, page, task } = await writeAndMakeTask()
  await waitUntilSaved(page)
  await device.setOffline(true)
  await page.keyboard.press("Control+z")
  await page.getByText("can’t be undone right now").waitFor()
  await page.keyboard.press("Control+z")
  await line(page, "Other").waitFor()
  await task.waitFor()
  await device.setOffline(false)
  await expect
    .poll(async () => {
      await page.keyboard.press("Control+z")
      return line(page, "Buy milk").count()
    })
    .toBe(1)
})
