/** Single letters are commands only after the user has left the text on purpose. */
import type { CDPSession, Page } from "playwright-core"
import { afterAll, afterEach, beforeAll, expect, onTestFinished, test } from "vitest"
import { newCustomClass } from "#model/objects/classDefinitions.ts"
import type { PropertyDefinition, PropertyKind } from "#model/objects/propertyKinds.ts"
import { openForAllTests } from "./beginAnew.ts"
import {
  collectErrors,
  openApp,
  openNote,
  outline,
  showPlace,
  type TestApp,
  titleField,
  writeLine,
} from "./browser.ts"
import { typeAtPace } from "./fastHand.ts"
import { openWithNotes, type SeededDevice } from "./seedNotes.ts"

const property = (kind: PropertyKind, name = ""): PropertyDefinition => ({
  id: name || kind,
  kind,
  name,
  visibility: "always",
})

const company = {
  ...newCustomClass("b1f6a7de-6f0e-4b1c-9d0e-0f1f9c7c3a11", "Company", 1),
  properties: [
    property("text", "City"),
    property("number", "Staff"),
    property("aliases"),
    property("createdAt"),
    { ...property("object", "Rival"), multiple: false, targetClassId: "RootPage" },
    {
      ...property("label", "Stage"),
      multiple: false,
      options: [{ id: "s", name: "Seed", color: "green" }],
    },
  ],
}

/** Entries of a line's menu, and where the next words are written afterwards. */
const menuChoices: readonly (readonly [choices: readonly string[], written: string])[] = [
  [["Block style", "Heading 2"], "Twosad lakes"],
  [["Turn into a task"], "Twosad lakes"],
  [["Move to", "agency"], "Onesad lakes"],
  [["Delete"], "Onesad lakes"],
]
const menuNotes = menuChoices.flatMap((_, index) =>
  ["written", "read", "only read"].map(hand => ({
    title: `${hand} ${index}`,
    classId: company.id,
    // The titles differ, since two tasks can't have the same one.
    lines: ["One", hand === "only read" ? "Two more" : "Two", "Three"],
  })),
)

let app: TestApp
let page: Page
let devtools: CDPSession
let ids: SeededDevice["ids"]
let errors: string[]

beforeAll(async () => {
  app = await openApp()
})
openForAllTests(async () => {
  const notes = [
    { title: "Acme", classId: company.id, lines: ["Soil and seeds", "more"] },
    { title: "Aside" },
    { title: "Elsewhere" },
    { title: "Somewhere" },
    { title: "Searched" },
    { title: "Found", lines: ["Tools"] },
    { title: "Tabs 0" },
    { title: "Tabs 1000" },
    ...menuNotes,
  ]
  const seeded = await openWithNotes(app, "Clerk", notes, { isShared: true }, [company])
  ids = seeded.ids
  page = await openNote(seeded.device, ids.Acme)
  devtools = await page.context().newCDPSession(page)
  errors = collectErrors(page)
  return seeded.device
})
afterAll(() => app.close())
afterEach(() => expect(errors).toEqual([]))

const go = async (place: string) => {
  await showPlace(page, place)
  await page.locator("main [data-block-row], main [data-row]").first().waitFor()
}
const goToNote = async () => {
  await go(`/o/${ids.Acme}`)
  const folded = page.getByRole("button", { name: "Expand properties" })
  if (await folded.count()) await folded.click()
}
const goToTable = () => go(`/notes?type=${company.id}`)

/** Everything that commands of the page could have changed. */
const surroundings = () =>
  page.evaluate(() => ({
    place: location.hash,
    look: document.documentElement.className,
    open: document.querySelectorAll('[role="dialog"], [role="menu"], [data-right-panel]').length,
    sidebar: document.querySelector('[data-slot="sidebar"]')?.getAttribute("data-state"),
    favorites: document.querySelectorAll('[aria-label="Remove from favorites"]').length,
    text: document.querySelector("[data-outline]")?.textContent,
  }))

const words = "sandwich lakes [tax]"

const typeOn = async () => {
  // Waits for fields that close when they are saved.
  await page.waitForTimeout(300)
  const before = await surroundings()
  await page.keyboard.type(words, { delay: 20 })
  await page.keyboard.press("Backspace")
  await page.waitForTimeout(300)
  return [await surroundings(), before]
}

const enter = async (text: string) => {
  await page.keyboard.type(text)
  await page.keyboard.press("Enter")
}

const textbox = (name: string) => page.getByRole("textbox", { name, exact: true })

const findElsewhere = async () => {
  await page.keyboard.press("Control+k")
  await page.getByRole("dialog").waitFor()
  await page.keyboard.type("Elsewhere")
  await page.getByRole("option", { name: "Elsewhere" }).first().waitFor()
  await page.keyboard.press("Enter")
  await page.getByRole("dialog").waitFor({ state: "detached" })
  await page.locator(outline).getByText("A line").waitFor()
}

/** Each of these closes or removes the field that the user has just written in or pressed. */
const doors: Readonly<Record<string, () => Promise<unknown>>> = {
  "a text under the title": async () => {
    await textbox("City").click()
    await enter("Berlin")
  },
  "a number": async () => {
    await textbox("Staff").click()
    await enter("12")
  },
  "an alias": async () => {
    await page.getByRole("button", { name: "Add an alias" }).click()
    await enter("Acme Ltd")
  },
  "the palette, which has opened a note": () => findElsewhere(),
  "a task that the key t has asked for": async () => {
    await page.keyboard.press("Escape")
    await page.keyboard.press("t")
    await page.getByRole("dialog").waitFor()
    await enter("Water the plants")
    await page.getByRole("dialog").waitFor({ state: "detached" })
  },
  "the name of a view": async () => {
    await goToTable()
    await page.locator("[data-notes-toolbar]").getByRole("tab").first().dblclick()
    await enter("Clients")
  },
}

test.each(Object.entries(doors))("who types on behind %s changes nothing", async (_, pass) => {
  await goToNote()
  await pass()
  const [after, before] = await typeOn()
  expect(after).toEqual(before)
  await page.keyboard.press("Escape")
  await page.keyboard.press("a")
  expect((await surroundings()).look).not.toBe(before!.look)
})

test("who has opened a note by the search, or added a task by a button, gives commands at once", async () => {
  await goToNote()
  const dialog = page.getByRole("dialog")
  const addTask = async () => {
    await page.getByRole("button", { name: "Quick add task" }).click()
    await dialog.waitFor()
    await enter(`Task ${Date.now()}`)
    await dialog.waitFor({ state: "detached" })
  }
  const addInList = async () => {
    // Tasks for today would be counted on the sidebar.
    await showPlace(page, "/tasks?s=inbox")
    await page.getByRole("button", { name: "New task" }).first().click()
    await enter(`Task ${Date.now()}`)
    await page.keyboard.press("Enter")
  }
  for (const finish of [findElsewhere, addTask, addInList]) {
    for (const key of ["t", "n"]) {
      await finish()
      await page.keyboard.type(`${key}Paint`)
      await dialog.waitFor()
      await expect
        .poll(() => page.evaluate(() => (document.activeElement as HTMLInputElement).value))
        .toBe("Paint")
      await page.keyboard.press("Escape")
      await dialog.waitFor({ state: "detached" })
    }
    await finish()
    await page.keyboard.press("?")
    await page.waitForURL(/#\/shortcuts$/)
    await goToNote()
  }
})

/** Things that the user opens while writing a line and closes again, without changing the line. */
const asides: Readonly<Record<string, () => Promise<unknown>>> = {
  "a task that comes to mind": async () => {
    await page.keyboard.press("Control+k")
    await page.keyboard.type("quick add")
    await page.getByRole("option", { name: "Quick add task" }).click()
    await page.locator("[data-quick-add]").waitFor()
    await enter("Wash the car")
  },
  "a task by the button for new notes": async () => {
    await page.getByRole("button", { name: /^New note/ }).click()
    await page.getByRole("dialog").getByRole("button", { name: "New task" }).click()
    await page.locator("[data-quick-add]").waitFor()
    await enter("Feed the cat")
  },
  "a day for a task": async () => {
    await page.locator("[data-task-block]").getByRole("button", { name: "Task menu" }).click()
    await page.getByRole("menuitem", { name: "Date" }).click()
    await page.getByRole("menuitem", { name: "Tomorrow" }).click()
  },
  "a search by its button": async () => {
    await page.getByRole("button", { name: "Search (Ctrl+K)" }).click()
    await page.getByRole("dialog").waitFor()
    await page.keyboard.press("Escape")
  },
  "the first steps, which are not wanted": async () => {
    await page.getByRole("button", { name: /^First steps/ }).click()
    await page.getByRole("button", { name: "No, thanks" }).click()
  },
  "the properties, shown or folded": () =>
    page.getByRole("button", { name: /^(Expand|Collapse) properties$/ }).click(),
  "the sidebar, which is folded and shown again": async () => {
    const edge = page.getByRole("button", { name: "Show or hide the sidebar" })
    await edge.click()
    await edge.click()
  },
  "a dialog from the line's menu": async () => {
    await page.locator(`${outline} [data-bullet]`).last().click({ button: "right" })
    await page.getByRole("menuitem", { name: "Save as template" }).click()
    await page.getByRole("dialog").waitFor()
    await page.keyboard.press("Escape")
  },
  ...Object.fromEntries(
    ["video", "bookmark", "embed", "database", "template"].map(command => [
      `the dialog of /${command}`,
      async () => {
        await page.keyboard.type(`/${command}`)
        await page.locator("[data-suggest] [role=option]").first().waitFor()
        await page.keyboard.press("Enter")
        await page.getByRole("dialog").waitFor()
        await page.keyboard.press("Escape")
      },
    ]),
  ),
  ...Object.fromEntries(
    ["emoji", "page", "date"].map(command => [
      `what /${command} opens, closed by a press beside it`,
      async () => {
        await page.keyboard.type(`/${command}`)
        await page.locator("[data-suggest] [role=option]").first().waitFor()
        await page.keyboard.press("Enter")
        await page.locator("[data-editor-popup], [data-date-pick]").first().waitFor()
        await page.mouse.click(1240, 640)
      },
    ]),
  ),
}

test("whoever has looked aside from a line goes on in it", async () => {
  await goToNote()
  await writeLine(page, "/task")
  await page.locator("[data-suggest] [role=option]").first().waitFor()
  await page.keyboard.press("Enter")
  await enter("Sweep the yard")
  await page.locator("[data-task-block]").waitFor()
  await page.keyboard.press("Backspace")
  for (const [name, look] of Object.entries(asides)) {
    await writeLine(page, "so ")
    await look()
    await page.locator(`${outline} .ProseMirror-focused`).waitFor()
    await page.keyboard.type("sad")
    const line = page.locator(`${outline} [data-block-text]`).last()
    expect(await line.innerText(), name).toBe("so sad")
  }
})

test("whoever has found nothing in the note, or made a task of a line, goes on in the line", async () => {
  await go(`/o/${ids.Elsewhere}`)
  await page.locator(outline).getByText("A line").waitFor()
  const bar = page.locator("[data-note-find-bar]")
  const close = () => bar.getByRole("button", { name: "Close" }).click()
  for (const leave of [() => page.keyboard.press("Escape"), close]) {
    for (const query of ["", "hail"]) {
      await writeLine(page, "It snows")
      await page.keyboard.press("Control+f")
      await bar.waitFor()
      await page.keyboard.type(query)
      await leave()
      await bar.waitFor({ state: "detached" })
      await page.keyboard.type("dad had", { delay: 60 })
      const line = page.locator(`${outline} [data-block-text]`).last()
      expect(await line.innerText()).toBe("It snowsdad had")
    }
  }
  await writeLine(page, "Paint the fence")
  await page.locator(`${outline} [data-bullet]`).last().click({ button: "right" })
  await page.getByRole("menuitem", { name: "Turn into a task" }).click()
  await page.locator("[data-selected] [data-task-title]").getByText("Paint the fence").waitFor()
  await page.keyboard.press("Enter")
  await page.keyboard.type(" dad had", { delay: 60 })
  const title = page.locator(`${outline} [data-task-block] input`)
  expect(await title.inputValue()).toBe("Paint the fence dad had")
  await page.keyboard.press("Enter")
  await page.keyboard.type("sad lakes", { delay: 60 })
  expect(await page.locator(`${outline} .ProseMirror-focused`).innerText()).toBe("sad lakes")
})

test("a search leaves the caret in its cell, its tab and its caption, also for Backspace", async () => {
  await go(`/o/${ids.Searched}`)
  await page.locator(outline).getByText("A line").waitFor()
  const lookAside = async () => {
    await page.keyboard.press("Control+f")
    await page.locator("[data-note-find-bar]").waitFor()
    await page.keyboard.press("Escape")
    await page.locator("[data-note-find-bar]").waitFor({ state: "detached" })
  }
  const insert = async (command: string, place: string) => {
    await writeLine(page, command)
    await page.locator("[data-suggest] [role=option]").first().waitFor()
    await page.keyboard.press("Enter")
    await page.locator(`${place} .ProseMirror-focused`).waitFor()
  }
  for (const [command, place] of [
    ["/table", "[data-cell]"],
    ["/tabs", "[data-tab-content]"],
  ] as const) {
    await insert(command, place)
    await page.keyboard.type("dad hd")
    await page.keyboard.press("ArrowLeft")
    await lookAside()
    await page.keyboard.type("a", { delay: 60 })
    await lookAside()
    await page.keyboard.press("Backspace")
    await page.keyboard.type("ea", { delay: 60 })
    expect(await page.locator(`${place} .ProseMirror-focused`).innerText()).toBe("dad head")
    await page.keyboard.press("Escape")
    await page.keyboard.press("Escape")
  }
})

test("a search leaves the caret in the title of a note and of a task", async () => {
  await go(`/o/${ids.Found}`)
  await page.locator(outline).getByText("Tools").waitFor()
  const bar = page.locator("[data-note-find-bar]")
  await titleField(page).click()
  await page.keyboard.press("End")
  await page.keyboard.press("Control+f")
  await bar.waitFor()
  await page.keyboard.press("Escape")
  await page.keyboard.type(" dad", { delay: 60 })
  expect(await titleField(page).inputValue()).toBe("Found dad")
  await writeLine(page, "Rake the leaves")
  await page.locator(`${outline} [data-bullet]`).last().click({ button: "right" })
  await page.getByRole("menuitem", { name: "Turn into a task" }).click()
  const task = page.locator(`${outline} [data-task-block]`)
  await task.waitFor()
  await page.keyboard.press("Enter")
  // The title is still being saved after the first search, and no longer a field after the second.
  for (const [pause, words] of [
    [0, " dad"],
    [1000, " had"],
  ] as const) {
    await page.keyboard.type(".")
    await page.keyboard.press("Control+f")
    await bar.waitFor()
    await page.waitForTimeout(pause)
    await page.keyboard.press("Escape")
    await page.keyboard.press("Backspace")
    await page.keyboard.type(words, { delay: 60 })
  }
  expect(await task.locator("input").inputValue()).toBe("Rake the leaves dad had")
})

test.each(["written", "read"])("behind the menu of a line that is %s one writes on", async hand => {
  for (const [index, [choices, written]] of menuChoices.entries()) {
    await go(`/o/${ids[`${hand} ${index}`]}`)
    const row = page.locator(`${outline} [data-block-row]`).filter({ hasText: "Two" })
    await row.waitFor()
    if (hand === "written") {
      await row.locator("[data-block-text]").click()
      await page.keyboard.press("End")
    }
    await row.locator("[data-bullet]").click({ button: "right" })
    for (const name of choices) await page.getByRole("menuitem", { name }).click()
    await page.keyboard.type("sad lakes", { delay: 60 })
    const textWithCaret = () =>
      page.evaluate(() => {
        const { activeElement } = document
        if (activeElement instanceof HTMLInputElement) return activeElement.value
        return activeElement?.closest(".ProseMirror")?.textContent
      })
    await expect.poll(textWithCaret, { message: choices.join() }).toBe(written)
  }
})

test("in reading mode the menu of a line brings no caret, and what is typed changes nothing", async () => {
  const setMode = async (mode: string) => {
    await page.evaluate(value => localStorage.setItem("plenk-os:reading-mode", value), mode)
    await page.reload()
  }
  onTestFinished(() => setMode("off"))
  await setMode("on")
  for (const [index, [choices]] of menuChoices.entries()) {
    await go(`/o/${ids[`only read ${index}`]}`)
    const row = page.locator(`${outline} [data-block-row]`).filter({ hasText: "Two" })
    await row.waitFor()
    await row.locator("[data-bullet]").click({ button: "right" })
    for (const name of choices) await page.getByRole("menuitem", { name }).click()
    if (choices.includes("Turn into a task")) await page.locator("[data-task-block]").waitFor()
    await page.waitForTimeout(300)
    const before = await surroundings()
    await typeAtPace(devtools, "dad had a map", 20)
    await page.waitForTimeout(300)
    expect(await surroundings(), choices.join()).toEqual(before)
  }
})

const noteShown = () =>
  page.evaluate(() => {
    const { __outline } = globalThis as { __outline?: { getState(): { objectId: string } } }
    return __outline?.getState().objectId
  })

const pressLink = (name: string) => page.getByRole("link", { name, exact: true }).click()

test("whoever folds the branch that is being written in goes on at its head", async () => {
  await go(`/o/${ids.Aside}`)
  await writeLine(page, "Branch")
  await page.keyboard.press("Enter")
  await page.keyboard.press("Tab")
  await page.keyboard.type("twig")
  const branch = page.locator(`${outline} [data-block-row]`).filter({ hasText: "Branch" })
  await branch.locator("[data-bullet]").click({ button: "right" })
  await page.getByRole("menuitem", { name: "Fold" }).click()
  await page.keyboard.type(" lakes", { delay: 60 })
  expect(await page.locator(`${outline} .ProseMirror-focused`).innerText()).toBe("Branch lakes")
  await page.keyboard.press("Control+z")
})

/** Things that the user creates or opens to write in them, a new one each time. */
const beginnings: Readonly<Record<string, (pause: number) => Promise<unknown>>> = {
  "the journal, on a day that has lines": async () => {
    await pressLink("Journal")
    await page.locator("[data-day-periods]").waitFor()
    await writeLine(page, "It rains")
    await pressLink("Tasks")
    await page.locator("[data-day-periods]").waitFor({ state: "detached" })
    await pressLink("Journal")
  },
  "the journal, once more": () => pressLink("Journal"),
  "the journal, from a line of the same note under its own address": async () => {
    await go(`/o/${await noteShown()}`)
    await writeLine(page, "It snows")
    await pressLink("Journal")
  },
  "the journal, behind a search that is called off": async () => {
    await pressLink("Tasks")
    await page.locator("[data-day-periods]").waitFor({ state: "detached" })
    await pressLink("Journal")
    await page.locator(outline).getByText("It rains").first().waitFor()
    await page.keyboard.press("Control+k")
    await page.getByRole("dialog").waitFor()
    await page.keyboard.press("Escape")
    await page.locator("textarea:focus").waitFor({ state: "attached" })
  },
  "a period": pause => {
    const periods = page.locator("[data-day-periods] button")
    return periods.filter({ hasText: pause ? /^M/ : /^Q/ }).click()
  },
  "the next day": async () => {
    await pressLink("Journal")
    await page.getByRole("button", { name: "Next day" }).click()
  },
  "a note that is there, by its name": async () => {
    await page.getByRole("button", { name: /^New note/ }).click()
    await page.getByRole("dialog").waitFor()
    await enter("Elsewhere")
  },
  "a tab, by its name": async () => {
    await goToNote()
    await writeLine(page, "/tabs")
    await page.locator("[data-suggest]").getByText("tabs", { exact: false }).first().waitFor()
    await page.keyboard.press("Enter")
    await page.locator("[data-tab]").last().dblclick()
    await enter("Summer")
  },
  "a template for lines": async () => {
    await showPlace(page, "/templates")
    await page.getByRole("button", { name: "New block template" }).click()
  },
  "a template for notes": async () => {
    await showPlace(page, "/templates")
    const templates = page.locator(`[data-templates="${company.id}"]`)
    await templates.getByRole("button", { name: "New template" }).click()
  },
  "a note of a type": async pause => {
    await goToTable()
    await page.getByRole("button", { name: "New Company" }).click()
    await enter(`Spoons ${pause}`)
  },
  "a task that is opened at once": async pause => {
    await page.keyboard.press("Escape")
    await page.keyboard.press("Escape")
    await page.keyboard.press("t")
    await page.getByRole("dialog").waitFor()
    await page.keyboard.type(`Boil eggs ${pause}`)
    await page.keyboard.press("Control+Enter")
  },
  "a tab that was given its name": async pause => {
    await go(`/o/${ids[`Tabs ${pause}`]}`)
    await page.locator(outline).getByText("A line").waitFor()
    await writeLine(page, "/tabs")
    await page.locator("[data-suggest]").getByText("tabs", { exact: false }).first().waitFor()
    await page.keyboard.press("Enter")
    await page.locator("[data-tab]").first().dblclick()
    await enter("Summer")
  },
  "the tab beside one that was deleted": async () => {
    await page.getByRole("button", { name: "Add a tab" }).click()
    await enter("Autumn")
    await page.getByRole("tab", { name: "Autumn" }).click()
    await page.getByRole("menuitem", { name: "Delete tab" }).click()
  },
}

test.each([0, 1000])("what is begun takes the letters that come %i ms later", async pause => {
  for (const [name, begin] of Object.entries(beginnings)) {
    await begin(pause)
    await page.waitForTimeout(pause)
    const { look } = await surroundings()
    await page.keyboard.type("sad lakes", { delay: 30 })
    const written = page.locator(`${outline} .ProseMirror-focused`)
    await expect.poll(() => written.innerText(), { message: name }).toBe("sad lakes")
    expect((await surroundings()).look, name).toBe(look)
  }
})

test("whoever merges the note that is being written in goes on in the line", async () => {
  await go(`/o/${ids.Aside}`)
  await page.locator(outline).getByText("A line").waitFor()
  await writeLine(page, "so ")
  const { look } = await surroundings()
  await page.getByRole("button", { name: "More", exact: true }).click()
  await page.getByRole("menuitem", { name: "Merge with another note" }).click()
  await page.getByPlaceholder("Search notes").fill("Somewhere")
  await page.getByRole("option", { name: "Somewhere" }).click()
  await page.getByRole("button", { name: "Merge into Somewhere" }).click()
  await page.getByText("From Aside").waitFor()
  // Letters have no effect while the dialog is fading out.
  await page.keyboard.type("aaa", { delay: 30 })
  await page.locator(`${outline} .ProseMirror-focused`).waitFor()
  await page.keyboard.type(" sad")
  await page
    .locator(outline)
    .getByText(/^so a* sad$/)
    .waitFor()
  expect((await surroundings()).look).toBe(look)
})

test("whoever thinks better of a merge goes on in the line", async () => {
  await go(`/o/${ids.Elsewhere}`)
  await page.locator(outline).getByText("A line").waitFor()
  await writeLine(page, "so ")
  await page.getByRole("button", { name: "More", exact: true }).click()
  await page.getByRole("menuitem", { name: "Merge with another note" }).click()
  await page.getByPlaceholder("Search notes").fill("Somewhere")
  await page.getByRole("option", { name: "Somewhere" }).click()
  await page.getByRole("button", { name: "Merge into Somewhere" }).waitFor()
  await page.keyboard.press("Escape")
  await page.locator(`${outline} .ProseMirror-focused`).waitFor()
  await page.keyboard.type("sad")
  await page.locator(outline).getByText("so sad").waitFor()
})

test("whoever goes on typing while the page loads anew goes on in the line", async () => {
  await goToNote()
  await writeLine(page, "It rains")
  await page.keyboard.press("ArrowLeft")
  await page.reload({ waitUntil: "commit" })
  await page.locator("textarea:focus, [contenteditable]:focus").waitFor({ state: "attached" })
  await page.keyboard.type("sad lakes", { delay: 50 })
  await page.locator(outline).getByText("It rainsad lakess").waitFor()
})

test("with nothing typed, Tab leads from the journal's end to the controls of the page", async () => {
  await go("/journal")
  await writeLine(page, "It rained")
  await pressLink("Tasks")
  await page.locator(outline).waitFor({ state: "detached" })
  await pressLink("Journal")
  await page.locator(outline).getByText("It rained", { exact: true }).waitFor()
  await page.locator("body > textarea:focus").waitFor({ state: "attached" })
  for (let presses = 0; presses < 3; presses++) {
    await page.keyboard.press("Tab")
    await page.locator("[data-scroll] :focus").waitFor()
  }
  expect((await page.locator(`${outline} [data-block-text]`).last().innerText()).trim()).toBe(
    "It rained",
  )
})

test("on a screen without a text a word gives one command at the most", async () => {
  await showPlace(page, "/graph")
  await page.locator("canvas").first().waitFor()
  await page.keyboard.press("Escape")
  const { look, place } = await surroundings()
  await typeAtPace(devtools, "eggs and pans", 60)
  const after = await surroundings()
  expect([after.look, after.place]).toEqual([look, place])
  await page.waitForTimeout(450)
  await page.keyboard.press("a")
  await expect.poll(async () => (await surroundings()).look).not.toBe(look)
})

test("a word over a note that is only read leads nowhere, and a key alone marks the note", async () => {
  await showPlace(page, `/o/${ids.Aside}`)
  await page.keyboard.press("Escape")
  const { favorites, place } = await surroundings()
  await typeAtPace(devtools, "get", 60)
  await page.waitForTimeout(450)
  expect((await surroundings()).place).toBe(place)
  for (const count of [favorites + 1, favorites]) {
    await page.keyboard.press("s")
    await expect.poll(async () => (await surroundings()).favorites).toBe(count)
  }
})

test("in a cell, however one came there, a letter is no command but begins the search for a choice", async () => {
  await goToTable()
  const row = page.locator("main [data-row]").filter({ hasText: "Acme" })
  const choices = row.locator("[data-label-picker]")
  const { look } = await surroundings()
  for (const lead of [
    () => row.getByRole("link", { name: "Acme" }).focus(),
    () => row.locator("[data-column]").last().click(),
  ]) {
    await lead()
    await page.keyboard.press("a")
    await page.waitForTimeout(500)
    expect((await surroundings()).look).toBe(look)
  }
  await choices.focus()
  await page.keyboard.type("seed", { delay: 60 })
  await page.getByRole("option", { name: "Seed" }).waitFor()
  await page.keyboard.press("Enter")
  await choices.getByText("Seed").waitFor()
})

test("the row for a new note takes one name after the other", async () => {
  await goToTable()
  const table = page.locator("[data-table-view]")
  await table.getByRole("button", { name: "New" }).last().click()
  const names = ["Baker and sons", "Acme", "Candle light", "Deli"]
  for (const name of names) {
    // A title that is taken stays in the field.
    await page.keyboard.press("Control+a")
    await enter(name)
  }
  for (const name of names) await table.getByRole("link", { name }).waitFor()
  // There is such a note already, and a message leads to it.
  expect(await table.getByRole("link", { name: "Acme" }).count()).toBe(1)
  await page.getByText("“Acme” exists already.").waitFor()
  await page.keyboard.press("Escape")
  await table.getByRole("button", { name: "New" }).last().waitFor()
})

test("after a press on Replace all the keys are still those of the bar", async () => {
  await goToNote()
  await page.keyboard.press("Escape")
  await page.keyboard.press("Control+h")
  const bar = page.locator("[data-note-find-bar]")
  await bar.waitFor()
  await page.keyboard.type("seeds")
  await bar.getByPlaceholder("Replace").fill("stones")
  await bar.getByRole("button", { name: "Replace all" }).click()
  await page.locator(outline).getByText("Soil and stones").waitFor()
  await page.keyboard.type("!")
  expect(await bar.getByPlaceholder("Replace").inputValue()).toBe("stones!")
  await page.keyboard.press("Escape")
  await bar.waitFor({ state: "detached" })
})

test("keys on a button that the keyboard has reached leave the selected line alone", async () => {
  await goToNote()
  await writeLine(page, "Dig here")
  await page.keyboard.press("Escape")
  // A query in the note may still change its order.
  const lines = () => page.locator(`${outline} [data-block-text]`).allInnerTexts()
  const before = await lines()
  await page.keyboard.press("Control+f")
  await page.keyboard.type("seeds")
  await page.keyboard.press("Tab")
  const bar = page.locator("[data-note-find-bar]")
  for (const button of [
    bar.getByRole("button", { name: "Next match" }),
    page.getByRole("button", { name: "Add icon" }),
    page.getByRole("button", { name: "Add property" }),
    page.getByRole("button", { name: "Add an alias" }),
  ]) {
    await button.focus()
    await page.keyboard.press("Delete")
    await page.keyboard.press("Tab")
    await page.waitForTimeout(100)
    expect(await lines()).toEqual(before)
    expect(await button.evaluate(element => element === document.activeElement)).toBe(false)
  }
  await page.keyboard.press("Control+z")
  await page.locator(outline).getByText("Dig here").waitFor({ state: "detached" })
  await page.keyboard.press("Control+y")
  await page.keyboard.press("Escape")
})

test("a button that was only pressed leaves the keys to the selected line", async () => {
  await goToNote()
  await writeLine(page, "Rake here")
  const sidebar = page.getByRole("button", { name: "Show or hide the sidebar" })
  for (const press of [
    () => sidebar.click(),
    () => sidebar.click(),
    async () => {
      await page.getByRole("button", { name: "Notifications" }).click()
      await page.getByRole("dialog").waitFor()
      await page.keyboard.press("Escape")
      await page.getByRole("dialog").waitFor({ state: "detached" })
    },
  ]) {
    await page.keyboard.press("Escape")
    await press()
    await page.keyboard.press("Delete")
    await page.locator(outline).getByText("Rake here").waitFor({ state: "detached" })
    await page.keyboard.press("Control+z")
    await page.locator(outline).getByText("Rake here").click()
  }
})

test("Escape leads from a button back to the selected line", async () => {
  await goToNote()
  await writeLine(page, "Weed here")
  await page.keyboard.press("Escape")
  await page.keyboard.press("Control+f")
  await page.keyboard.press("Tab")
  await page.getByRole("button", { name: "Add icon" }).focus()
  await page.keyboard.press("Escape")
  await page.keyboard.press("Delete")
  await page.locator(outline).getByText("Weed here").waitFor({ state: "detached" })
})

test("a line keeps the caret when its reference, the only one to a block, is typed away", async () => {
  await goToNote()
  await writeLine(page, "see ((more")
  await page.locator("[data-suggest]").getByText("more").first().waitFor()
  await page.keyboard.press("Enter")
  await page.locator("[data-ref-count]").first().click()
  const hit = page.locator("[data-block-ref-panel] [data-block-text]")
  await hit.click()
  await page.keyboard.press("End")
  await page.keyboard.press("Backspace")
  await page.locator("[data-ref-count]").waitFor({ state: "detached" })
  await page.waitForTimeout(500)
  await page.keyboard.type("the dandelions")
  expect(await hit.innerText()).toBe("see the dandelions")
})

test("Enter writes in the note that the palette has opened, whatever was pressed before", async () => {
  await goToNote()
  await page.getByRole("link", { name: "Tasks" }).click()
  await page.locator(outline).waitFor({ state: "detached" })
  await findElsewhere()
  await page.keyboard.press("Enter")
  await page.keyboard.type(" goes on")
  await page.locator(outline).getByText("A line goes on").waitFor()
})

test("whoever gives a word an address goes on behind it", async () => {
  await goToNote()
  await writeLine(page, "see stones")
  await page.keyboard.press("Control+Shift+ArrowLeft")
  await page.keyboard.press("Control+k")
  await textbox("Link address").waitFor()
  await enter("https://stones.example")
  await page.keyboard.type(" and sand")
  const line = page.locator(outline).getByText("see stones and sand")
  await line.waitFor()
  expect(await line.locator("a").innerText()).toBe("stones")
})

test("an undo in a note out of sight leaves the caret where it is", async () => {
  await goToNote()
  await writeLine(page, "A step")
  await go(`/o/${ids.Elsewhere}`)
  await page.locator(outline).getByText("A line").click()
  await page.keyboard.press("End")
  await page.keyboard.press("Control+z")
  await page.getByText("Undid a change in “Acme”").waitFor()
  await page.keyboard.type(" goes on")
  await page.locator(outline).getByText("A line goes on").waitFor()
})

test("after a choice has taken the place of its button, Tab goes on from there", async () => {
  await goToNote()
  // Keys lead to a button only from outside the text.
  await page.keyboard.press("Escape")
  await page.keyboard.press("Escape")
  await page.getByRole("button", { name: "Add Rival" }).press("Enter")
  await page.keyboard.type("Elsewhere")
  await page.getByRole("option", { name: "Elsewhere" }).first().waitFor()
  await page.keyboard.press("Enter")
  await page.keyboard.press("Tab")
  await page.locator("[data-property=Rival] :focus").waitFor()
})

test("the tools of a table and a reload leave the caret in its cell, and Down leads out of the last row", async () => {
  await goToNote()
  await writeLine(page, "/table")
  await page.locator("[data-suggest]").getByText("table", { exact: false }).first().waitFor()
  await page.keyboard.press("Enter")
  const cell = (place: string) => page.locator(`[data-cell="${place}"]`)
  await cell("0:0").locator(".ProseMirror").waitFor()
  await page.keyboard.type("bir")
  await page.getByRole("button", { name: "Insert row below" }).click()
  await page.keyboard.type("d")
  for (let row = 0; row < 3; row++) await page.keyboard.press("ArrowDown")
  await page.keyboard.type("below")
  await page.locator(outline).getByText("below", { exact: true }).waitFor()
  // The first arrow selects the table, and the second one goes on in the line above.
  for (const key of ["Home", "ArrowLeft", "ArrowLeft"]) await page.keyboard.press(key)
  await page.keyboard.type(" above")
  await page
    .locator(outline)
    .getByText(/\S above$/)
    .waitFor()
  expect(await cell("0:0").innerText()).toBe("bird")
  expect(await page.locator("[data-cell]").count()).toBe(6)
  await cell("0:0").click()
  await page.keyboard.press("End")
  await page.reload({ waitUntil: "commit" })
  await page.locator("textarea:focus, [contenteditable]:focus").waitFor({ state: "attached" })
  await page.keyboard.type("song")
  await cell("0:0").getByText("birdsong").waitFor()
  for (let row = 0; row < 3; row++) await page.keyboard.press("ArrowDown")
})

test("undo by keys works also while a tab has the focus", async () => {
  await goToNote()
  await writeLine(page, "Too much")
  await page.locator("[data-tab-strip], [role=tablist]").getByRole("tab").first().focus()
  await page.keyboard.press("Control+z")
  await page.locator(outline).getByText("Too much").waitFor({ state: "detached" })
})
