/*
 * Opens the app in a real browser and measures at which height lines stand in the window, so that
 * layout shifts show up as differences in pixels. A test reads a position, lets something happen
 * (a key, a press, a picture, a row written straight into the server's store), waits for the
 * result to be drawn and reads the position again. The tests share one app, which the first hook
 * opens and the last one closes. Most short fixed waits let late scrolling and layout settle,
 * since a position read too early would prove nothing.
 */
import type { Page } from "playwright-core"
import { afterAll, beforeAll, expect, test } from "vitest"
import { classIds } from "#model/objects/builtinClasses.ts"
import { taskDateProperty } from "#model/objects/builtinProperties.ts"
import { spacesOfUser } from "../server/store/ownRows.ts"
import {
  goTo,
  openApp,
  openReady,
  outline,
  type TestApp,
  titleField,
  waitUntilSaved,
} from "./browser.ts"
import { drawPicture } from "./mediaFiles.ts"
import { shareDevice } from "./seedNotes.ts"

let app: TestApp
beforeAll(async () => {
  app = await openApp({}, { hasScrollBars: true })
})
afterAll(() => app.close())

const phone = { viewport: { width: 390, height: 844 }, hasTouch: true, isMobile: true }
/**
 * The helpers get a function instead of the app, because these lines run before the hook has
 * assigned it.
 */
const showNotes = shareDevice(() => app)
const showOnPhone = shareDevice(() => app, phone)

/**
 * The Swedish locale writes dates as year-month-day, the form that the journal's routes take. The
 * zone is fixed, so the machine's own doesn't matter: 20:00 UTC on 1 January already gives 2
 * January.
 */
const dayOf = (ms: number): string =>
  new Date(ms).toLocaleDateString("sv-SE", { timeZone: "Asia/Shanghai" })

/** The distance of the edited line from the top of the window. */
const lineTop = (page: Page): Promise<number> =>
  page
    .locator(`${outline} [contenteditable]:focus`)
    .evaluate(line => line.getBoundingClientRect().top)

const windows = [{ width: 1440, height: 900 }, { width: 1280, height: 720 }, phone.viewport]

test.each(windows)("the first line stands high in a window of $width × $height", async size => {
  // The review shows them in any order, so they are short enough for two rows in each.
  const titles = ["The delta of the river", "Gardening", "Letters", "Bread"]
  // A task dated today makes the journal show its list of today's tasks, which takes height above
  // the first line.
  const properties = { [taskDateProperty.id]: dayOf(Date.now()) }
  const notes = [
    ...titles.map(title => ({ title })),
    { title: "Buy milk", classId: classIds.task, properties },
    { title: "The sea", classId: classIds.book },
  ]
  // Compares by identity, which works because the list of windows holds the very object of the
  // phone's settings. A copy with the same numbers would get the desktop device.
  const { page, ids } = await (size === phone.viewport ? showOnPhone : showNotes)(notes)
  await page.setViewportSize(size)
  await goTo(page, "/journal")
  /** As a part of the window's height. */
  const place = async (pane: string) => {
    const line = page.locator(`${pane} [data-block-text]`).first()
    // The box is measured from the top of the window, so the result is a share of what the user
    // sees: a line at 422 in a window 844 high gives 0.5.
    return (await line.boundingBox())!.y / size.height
  }
  await page.getByText("Today’s tasks").waitFor()
  await page.locator("[data-wengu]").getByText("Bread").waitFor()
  await page.waitForTimeout(300)
  expect(await place(outline)).toBeLessThan(0.6)

  await goTo(page, `/o/${ids["The sea"]}`)
  await titleField(page).waitFor()
  await page.locator(outline).getByText("A line").waitFor()
  expect(await place(outline)).toBeLessThan(0.5)

  await goTo(page, "/notes")
  const panel = "[data-right-panel] [data-outline]"
  await page
    .getByRole("main")
    .getByRole("link", { name: "The sea" })
    .click({ modifiers: ["Shift"] })
  await page.locator(panel).getByText("A line").waitFor()
  expect(await place(panel)).toBeLessThan(0.5)
})

test("the line that is written in never moves, whatever comes or goes above it", async () => {
  // The test has a device and user of its own, since the name is what finds the user's id in the
  // database below.
  const device = await app.openDevice("Still", { viewport: { width: 1280, height: 720 } })
  const { store } = app.server
  const [spaceId = ""] = spacesOfUser(
    store!,
    store!.db.prepare("SELECT id FROM users WHERE display_name = 'Still'").pluck().get() as string,
  )
  /** Adds a row like another device of the same person. */
  const add = (table: "objects" | "blocks", row: Record<string, unknown>): string => {
    const now = new Date().toISOString()
    const stamps = { version: store!.nextVersion(spaceId), created_at: now, updated_at: now }
    const id = crypto.randomUUID()
    // The caller's columns come last and so win over the defaults. That is how a row is deleted
    // further down: the same id is written again with a new version and a deletion time.
    store!.writeRow(table, { id, space_id: spaceId, ...stamps, ...row })
    return id
  }

  // Expanded, as many people have them.
  const page = await openReady(device)
  await page.getByRole("button", { name: "Expand properties" }).click()

  // The number is one day in milliseconds. Shanghai has no clock changes, so adding it leads to
  // exactly the next date.
  const tomorrow = dayOf(Date.now() + 86_400_000)
  await goTo(page, `/journal/${tomorrow}`)
  const start = page.getByRole("button", { name: "Start writing" })
  // Read before the click, because the button gives way to the line. The 16 pixels allowed below
  // cover the different boxes of a button and a line of text.
  const { y } = (await start.boundingBox())!
  await start.click()
  await page.locator(`${outline} [contenteditable]:focus`).waitFor()
  await page.keyboard.type("Pack")
  expect(Math.abs((await lineTop(page)) - y)).toBeLessThan(16)

  await goTo(page, "/journal")
  await page.locator(`${outline} [data-block-text]`).first().click()
  await page.keyboard.type("First words")
  await waitUntilSaved(page)

  // A page that is scrolled to its top can't be scrolled up, so space remains there until the user
  // scrolls.
  const properties = JSON.stringify({ [taskDateProperty.id]: dayOf(Date.now()) })
  const task = { title: "Buy milk", class_id: classIds.task, properties }
  // The id is kept so that the same task can be removed again.
  const id = add("objects", task)
  const tasksOfDay = page.getByText("Today’s tasks")
  await tasksOfDay.waitFor()
  await page.locator("main [data-scroll]").evaluate(scroller => scroller.scrollTo(0, 0))
  await page.waitForTimeout(300)
  // This position is the measure for the rest of the test. Each later change is compared with it
  // and not with the change before, so small shifts can't add up unnoticed.
  const top = await lineTop(page)
  add("objects", { ...task, id, deleted_at: new Date().toISOString() })
  await tasksOfDay.waitFor({ state: "detached" })
  await page.waitForTimeout(300)
  expect(Math.abs((await lineTop(page)) - top)).toBeLessThan(1)

  // The outline's own state tells which note is open, and the blocks added below need that id. The
  // element serves only to wait until an outline is there.
  const noteId = await page
    .locator("[data-outline]")
    .first()
    .evaluate(() => {
      const { __outline } = globalThis as unknown as {
        __outline: { getState(): { objectId: string } }
      }
      return __outline.getState().objectId
    })
  // The changes run in the order written here and pile up, each on a page that still has the ones
  // before. Each returns only once its result is on the page, and its name becomes the message of
  // a failed check.
  const changes: Record<string, () => Promise<void>> = {
    "the first task of the day": async () => {
      add("objects", task)
      await tasksOfDay.waitFor()
    },
    "a new note": async () => {
      for (const title of [
        "The delta of the river",
        "Gardening in the shade",
        "Letters to a friend",
      ]) {
        add("objects", { title, class_id: "RootPage", properties: "{}" })
      }
      await page.locator("[data-wengu]").getByText("Letters to a friend").waitFor()
    },
    "lines of another device": async () => {
      const content = JSON.stringify([{ type: "text", text: "From the phone" }])
      const row = { object_id: noteId, part: "notes", kind: "text", content }
      add("blocks", { ...row, sort_key: "Zz" })
      await page.locator(outline).getByText("From the phone").waitFor()
    },
    "a picture that loads": async () => {
      const { buffer } = await drawPicture(page, 600, 400)
      const src = `${app.server.url}/app/view.png`
      // The route has to stand before the block is added, or the page could ask the server for the
      // picture first.
      await page.route(src, route => route.fulfill({ body: buffer, contentType: "image/png" }))
      const row = { object_id: noteId, part: "notes", kind: "image", content: "[]" }
      // Compared as strings, "Zy" comes before the "Zz" of the line from the phone.
      add("blocks", { ...row, sort_key: "Zy", props: JSON.stringify({ src }) })
      // The natural width is 0 until the browser has read the picture. An image element alone
      // would not do, since the height that pushes the lines down comes with the loaded picture.
      await page.waitForFunction(() =>
        [...document.images].some(({ src, naturalWidth }) => src.includes("view") && naturalWidth),
      )
    },
  }
  for (const [name, change] of Object.entries(changes)) {
    await change()
    await page.waitForTimeout(300)
    expect(Math.abs((await lineTop(page)) - top), name).toBeLessThan(1)
  }
})

test("a key moves the line within its text, but not by what it changes above or beside that", async () => {
  const { page } = await showNotes([{ title: "Alpha" }])
  await goTo(page, "/journal")
  await page.locator("[data-wengu]").waitFor()
  await page.locator(`${outline} [data-block-text]`).first().click()
  // These are 43 characters eight times over, 344 in all, so the text wraps into several rows.
  // Moving the next line over it is then a clear jump.
  await page.keyboard.insertText("The river carries sand and mud to the sea. ".repeat(8))
  await page.keyboard.press("Enter")
  const card = page.locator("[data-wengu]")
  const cardHeight = async () => (await card.boundingBox())!.height
  const low = await cardHeight()
  // Types links into the focused line and checks that it stays while the card grows by their
  // titles. The start is read once per call, so the growth of all the titles together counts, and
  // a move between two calls doesn't.
  const links = async (titles: readonly string[]) => {
    const top = await lineTop(page)
    for (const title of titles) {
      await page.keyboard.type(`[[${title}]] `, { delay: 30 })
      await card.getByText(title).waitFor()
    }
    await page.waitForTimeout(300)
    expect(Math.abs((await lineTop(page)) - top), titles[0]).toBeLessThan(1)
  }
  await links(["The delta of the river", "Gardening in the shade"])
  const below = await lineTop(page)
  // Moves the written line above the long one. This is the movement that is wanted, and the check
  // further down asks for more than 50 pixels of it.
  await page.keyboard.press("Alt+Shift+ArrowUp")
  await links(["Letters to a friend", "Roof insulation offers"])
  expect(await lineTop(page)).toBeLessThan(below - 50)
  // Proves that the card did grow. Without that, the line would have had nothing to withstand and
  // the checks in the helper would pass for no reason.
  expect(await cardHeight()).toBeGreaterThan(low + 20)

  // Puts the written line back at the end, where the locator for the last line finds it. From here
  // its own box is measured instead of the focused line, so the result doesn't depend on where the
  // focus goes when the panel opens.
  await page.keyboard.press("Alt+Shift+ArrowDown")
  const row = page.locator(`${outline} [data-block-text]`).last()
  const { y } = (await row.boundingBox())!
  await page.keyboard.press("Control+m")
  await page.locator("[data-right-panel]").waitFor()
  await page.waitForTimeout(300)
  expect(Math.abs((await row.boundingBox())!.y - y), "beside the panel").toBeLessThan(1)
})

test("whoever enters the line that is written in finds it at the top of the page", async () => {
  const lines = Array.from({ length: 10 }, (_, at) => `line ${at}`)
  const { page } = await showOnPhone([{ title: "Alpha", lines }])
  await page.locator(outline).getByText("line 9").tap()
  await page.locator(`${outline} [contenteditable]:focus`).waitFor()
  const before = await lineTop(page)
  await page.locator(`${outline} [data-bullet]`).last().tap()
  await page.locator(outline).getByText("line 0").waitFor({ state: "detached" })
  await expect.poll(() => lineTop(page)).toBeLessThan(before / 2)
})

test("what one puts in is in sight with the caret, and what one presses stays under the pointer", async () => {
  const { page } = await showNotes([{ title: "Alpha" }])
  // One picture is tall and one is wide, so both kinds meet upright and flat windows.
  const pictures = [await drawPicture(page, 900, 1600), await drawPicture(page, 1600, 900)]
  const sizes = [
    [360, 740],
    [844, 390],
    [1280, 800],
    [1600, 1000],
  ] as const
  for (const [index, [width, height]] of sizes.entries()) {
    await page.setViewportSize({ width, height })
    // Each size gets another day, from tomorrow on, so each starts on an empty page that still
    // offers the button to start writing.
    await goTo(page, `/journal/${dayOf(Date.now() + (index + 1) * 86_400_000)}`)
    await page.getByRole("button", { name: "Start writing" }).click()
    await page.locator(`${outline} [contenteditable]:focus`).waitFor()
    await page.keyboard.type("A chapter")
    await page.keyboard.press("Enter")
    // Indents the lines to come under "A chapter", which gives the chapter something to fold.
    // After the loop one empty line is left, and Shift+Tab takes it out again, so the caret isn't
    // among the folded lines.
    await page.keyboard.press("Tab")
    for (let at = 0; at < 8; at++) {
      await page.keyboard.insertText(`line ${at}`)
      await page.keyboard.press("Enter")
    }
    await page.keyboard.press("Shift+Tab")

    const fold = page.locator(outline).getByRole("button", { name: /^(Fold|Unfold)\b/ })
    // Locators look for their element anew at each use. The first two entries therefore press the
    // same button twice, once to fold and once to unfold.
    const pressed = {
      "the lines of a chapter": fold.first(),
      "the same lines again": fold.first(),
      properties: page.getByRole("button", { name: /(Expand|Collapse) properties/ }),
      "the month": page.locator(".calendar [aria-expanded]"),
    }
    for (const [name, button] of Object.entries(pressed)) {
      // A click scrolls to a button that is out of sight. Doing this before the position is read
      // keeps that scrolling out of the result.
      await button.scrollIntoViewIfNeeded()
      const { y } = (await button.boundingBox())!
      await button.click()
      await page.waitForTimeout(200)
      // The buttons to fold and unfold the properties are in different lines.
      expect(Math.abs((await button.boundingBox())!.y - y), `${name} at ${width}`).toBeLessThan(36)
    }

    for (const [at, { buffer }] of pictures.entries()) {
      // The picture travels as base64 text, since a buffer can't be handed to the page as it is.
      // The page rebuilds the file and sends a paste event to the focused element, so the system's
      // clipboard isn't needed.
      await page.evaluate(code => {
        const bytes = Uint8Array.from(atob(code), letter => letter.charCodeAt(0))
        const clipboardData = new DataTransfer()
        clipboardData.items.add(new File([bytes], "view.png", { type: "image/png" }))
        const event = new ClipboardEvent("paste", {
          clipboardData,
          bubbles: true,
          cancelable: true,
        })
        document.activeElement!.dispatchEvent(event)
      }, buffer.toString("base64"))
      // Pictures pasted earlier remain in the note, so the second one is found at index 1.
      const picture = page.locator("[data-image-frame]").nth(at)
      await picture.locator("img").waitFor()
      await page.waitForTimeout(300)
      const caret = await lineTop(page)
      expect(caret, `the caret at ${width}`).toBeGreaterThan(0)
      expect(caret, `the caret at ${width}`).toBeLessThan(height - 40)
      const box = (await picture.boundingBox())!
      // The lower edge of the picture must lie below the top quarter of the window, for example
      // below 250 in a height of 1000. Part of it thus stays in sight with the caret.
      expect(box.y + box.height, `the picture at ${width}`).toBeGreaterThan(height / 4)
      await page.keyboard.press("Enter")
    }
  }
})

test("a press or a letter in any line in sight moves neither its page nor the one beside it", async () => {
  const long = "The river carries sand and mud to the sea. ".repeat(6)
  // Every seventh line is long, from index 3 on. Index 59 is one of them, so the last line of the
  // page has several rows.
  const lines = Array.from({ length: 60 }, (_, at) => (at % 7 === 3 ? long : `line ${at}`))
  const { page } = await showNotes([
    { title: "Alpha", lines },
    { title: "Beta", lines },
  ])
  const texts = "[data-outline] [data-block-text]"
  const [main, panel] = ["main [data-scroll]", "[data-right-panel] [data-panel-scroll]"]
  /** The lines of both pages. */
  const boxes = () =>
    page.locator(`:is(${main}, ${panel}) ${texts}`).evaluateAll(rows =>
      rows.map(row => {
        const { x, y, height } = row.getBoundingClientRect()
        return { x, y, height, isInPanel: row.closest("[data-right-panel]") !== null }
      }),
    )
  const scrollTo = async (scroller: string, height: number) => {
    await page.locator(scroller).evaluate((element, top) => element.scrollTo(0, top), height)
    await page.waitForTimeout(100)
  }
  /** Presses the lowest lines and some of the others, and writes in the lowest. */
  const pressLines = async (scroller: string) => {
    const { y, height } = (await page.locator(scroller).boundingBox())!
    const end = y + height - 4
    let before = await boxes()
    // Does one thing and compares each line with where it stood just before, matched by index.
    // This needs an unchanged number of lines. The new positions then become the start for the
    // next step.
    const stays = async (act: () => Promise<unknown>, name: string) => {
      await act()
      await page.waitForTimeout(60)
      const after = await boxes()
      const ways = after.map((box, index) => Math.abs(box.y - before[index]!.y))
      before = after
      // A line that the edge cuts comes in sight with its first letter.
      expect(Math.max(...ways), `${name} in ${scroller}`).toBeLessThan(30)
    }
    for (const index of before.keys()) {
      const box = before[index]!
      if (box.isInPanel !== (scroller === panel)) continue
      const first = box.y + 12
      const last = Math.min(box.y + box.height - 12, end)
      // The tools at the lower edge cover the middle of the last line.
      for (const point of new Set([first, last])) {
        // Points outside the scroller are skipped. Every line is pressed in the lowest 150 pixels,
        // but only every fourth above, to save time. With an end at 796, that means all from 646
        // down, and letters only below 716.
        if (point < y || point > end || (point < end - 150 && index % 4)) continue
        await stays(() => page.mouse.click(box.x + 8, point), `a press at ${point}`)
        if (point > end - 80) await stays(() => page.keyboard.type("a"), `a letter at ${point}`)
      }
    }
  }
  // Lines out of sight are drawn last.
  await expect.poll(async () => (await boxes()).length).toBe(lines.length)
  // The second height is far beyond the end, and the browser stops at the lowest position there
  // is.
  for (const height of [0, 1e5]) {
    await scrollTo(main, height)
    await pressLines(main)
  }

  await goTo(page, "/notes")
  const link = page.getByRole("main").getByRole("link", { name: "Beta" })
  await link.click({ modifiers: ["Shift"] })
  await page.locator(`${panel} ${texts}`).last().waitFor()
  // Going back from the list brings the first note into the main part while the other stays in the
  // panel. The count of 120 lines waits for both.
  await page.goBack()
  await expect.poll(async () => (await boxes()).length).toBe(2 * lines.length)
  await scrollTo(main, 300)
  await scrollTo(panel, 1e5)
  await pressLines(main)
  await pressLines(panel)
})

test("a drag to the lower edge scrolls on in a text that is longer than the page", async () => {
  const { page } = await showNotes([
    { title: "Alpha", lines: ["The river carries sand. ".repeat(300)] },
  ])
  const { x, y } = (await page.locator(outline).getByText("The river").boundingBox())!
  // The first press opens the editor.
  for (let press = 0; press < 2; press++) await page.mouse.click(x + 60, y + 60)
  await page.mouse.down()
  // Moves in small steps while staying above 690, and the page must not have scrolled by then.
  // Only the moves at 708 may start it.
  for (let way = 100; y + way < 690; way += 20) await page.mouse.move(x + 60, y + way)
  const scrolled = () => page.locator("main [data-scroll]").evaluate(page => page.scrollTop)
  expect(await scrolled()).toBe(0)
  let way = 0
  const moveOn = async () => {
    // Each poll moves the pointer sideways, by up to 152 pixels before it starts over, so the drag
    // keeps getting events while its height stays the same.
    await page.mouse.move(x + 60 + 8 * (way++ % 20), 708)
    return scrolled()
  }
  await expect.poll(moveOn).toBeGreaterThan(50)
  await page.mouse.up()
})
