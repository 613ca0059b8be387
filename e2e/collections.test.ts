/*
 * Drives the app in a browser through its collections: views of databases, boards, tables, new
 * entries, search and links between notes. One app serves all tests; each test seeds its own notes
 * through `showNotes`, then acts with mouse and keys like a person. Waiting and polling carry the
 * order of the steps, because the page follows a press only after a while. A plain `expect` right
 * after such a wait often checks the opposite, that something has stayed as it was. Some tests
 * also collect the errors of the page and expect none at the end.
 */
import { afterAll, beforeAll, expect, test } from "vitest"
import { classIds } from "#model/objects/builtinClasses.ts"
import { maturityProperty } from "#model/objects/builtinProperties.ts"
import type { OutlineState } from "#model/store/outlineState.ts"
import { defaultDatabaseViews } from "#model/views/viewDefinitions.ts"
import {
  collectErrors,
  goTo,
  openApp,
  outline,
  type TestApp,
  waitUntilSaved,
  writeLine,
} from "./browser.ts"
import { shareDevice } from "./seedNotes.ts"

let app: TestApp

/**
 * Types the global through which the tests read the objects in the page's own store, where the
 * screen doesn't show enough, such as the class or the tags of an object.
 */
interface DebuggedPage {
  readonly __outline: { getState(): Pick<OutlineState, "objects"> }
}

beforeAll(async () => {
  app = await openApp()
})
afterAll(() => app.close())

const showNotes = shareDevice(() => app)

test("a double click names a view, however slow it is, and a deleted one comes back", async () => {
  const { page } = await showNotes([{ title: "Soup" }])
  const errors = collectErrors(page)
  await goTo(page, "/notes")
  await page.locator("[data-row]").first().waitFor()
  const tab = page.locator("[data-notes-toolbar]").getByRole("tab").first()
  const name = page.getByRole("textbox", { name: "Name of the view" })
  // The second press carries a click count of 2, so the browser reports a double click after
  // either pause. After 350 ms, whatever a single click does has had more time to get in the way.
  for (const [pause, text] of [
    [50, "Quick"],
    [350, "Slow"],
  ] as const) {
    await tab.hover()
    for (const clickCount of [1, 2]) {
      await page.mouse.down({ clickCount })
      await page.mouse.up({ clickCount })
      await page.waitForTimeout(pause)
    }
    await name.waitFor()
    await page.keyboard.type(text)
    await page.keyboard.press("Enter")
    await tab.getByText(text).waitFor()
  }
  await tab.press("Enter")
  await page.getByRole("menuitem", { name: "Delete view" }).click()
  // `tab` is looked up anew each time and means whichever tab is first. Once “Slow” is deleted
  // that is “Recent”, and after Undo it has to be “Slow” again, so the view also gets its old
  // place back.
  await tab.getByText("Recent").waitFor()
  await page.getByRole("button", { name: "Undo" }).click()
  await tab.getByText("Slow").waitFor()
  expect(errors).toEqual([])
})

test("the chosen view is in sight, and a long text above the list doesn't move for it", async () => {
  const view = defaultDatabaseViews[0]!
  // Twelve views make the row of tabs wider than its place, so that a new one at the end is out of
  // sight unless the row scrolls to it.
  const views = Array.from({ length: 12 }, (_, at) => ({
    ...view,
    id: `${at}`,
    name: `View ${at}`,
  }))
  const { page, ids } = await showNotes([
    { title: "Soup" },
    {
      title: "Kitchen",
      classId: classIds.database,
      properties: { database: { classIds: [classIds.page], filters: [], views } },
      lines: Array.from({ length: 60 }, (_, at) => `Line ${at}`),
    },
  ])
  // Scroll events of elements don't bubble, so the listener has to capture them. The mark on the
  // body stays even if the text moves back at once. The row of tabs may scroll sideways, since
  // that leaves its `scrollTop` at 0.
  await page.evaluate(() => {
    const note = ({ target }: Event) => {
      if (target instanceof Element && target.scrollTop > 0) document.body.dataset.moved = ""
    }
    addEventListener("scroll", note, { capture: true })
  })
  await goTo(page, `/o/${ids.Kitchen}`)
  const tabs = page.locator("[data-notes-toolbar] [role=tablist]")
  await tabs.getByRole("tab", { name: "View 0" }).waitFor()
  // Scroll events come with the next frames.
  await page.evaluate(() => new Promise(done => setTimeout(done, 100)))
  expect(await page.locator("body[data-moved]").count()).toBe(0)
  await page.getByRole("button", { name: "New view" }).click()
  await page.getByRole("menuitem", { name: "Board" }).click()
  const isInSight = () =>
    tabs.evaluate(row => {
      // The tab has to lie within both edges of the row. Asking for a `scrollLeft` above 0 as well
      // proves that the row really had to move for it.
      const tab = row.querySelector("[aria-selected=true]")!.getBoundingClientRect()
      const { left, right } = row.getBoundingClientRect()
      return row.scrollLeft > 0 && tab.left >= left && tab.right <= right
    })
  await expect.poll(isInSight).toBe(true)
})

test("a board shows the cards that one left, and never says meanwhile that there are none", async () => {
  // Thirty tasks without a status share the column “none”, which makes it long enough to scroll.
  const tasks = Array.from({ length: 30 }, (_, at) => `Task ${at}`)
  const { page } = await showNotes(tasks.map(title => ({ title, classId: classIds.task })))
  await goTo(page, `/notes?type=${classIds.task}`)
  await page.getByRole("button", { name: "New view" }).click()
  await page.getByRole("menuitem", { name: "Board" }).click()
  const columns = page.locator("[data-board]")
  const cards = page.locator('[data-board-column="none"] .board-cards')
  // The browser cuts 9999 down to the furthest possible place, so this means the right end,
  // however wide the board is.
  await columns.evaluate(element => element.scrollTo(9999, 0))
  await cards.evaluate(element => element.scrollTo(0, 900))
  const places = async () => [
    await columns.evaluate(element => element.scrollLeft),
    await cards.evaluate(element => element.scrollTop),
  ]
  const left = await places()
  // Without this check the test would prove nothing on a board that can't scroll: places of 0 and
  // 0 would be found again after any way back.
  expect(Math.min(...left)).toBeGreaterThan(300)
  // Without scrolling to the card first
  await cards.getByRole("link").nth(8).dispatchEvent("click")
  await page.locator(outline).waitFor()
  await page.goBack()
  await expect.poll(places).toEqual(left)

  // An init script runs in each new document before the scripts of the page, so it watches the
  // reload below from its beginning. The mark stays on the root element, and even a message that
  // stood there for a moment is found afterwards. It observes `document` because the root element
  // may not exist yet.
  await page.addInitScript(() => {
    new MutationObserver(() => {
      if (document.querySelector("[data-slot=empty]"))
        document.documentElement.dataset.saidEmpty = ""
    }).observe(document, { childList: true, subtree: true })
  })
  await page.reload()
  await expect.poll(places).toEqual(left)
  expect(await page.locator("[data-said-empty]").count()).toBe(0)
})

test("the way back from a card leads to the same view and search, and the wheel scrolls the page over a board, too", async () => {
  const [view] = defaultDatabaseViews
  // The board is a copy of the first view with its own id, so the two differ in nothing but name
  // and layout.
  const views = [view, { ...view, id: "board", name: "Board", layout: "board" }]
  const { page, ids } = await showNotes([
    { title: "Soup", lines: ["Leek"] },
    { title: "Bread" },
    {
      title: "Kitchen",
      classId: classIds.database,
      properties: { database: { classIds: [classIds.page], filters: [], views } },
    },
  ])
  await goTo(page, `/o/${ids.Kitchen}`)
  const toolbar = page.locator("[data-notes-toolbar]")
  await toolbar.getByRole("tab", { name: "Board" }).click()
  await toolbar.getByRole("button", { name: "Search" }).click()
  await page.keyboard.type("sou")
  const cards = page.locator("[data-board-card]")
  // Waits until the search has left one card. The click below needs this, because a locator that
  // matches several elements refuses to be clicked.
  await expect.poll(() => cards.allInnerTexts()).toEqual(["Soup"])
  await cards.click()
  await page.locator(outline).getByText("Leek").waitFor()
  await page.goBack()
  await expect.poll(() => cards.allInnerTexts()).toEqual(["Soup"])

  // The wheel scrolls the page also while the pointer is over a column.
  await page.setViewportSize({ width: 1280, height: 400 })
  await cards.hover()
  const place = () => page.locator("main [data-scroll]").evaluate(({ scrollTop }) => scrollTop)
  // In the low window, hovering has scrolled the page down to the card. The wheel then turns up by
  // just that way. From a place of 0 the page couldn't go any higher, and the poll below would
  // fail.
  const before = await place()
  await page.mouse.wheel(0, -before)
  await expect.poll(place).toBeLessThan(before)
})

test("the names of a wide table stay in sight while its bar leads to the last columns", async () => {
  const database = { classIds: [classIds.concept], filters: [], views: defaultDatabaseViews }
  const { page, ids } = await showNotes([
    { title: "Shelf", classId: classIds.database, properties: { database } },
    { title: "Amber", classId: classIds.concept },
  ])
  await goTo(page, `/o/${ids.Shelf}`)
  await page.locator("[data-titles-stay] [data-row]").waitFor()
  // The bar is an element of its own next to the table, so scrolling it also tests that the table
  // follows.
  await page.locator("[data-table-view-bar]").evaluate(bar => bar.scrollTo(9999, 0))
  const shown = () =>
    page.locator("[data-table-view]").evaluate(table => {
      const { left, right } = table.getBoundingClientRect()
      const [name] = table.querySelectorAll("[data-row] a")
      const [last] = [...table.querySelectorAll("[data-column-header]")].slice(-1)
      // Both have to hold at once: the name hasn't left on the left side, and the last column has
      // arrived on the right. A table that simply scrolled as a whole would fail the first, one
      // that ignored the bar the second.
      return [
        name!.getBoundingClientRect().left >= left,
        last!.getBoundingClientRect().right <= right,
      ]
    })
  await expect.poll(shown).toEqual([true, true])
})

test("a database gets its name and its type in either order, and Enter makes it", async () => {
  const { page } = await showNotes([{ title: "Shelf" }])
  const dialog = page.getByRole("dialog")
  // The text is both the name of the new database and the choice of the order. With “Type first”
  // the keys come after a click on a button, and still have to reach the field for the name.
  for (const name of ["Name first", "Type first"]) {
    await writeLine(page, "/database")
    await page.getByRole("option", { name: "Database" }).click()
    await dialog.waitFor()
    if (name === "Name first") await page.keyboard.type(name)
    await dialog.getByRole("button", { name: "Book", exact: true }).click()
    if (name === "Type first") await page.keyboard.type(name)
    await page.keyboard.press("Enter")
    await dialog.waitFor({ state: "detached" })
    await page.locator(outline).getByText(name, { exact: true }).waitFor()
  }
})

test("a link to a related note goes where the caret is", async () => {
  // Both notes have the same lines, which makes them related beyond doubt.
  const lines = ["Sailing across the northern ocean", "Navigation by compass and sextant"]
  const { name, page } = await showNotes([
    { title: "Voyage", lines },
    { title: "Sextant", lines },
  ])
  const errors = collectErrors(page)
  const texts = page.locator(`${outline} [data-block-text]`)
  await texts.first().waitFor()
  await page.getByRole("button", { name }).first().click()
  await page.getByRole("menuitem", { name: "Settings" }).click()
  await page.getByRole("button", { name: "Related notes" }).click()
  await page.getByRole("switch").click()
  await page.keyboard.press("Escape")
  await page.getByRole("dialog").waitFor({ state: "detached" })
  // Comes before the click into the text, where the key would write a letter instead of showing
  // the related notes.
  await page.keyboard.press("r")
  await page.locator("[data-related-item]").waitFor()

  await texts.first().click()
  await page.keyboard.press("End")
  await page.keyboard.type(" with ")
  await page.getByRole("button", { name: "Put a link to it into your note" }).click()
  await page.keyboard.type(" in hand")
  // The phrase is only whole if the link lands behind “with ” and the caret then stands behind the
  // link. A link elsewhere, or a caret that stayed in front of it, would break it.
  await texts.getByText("ocean with Sextant in hand").waitFor()
  expect(errors).toEqual([])
})

test("a new line of a database leads to a note of that name, and a new note is written in at once", async () => {
  const database = { classIds: [classIds.book], filters: [], views: defaultDatabaseViews }
  const { page, ids } = await showNotes([
    { title: "Dune" },
    { title: "Emma", classId: classIds.book },
    { title: "Shelf", classId: classIds.database, properties: { database } },
  ])
  await goTo(page, `/o/${ids.Shelf}`)
  await page.locator("[data-row]").first().waitFor()
  // “Dune” exists already, but isn't a book and so isn't in this table. Its name in the new line
  // has to lead to that note, which the address proves by its id.
  await page.locator("[data-table-view]").getByRole("button", { name: "New" }).last().click()
  await page.keyboard.type("Dune")
  await page.keyboard.press("Enter")
  await page.getByRole("button", { name: "Open", exact: true }).click()
  await page.waitForURL(url => url.hash.includes(ids.Dune!))
  await page.goBack()
  await page.locator("[data-row]").first().waitFor()
  // Without `exact`, “New” would also match longer names such as “New view”.
  await page.getByRole("button", { name: "New", exact: true }).first().click()
  await page.getByRole("dialog").getByRole("textbox").fill("Ulysses")
  await page.keyboard.press("Enter")
  await page.getByRole("dialog").waitFor({ state: "detached" })
  // No click comes before these keys: the new note has to have the caret as soon as the dialog is
  // gone.
  await page.keyboard.type("Start with the fourth chapter")
  await page.locator(outline).getByText("Start with the fourth chapter").waitFor()
})

test("a title that exists makes nothing, says so with a way to it, and can be corrected", async () => {
  const database = { classIds: [classIds.page], views: defaultDatabaseViews, filters: [] }
  const { page, ids } = await showNotes([
    { title: "Pictures", lines: ["Lisbon"] },
    { title: "trips", classId: classIds.tag },
    { title: "Shelf", classId: classIds.database, properties: { database } },
  ])
  const errors = collectErrors(page)
  const notice = page
    .locator("[data-sonner-toast]")
    .filter({ hasText: "“Pictures” exists already." })
  const enter = async (title: string) => {
    await page.keyboard.type(title)
    await page.keyboard.press("Enter")
  }
  const pressNew = (name: string) => page.getByRole("button", { name, exact: true }).first().click()

  // Three places where something new gets a title. The key is the title that is typed there in the
  // end; the function goes there and opens the field.
  const doors = {
    Listed: async () => {
      await goTo(page, `/notes?type=${classIds.page}`)
      await pressNew("New Page")
    },
    Shelved: async () => {
      await goTo(page, `/o/${ids.Shelf}`)
      await pressNew("New")
      await page.getByRole("dialog").waitFor()
    },
    Tagged: async () => {
      await goTo(page, `/o/${ids.trips}`)
      await page.locator("[data-wall-new]").click()
      await page.getByRole("menuitem", { name: "Idea" }).click()
    },
  }
  for (const [title, open] of Object.entries(doors)) {
    await open()
    await page.locator("input:focus").waitFor()
    await enter("Pictures")
    await notice.waitFor()
    // Deletes one word, which is the whole of “Pictures”, so the field is empty for the right
    // title. This works only if the refused title has left the field open and focused.
    await page.keyboard.press("Control+Backspace")
    await enter(title)
    // Either the page of the new object has opened, or its row has appeared.
    const line = page.locator(`${outline} .ProseMirror-focused`)
    await line
      .or(page.getByRole("link", { name: "Tagged" }))
      .first()
      .waitFor()
  }
  const titles = await page.evaluate(() =>
    [...(globalThis as unknown as DebuggedPage).__outline.getState().objects.values()].map(
      ({ title, properties }) => [title, properties.tags],
    ),
  )
  // “Tagged” was made on the page of the tag and so carries it. “Pictures” has to stay without
  // tags, although its title was typed there, too. `arrayContaining` leaves room for the other
  // objects, such as the shelf.
  expect(titles).toEqual(
    expect.arrayContaining([
      ["Tagged", [ids.trips]],
      ["Shelved", undefined],
      ["Listed", undefined],
      ["Pictures", undefined],
    ]),
  )
  await notice.getByRole("button", { name: "Open" }).click()
  await page.locator(outline).getByText("Lisbon").waitFor()
  expect(errors).toEqual([])
})

test("a new line gets the type of its group, leads to a day that it is called like, and isn't left out without a word", async () => {
  const database = {
    classIds: [classIds.book, classIds.movie],
    filters: [],
    views: [{ ...defaultDatabaseViews[0]!, group: "class" }],
  }
  const { page, ids } = await showNotes([
    { title: "Emma", classId: classIds.book },
    { title: "Alien", classId: classIds.movie },
    { title: "Culture", classId: classIds.database, properties: { database } },
  ])
  await goTo(page, `/o/${ids.Culture}`)
  const row = page.locator("[data-row]", { hasText: "Alien" })
  // Takes the first “New” after the row of “Alien” in the order of the document, which is the
  // button of the group of movies. It is looked up anew for each click.
  const newMovie = row.locator("xpath=following::button[normalize-space()='New'][1]")
  await newMovie.click()
  await page.keyboard.type("Brazil")
  await page.keyboard.press("Enter")
  await page.locator("[data-row]", { hasText: "Brazil" }).waitFor()
  const classOf = (wanted: string) =>
    page.evaluate(name => {
      const { objects } = (globalThis as unknown as DebuggedPage).__outline.getState()
      return [...objects.values()].find(({ title }) => title === name)?.objectClassId
    }, wanted)
  expect(await classOf("Brazil")).toBe(classIds.movie)
  // The field for the next line is still open after “Brazil”. A title that is a date gives a daily
  // note, although the line stands in the group of movies.
  await page.keyboard.type("2024-05-01")
  await page.keyboard.press("Enter")
  await page.getByRole("button", { name: "Open", exact: true }).click()
  await page.waitForURL(url => !url.hash.includes(ids.Culture!))
  expect(await classOf("2024-05-01")).toBe(classIds.dailyNote)

  await page.goBack()
  await page.locator("[data-notes-toolbar]").getByRole("button", { name: "Search" }).click()
  await page.keyboard.type("alien")
  // The search has to have taken hold before the next line is made. “Contact” doesn't match
  // “alien” and can't show up as a row, so a message has to tell that it was made.
  await page.locator("[data-row]", { hasText: "Brazil" }).waitFor({ state: "detached" })
  await newMovie.click()
  await page.keyboard.type("Contact")
  await page.keyboard.press("Enter")
  await page.getByText("“Contact” was made.").waitFor()
})

test("rows stay in their places while one works in them, and move when one goes on elsewhere", async () => {
  const { id, options = [] } = maturityProperty
  const [seed, sprout] = options.map(option => option.id)
  // Sorts by level first and by title within a level. Seed comes before Sprout, and a concept
  // without a level comes last: Amber, Basalt, Chalk, Dolomite.
  const sorts = [`p:${id}`, "title"].map(field => ({ field, desc: false }))
  const view = { id: "levels", layout: "table", sorts }
  // No option has the id “gone”, so the filter shows it as a “deleted option” that can be taken
  // out later.
  const isSeed = { field: `p:${id}`, op: "is", values: [seed, "gone"] }
  const database = {
    classIds: [classIds.concept],
    filters: [],
    views: [
      { ...view, group: "none", filters: [] },
      { ...view, id: "seeds", name: "Seeds", group: "none", filters: [isSeed] },
      { ...view, id: "board", name: "Board", layout: "board", group: id, filters: [] },
      { ...view, id: "list", name: "List", layout: "list", group: id, filters: [] },
    ],
  }
  const concept = (title: string, level?: string) => ({
    title,
    classId: classIds.concept,
    properties: level ? { [id]: [level] } : {},
  })
  const { page, ids } = await showNotes([
    { title: "Shelf", classId: classIds.database, properties: { database } },
    concept("Amber", seed),
    concept("Basalt", seed),
    concept("Chalk", sprout),
    concept("Dolomite"),
  ])
  const errors = collectErrors(page)
  await goTo(page, `/o/${ids.Shelf}`)
  const rows = page.locator("[data-row]")
  // The title stands in the first or the second cell of a row, so both are searched for its link.
  const order = async () =>
    (await rows.locator("td:first-child a, td:nth-child(2) a").allTextContents()).join(" ")
  await expect.poll(order).toBe("Amber Basalt Chalk Dolomite")
  const corner = { position: { x: 4, y: 4 } }

  // An empty cell opens at its edge, too.
  const cellOf = (title: string) =>
    rows.filter({ hasText: title }).locator(`[data-column="p:${id}"]`)
  const choose = async (title: string, level: string) => {
    await cellOf(title).click(corner)
    await page.getByRole("menuitemradio", { name: level }).click()
    await cellOf(title).getByText(level).waitFor()
  }
  await choose("Dolomite", "Seed")
  // The server's answer would change the rows during the next press.
  await waitUntilSaved(page)
  // As a Seed, Dolomite now belongs before Chalk, but it stays where it was pressed.
  expect(await order()).toBe("Amber Basalt Chalk Dolomite")
  // A new row stands above the field for the next one, whatever the order.
  await page.locator("tbody").getByRole("button", { name: "New", exact: true }).click()
  for (const title of ["Beryl", "Agate"]) {
    await page.keyboard.type(title)
    await page.keyboard.press("Enter")
    await rows.filter({ hasText: title }).waitFor()
  }
  // Going on to the new line has let Dolomite move up before Chalk. Beryl and Agate stand at the
  // end in the order they were made, not by title.
  expect(await order()).toBe("Amber Basalt Dolomite Chalk Beryl Agate")
  await page.locator("main h1, main [aria-label=Title]").first().click()
  // A click outside the rows sorts everything. Agate and Beryl stand among the Seeds and before
  // Chalk, the Sprout, so new concepts start with that level.
  await expect.poll(order).toBe("Agate Amber Basalt Beryl Dolomite Chalk")

  const tab = (name: string) => page.getByRole("tab", { name })
  await tab("Seeds").click()
  await expect.poll(order).toBe("Agate Amber Basalt Beryl Dolomite")
  await choose("Amber", "Evergreen")
  // Amber doesn't fit the filter any more, but its row stays until one goes on to the filter
  // itself. Then it leaves, as the order below shows.
  expect(await order()).toBe("Agate Amber Basalt Beryl Dolomite")
  await page.locator("[data-filter-chip]").getByText("deleted option").click()
  await page.getByRole("option", { name: "deleted option" }).click()
  await expect.poll(order).toBe("Agate Basalt Beryl Dolomite")
  await page
    .locator("[data-filter-chip]")
    .getByText("deleted option")
    .waitFor({ state: "detached" })

  await page.keyboard.press("Escape")
  await tab("Board").click()
  await page.locator("[data-board-column]").first().waitFor()
  expect(await page.locator("[data-board]").evaluate(board => board.scrollLeft)).toBe(0)
  const inColumn = (level = "") =>
    page.locator(`[data-board-column="${level}"]`).getByRole("link", { name: "Basalt" })
  // Drops the card on the heading of the column, which is there even if the column has no cards.
  await inColumn(seed).dragTo(page.locator(`[data-board-column="${sprout}"] h3`))
  await inColumn(sprout).waitFor()

  // The heads of the groups already name the levels.
  await tab("List").click()
  await expect.poll(() => rows.filter({ hasText: "Basalt" }).count()).toBe(1)
  expect(await rows.filter({ hasText: /seed/i }).count()).toBe(0)

  // Whoever sorts by keys has left the rows, too.
  await page.locator("[data-notes-toolbar]").getByRole("tab").first().click()
  await choose("Dolomite", "Evergreen")
  // Both steps use keys, because a press of the mouse outside the rows would already count as
  // leaving them.
  await page.locator(`[data-column-header="p:${id}"]`).press("Enter")
  await page.getByRole("menuitem", { name: "Sort descending" }).press("Enter")
  // Amber and Dolomite are both Evergreen now, the highest level here. The pattern allows either
  // order of the two, as only the sorting by level matters.
  await expect.poll(order).toMatch(/^(Amber Dolomite|Dolomite Amber) /)
  expect(errors).toEqual([])
})

test("mentions are linked one after the other, each where one saw it", async () => {
  const walks = ["Ada", "Bo", "Cy"].map(title => ({ title, lines: ["A walk in the Garden"] }))
  const { page } = await showNotes([{ title: "Garden" }, ...walks], "Garden")
  const rows = page.locator("[data-unlinked-mention]")
  await expect.poll(() => rows.count()).toBe(3)
  // A linked row stays in the list, so the second one still has the number 1. The count of
  // backlinks shows that each link has arrived before the next press.
  for (const at of [0, 1]) {
    await rows.nth(at).getByRole("button", { name: "Link" }).click()
    await page
      .locator(`[data-backlinks] [data-count="${at + 1}"]`)
      .first()
      .waitFor()
  }
  expect(await rows.count()).toBe(3)
  await page.locator("main header").first().click()
  // Two of the three mentions are links now, and leaving the list takes their rows away.
  await expect.poll(() => rows.count()).toBe(1)
})

test("the search page draws only the names in sight", async () => {
  const notes = Array.from({ length: 300 }, (_, n) => ({ title: `Letter ${n}` }))
  const { page } = await showNotes(notes)
  const found = "[data-search-page-object]"
  await goTo(page, "/search?q=letter")
  await page.locator("[data-search-summary]").getByText("300 by name").waitFor()
  // The summary counts all 300 names, while far fewer elements stand in the page. It is waited for
  // first, since an empty page would pass this check as well.
  expect(await page.locator(found).count()).toBeLessThan(100)
})

test("links from more notes than are fetched at once are counted, and show as one goes down", async () => {
  const numbers = Array.from({ length: 75 }, (_, index) => index)
  const { page } = await showNotes([
    { title: "Hub" },
    ...numbers.map(n => ({ title: `Source ${n}`, lines: [`About ${n}`, { to: "Hub" }] })),
  ])
  const links = page.locator("[data-backlinks]")
  // The full number has to stand there before “more” is pressed, so it can't come from counting
  // the sources that are fetched.
  await links.locator('[data-count="75"]').waitFor()
  const more = links.getByRole("button", { name: /more/ })
  // Three presses after the first page make four pages, which hold all 75 sources.
  for (let pages = 1; pages < 4; pages++) await more.click()
  const sources = links.locator("[data-backlink-source]")
  for (const at of [55, 65, 74]) {
    // The hits above may load their lines meanwhile, and push this one out of sight.
    const isShown = async () => {
      // Scrolls again on each try of the poll, not just once before it.
      await sources.nth(at).scrollIntoViewIfNeeded()
      return sources.nth(at).locator("[data-backlink] [data-block-text]").first().isVisible()
    }
    await expect.poll(isShown).toBe(true)
  }
  expect(await sources.count()).toBe(75)
})
