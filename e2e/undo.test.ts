import type { Page } from "playwright-core"
import { afterAll, beforeAll, expect, test } from "vitest"
import { newCustomClass } from "#model/objects/classDefinitions.ts"
import { addOption, addProperty } from "#model/objects/classEditing.ts"
import {
  collectErrors,
  goTo,
  openApp,
  openNote,
  outline,
  type TestApp,
  waitUntilSaved,
} from "./browser.ts"
import { openWithNotes, shareDevice } from "./seedNotes.ts"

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

test("what one types while a line becomes a task stands in its title", async () => {
  const { device, page } = await showNotes([{ title: "Plan", lines: ["Buy milk"] }])
  await line(page, "Buy milk").click()
  await page.keyboard.press("End")
  await page.keyboard.press("Control+k")
  await page.keyboard.type("convert")
  const choice = page.getByText("Turn into a task")
  await choice.waitFor()
  const devtools = await device.newCDPSession(page)
  await devtools.send("Emulation.setCPUThrottlingRate", { rate: 6 })
  await choice.click()
  await page.keyboard.type(" for tea")
  await devtools.send("Emulation.setCPUThrottlingRate", { rate: 1 })
  const title = page.locator("[data-task-block] input")
  await title.waitFor()
  await expect.poll(() => title.inputValue()).toBe("Buy milk for tea")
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

const inPropertyMenu = (property: string, item: string) => async (page: Page) => {
  await page.getByRole("button", { name: `Property “${property}”` }).click()
  await page.getByRole("menuitem", { name: item }).click()
}

const inTypeSettings = async (page: Page) => {
  await page.locator("[data-property=type]").hover()
  await page.getByRole("button", { name: "Type settings" }).click()
}

/** What one can do to a type from a note and in the settings. */
const typeDeeds: Readonly<Record<string, (page: Page) => Promise<unknown>>> = {
  addsProperty: async page => {
    await page.getByRole("button", { name: "Add property" }).click()
    await page.keyboard.type("Source")
    await page.getByRole("button", { name: "Text", exact: true }).click()
  },
  renamesProperty: async page => {
    await inPropertyMenu("Time", "Rename")(page)
    await page.keyboard.type("Minutes")
    await page.keyboard.press("Enter")
  },
  hidesProperty: async page => {
    await inPropertyMenu("Time", "Visibility")(page)
    await page.getByRole("menuitemradio", { name: "Hide", exact: true }).click()
  },
  deletesProperty: async page => {
    await inPropertyMenu("Time", "Delete")(page)
    await page.getByRole("alertdialog").getByRole("button", { name: "Delete" }).click()
  },
  duplicatesProperty: inPropertyMenu("Time", "Duplicate"),
  makesOption: async page => {
    await page.locator("[data-label-picker=course]").click()
    await page.keyboard.type("Vegan")
    await page.keyboard.press("Enter")
  },
  movesProperty: async page => {
    await inTypeSettings(page)
    await page.getByRole("button", { name: "Move “Time” down" }).click()
  },
  renamesType: async page => {
    await inTypeSettings(page)
    await page.getByRole("textbox", { name: "Type name" }).fill("Dish")
    await page.keyboard.press("Enter")
  },
}

test("undo takes back what one did to a type, with its values, and no words of another note", async () => {
  const type = newCustomClass("b1f6a7de-6f0e-4b1c-9d0e-0f1f9c7c3a10", "Recipe", 1)
  const withTime = addProperty(type, "time", "number", "Time")
  const withCourse = addProperty(withTime, "course", "label", "Course")
  const recipe = addOption(withCourse, "course", { id: "main", name: "Main", color: "red" })
  const notes = [
    { title: "Plan", lines: ["Here"] },
    { title: "Soup", classId: type.id, properties: { time: 40, course: ["main"] } },
  ]
  const { device, ids } = await openWithNotes(app, "Cook", notes, {}, [recipe])
  const page = await openNote(device, ids.Plan)
  await line(page, "Here").click()
  await page.keyboard.press("End")
  await page.keyboard.insertText(" and there")
  await goTo(page, `/o/${ids.Soup}`)
  await page.getByRole("button", { name: "Expand properties" }).click()
  const look = () => page.locator("[data-meta]").first().innerText()
  const first = await look()
  for (const [name, act] of Object.entries(typeDeeds)) {
    await act(page)
    await expect.poll(look, { message: name }).not.toBe(first)
    await page.keyboard.press("Control+z")
    await expect.poll(look, { message: `${name}, undone` }).toBe(first)
    await page.keyboard.press("Escape")
    await page.getByRole("dialog").waitFor({ state: "detached" })
  }
  await typeDeeds.deletesProperty!(page)
  await expect.poll(look).not.toBe(first)
  await goTo(page, "/tasks")
  for (const changed of ["Recipe", "Plan"]) {
    await page.keyboard.press("Control+z")
    await page.getByText(`Undid a change in “${changed}”`).waitFor()
  }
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
