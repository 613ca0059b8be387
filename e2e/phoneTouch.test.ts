/*
 * Drives the app in a browser set up like a phone and checks what fingers, on-screen keyboards and
 * turning the device do to a note. One app is opened for the whole run. Most tests get their page
 * from a shared device, while two open a device of their own because they need a script, a bridge
 * or another user agent in place first. Gestures that are more than a tap go through the DevTools
 * protocol as separate touch events. Where nothing is supposed to happen, a test waits a fixed
 * time and then looks, since an absence can't be awaited.
 */
import { afterAll, beforeAll, expect, test, vi } from "vitest"
import { classIds } from "#model/objects/builtinClasses.ts"
import {
  collectErrors,
  openApp,
  openNote,
  outline,
  reloadReady,
  type TestApp,
  waitUntilSaved,
  writeLine,
} from "./browser.ts"
import { typeAtPace } from "./fastHand.ts"
import { openWithNotes, shareDevice } from "./seedNotes.ts"

let app: TestApp
beforeAll(async () => {
  app = await openApp()
})
afterAll(() => app.close())

/**
 * Also read by the tests themselves, which return to this viewport after making the page lower or
 * turning it.
 */
const phone = { viewport: { width: 393, height: 852 }, hasTouch: true, isMobile: true }
/**
 * The app is passed as a function because `app` gets its value only in `beforeAll`, after this
 * line has run.
 */
const showOnPhone = shareDevice(() => app, phone)

interface Point {
  readonly x: number
  readonly y: number
}

test("in a shell a finger writes, selects and moves lines as in the phone's own notes", async () => {
  const lines = Array.from({ length: 20 }, (_, at) => `line ${at}`)
  // A device of its own, so that the function and the script below are registered before the
  // note's page is opened. The test closes it at its end.
  const { device, ids } = await openWithNotes(app, "Finger", [{ title: "Alpha", lines }], phone)
  const heard: { type: string; [field: string]: unknown }[] = []
  // The page can reach the test only through this function. Messages arrive as JSON text and are
  // kept in the order in which they came.
  await device.exposeFunction("hear", (text: string) => void heard.push(JSON.parse(text)))
  // Runs in a new document before the page's own scripts, when the root element may not exist yet.
  // The observer therefore sets the attribute at the first change of the tree, and then stops.
  await device.addInitScript(`{
    globalThis.morviAndroid = { postMessage: text => hear(text) }
    new MutationObserver((_, observer) => {
      document.documentElement.dataset.morviApp = "android"
      observer.disconnect()
    }).observe(document, { childList: true, subtree: true })
  }`)
  const page = await openNote(device, ids.Alpha)
  const errors = collectErrors(page)
  await waitUntilSaved(page)
  await page.locator("[data-first-sync]").waitFor({ state: "detached" })

  const devtools = await device.newCDPSession(page)
  // Start, move and end are sent one by one, so the finger stays down between two calls. A
  // touchEnd is sent without points, as no finger is left.
  const touch = (type: "touchStart" | "touchMove" | "touchEnd", ...touchPoints: Point[]) =>
    devtools.send("Input.dispatchTouchEvent", { type, touchPoints })
  const textOf = (name: string) =>
    page.locator(`${outline} [data-block-text]`).getByText(name, { exact: true })
  // 8 pixels inside the upper left corner of the text, measured in the viewport, as touch events
  // expect it.
  const pointIn = async (name: string): Promise<Point> => {
    const { x, y } = (await textOf(name).boundingBox())!
    return { x: x + 8, y: y + 8 }
  }
  // Other kinds of messages may arrive too, so just these two are compared.
  const told = () =>
    heard.map(({ type }) => type).filter(type => ["haptic", "blockMenu"].includes(type))
  // Gives no boolean: it resolves once a block is held and rejects when the time runs out.
  const isHeld = () => page.locator("[data-block-hold]").waitFor({ state: "attached" })

  // The keyboard makes the page lower, and the line stays visible above it.
  await textOf("line 11").tap()
  await page.setViewportSize({ width: 393, height: 420 })
  // Polled, because scrolling may follow the change of size. A bottom edge under 420 means that
  // the caret lies within the lowered page.
  const caretBottom = () =>
    page.evaluate("getSelection().getRangeAt(0).getBoundingClientRect().bottom")
  await expect.poll(caretBottom).toBeLessThan(420)
  await page.keyboard.press("End")
  await page.keyboard.type("!")
  await page.setViewportSize(phone.viewport)

  // A long press in the edited text belongs to the system, which selects a word.
  await touch("touchStart", await pointIn("line 11!"))
  // The finger rests as long as a long press would need, and afterwards the app must have told
  // nothing.
  await page.waitForTimeout(600)
  await touch("touchEnd")
  expect(told()).toEqual([])

  await touch("touchStart", await pointIn("line 9"))
  await isHeld()
  await touch("touchEnd")
  await expect.poll(told).toEqual(["haptic", "blockMenu"])
  expect(await page.locator("[data-selected]").innerText()).toBe("line 9")

  // Both points are taken before the press, as the drag may move the lines.
  const start = await pointIn("line 9")
  const end = await pointIn("line 6")
  await touch("touchStart", start)
  // Moving before the line is held would be an ordinary swipe.
  await isHeld()
  await touch("touchMove", { x: start.x, y: (start.y + end.y) / 2 })
  await touch("touchMove", { x: start.x, y: end.y - 4 })
  await touch("touchEnd")
  const texts = await page.locator(`${outline} [data-block-text]`).allInnerTexts()
  expect(texts.slice(texts.indexOf("line 5")).slice(0, 3)).toEqual(["line 5", "line 9", "line 6"])
  // With an attached keyboard, a word begins a line, and doesn't take the place of this one.
  await typeAtPace(devtools, "at", 80)
  await textOf("at").waitFor()
  await textOf("line 9").waitFor()
  // The drag added one more "haptic" but no "blockMenu": a line that was moved doesn't open its
  // menu on release.
  expect(told()).toEqual(["haptic", "blockMenu", "haptic"])
  expect(errors).toEqual([])
  await device.close()
})

test("in Safari, which tells nothing of a long press, it opens the menu of a line", async () => {
  // The browser remains Chromium; the page merely reads the name of an iPhone from it.
  const userAgent = "Mozilla/5.0 (iPhone; CPU iPhone OS 18_0 like Mac OS X) AppleWebKit/605.1.15"
  const notes = [{ title: "Alpha", lines: ["one", "two"] }]
  const { device, ids } = await openWithNotes(app, "Press", notes, { ...phone, userAgent })
  const page = await openNote(device, ids.Alpha)
  const bullet = page.locator(`${outline} [data-bullet]`).first()
  await bullet.waitFor()
  const { x, y, width, height } = (await bullet.boundingBox())!
  const devtools = await device.newCDPSession(page)
  const touchPoints = [{ x: x + width / 2, y: y + height / 2 }]
  await devtools.send("Input.dispatchTouchEvent", { type: "touchStart", touchPoints })
  // The finger is still down here, so the menu has to open by the length of the press and not by
  // its end.
  await page.getByRole("menu").waitFor()
  const address = page.url()
  await devtools.send("Input.dispatchTouchEvent", { type: "touchEnd", touchPoints: [] })
  // Lifting the finger must neither choose an entry nor open the line.
  await page.waitForTimeout(300)
  // `isVisible` answers at once without waiting, hence the pause before it.
  expect(await page.getByRole("menu").isVisible()).toBe(true)
  expect(page.url()).toBe(address)
  await device.close()
})

test("a swipe that begins at the edge of a picture or of a column scrolls the page", async () => {
  const lines = Array.from({ length: 30 }, (_, at) => `line ${at}`)
  const { device, page } = await showOnPhone([{ title: "Alpha", lines }])
  const picture = `<svg xmlns="http://www.w3.org/2000/svg" width="300" height="200"><rect width="300" height="200"/></svg>`
  // Has to be in place before the paste, which makes the page ask for the picture.
  await page.route("https://e.com/a.png", route =>
    route.fulfill({ contentType: "image/svg+xml", body: picture }),
  )
  // Focuses the line, which makes its editor the `activeElement` that receives the paste.
  await page.locator(`${outline} [data-block-text]`).getByText("line 3", { exact: true }).tap()
  // A dispatched paste has no default action in the browser, so the picture, the table and the
  // paragraph can come only from the page's own handler.
  await page.evaluate(() => {
    const clipboardData = new DataTransfer()
    const table = "<table><tr><td>a</td><td>b</td></tr><tr><td>c</td><td>d</td></tr></table>"
    clipboardData.setData("text/html", `<img src="https://e.com/a.png">${table}<p>e</p>`)
    clipboardData.setData("text/plain", "a\tb\nc\td\ne")
    const event = new ClipboardEvent("paste", { clipboardData, bubbles: true, cancelable: true })
    document.activeElement!.dispatchEvent(event)
  })
  const frame = page.locator("[data-image-frame]")
  const firstCell = page.locator("[data-table-block] td").first()
  await frame.locator("img").waitFor()
  await firstCell.waitFor()
  await waitUntilSaved(page)
  const devtools = await device.newCDPSession(page)
  for (const part of [frame, firstCell]) {
    // Measured anew for each part, because the swipe on the picture has already scrolled the
    // table.
    const { x, y, width, height } = (await part.boundingBox())!
    const at = { x: x + width - 2, y: y + height / 2 }
    // A slanted way up: for 120 the finger is 120 pixels higher and 40 further left than at the
    // start, so the page has to take a partly sideways movement as scrolling.
    const points = [0, 15, 40, 80, 120].map(far => ({ x: at.x - far / 3, y: at.y - far }))
    const send = (type: "touchStart" | "touchMove" | "touchEnd", touchPoints: Point[]) =>
      devtools.send("Input.dispatchTouchEvent", { type, touchPoints })
    // True once the part stands more than 50 pixels higher than at first. A timeout becomes false
    // instead of an error, so that the poll below can swipe again.
    const swipe = async () => {
      await send("touchStart", [points[0]!])
      for (const point of points.slice(1)) await send("touchMove", [point])
      await send("touchEnd", [])
      const hasScrolled = async () => (await part.boundingBox())!.y < y - 50
      return vi.waitUntil(hasScrolled, { timeout: 5000 }).catch(() => false)
    }
    // A browser cancels a touch that a busy page doesn't answer in time.
    await expect.poll(swipe).toBe(true)
    // The swipe began 2 pixels from the right edge and still must not have changed the width.
    expect((await part.boundingBox())!.width).toBe(width)
  }
})

test("a phone that is turned on its side shows the lines that were being read", async () => {
  const lines = Array.from({ length: 200 }, (_, at) => `line ${at} ${"and more ".repeat(at % 30)}`)
  const { page } = await showOnPhone([{ title: "Alpha", lines }])
  await waitUntilSaved(page)
  const row = page.locator(`${outline} [data-block-text]`).getByText("line 90 ")
  await row.evaluate(element => element.scrollIntoView({ block: "start" }))
  // Waits like a reader.
  await page.waitForTimeout(600)
  const { width, height } = phone.viewport
  // The top of the row may lie slightly above the page or in its upper part, as wrapping leaves no
  // exact place.
  const isRead = async () => {
    const { y } = (await row.boundingBox())!
    return y > -60 && y < 150
  }
  // First 852 by 393, then upright again, so that the place must survive both turns.
  for (const size of [{ width: height, height: width }, phone.viewport]) {
    await page.setViewportSize(size)
    await expect.poll(isRead).toBe(true)
    await page.waitForTimeout(600)
  }
})

test("a tap beside a popup closes it and nothing else, and going back leaves none behind", async () => {
  const { page } = await showOnPhone([{ title: "Alpha", classId: classIds.task }])
  const errors = collectErrors(page)
  await waitUntilSaved(page)
  // The checkbox lies behind the popups. A tap that went through to it would tick the task.
  const box = page.locator("main").getByRole("checkbox").first()
  const { x, y } = (await box.boundingBox())!
  const slots = ["popover", "dropdown-menu", "select"].map(name => `[data-slot="${name}-content"]`)
  // `join` puts commas between the selectors, so this matches whichever of the three kinds is
  // open.
  const popup = page.locator(slots.join())
  for (const name of ["Status", "Add Related", "Add a tag", "More"]) {
    await page.getByRole("button", { name, exact: true }).tap()
    await popup.waitFor()
    await page.touchscreen.tap(x + 8, y + 8)
    await popup.waitFor({ state: "detached" })
    // Leaves time for a late click to reach the checkbox.
    await page.waitForTimeout(100)
    expect(await box.getAttribute("aria-checked"), name).toBe("false")
  }
  const emojis = page.locator("[data-emoji-pick]")
  // The first round closes the list of suggestions itself. The second picks its first entry with
  // Enter and closes the emojis which that opens.
  for (const atCaret of [page.locator("[data-suggest]"), emojis]) {
    await page.locator(`${outline} [data-block-text]`).last().tap()
    await page.keyboard.press("Enter")
    await page.keyboard.type("/emoji")
    await page.locator("[data-suggest] [role=option]").first().waitFor()
    if (atCaret === emojis) await page.keyboard.press("Enter")
    await atCaret.waitFor()
    await page.touchscreen.tap(x + 8, y + 8)
    await atCaret.waitFor({ state: "detached" })
    await page.waitForTimeout(100)
    expect(await box.getAttribute("aria-checked")).toBe("false")
  }

  // Changing the hash adds a step to the history without loading the page anew, so there is a note
  // to go back to.
  await page.evaluate(() => {
    location.hash = "#/notes"
  })
  await page.getByRole("button", { name: "Show the sidebar" }).tap()
  await page.getByRole("button", { name: "Search" }).first().tap()
  await page.locator("[data-search]").waitFor()
  // Nobody goes back as soon as the search is open.
  await page.waitForTimeout(600)
  await page.goBack()
  await page.getByRole("dialog").waitFor({ state: "detached" })
  // One step back has to close the search and also show the note again.
  await box.waitFor()
  expect(errors).toEqual([])
})

test("the sidebar opens under a finger without a ring around its first button", async () => {
  const { page } = await showOnPhone([{ title: "Alpha" }])
  await page.locator(`${outline} [data-block-text]`).first().tap()
  // After typing, browsers tend to draw the ring on what gets the focus next, so the tap follows a
  // key.
  await page.keyboard.type("a")
  await page.getByRole("button", { name: "Show the sidebar" }).tap()
  const sidebar = page.getByRole("dialog")
  // The dialog itself must hold the focus first. The count below doesn't wait and would be 0 too
  // early otherwise.
  await sidebar.and(page.locator(":focus")).waitFor()
  expect(await sidebar.locator(":focus").count()).toBe(0)
  await page.goBack()
  await sidebar.waitFor({ state: "detached" })
})

test("the sidebar's button for a new task also stands there when there are tasks for today", async () => {
  const { page } = await showOnPhone([{ title: "Alpha" }])
  // The first round meets a day without tasks, the second a day that already has one.
  for (const title of ["Wash hands", "Call Tom"]) {
    await page.getByRole("button", { name: "Show the sidebar" }).tap()
    await page.getByRole("button", { name: "Quick add task" }).tap()
    await page.getByRole("combobox", { name: "Quick add task" }).fill(`${title} today`)
    await page.getByRole("button", { name: "New task" }).tap()
    await page.getByRole("dialog").waitFor({ state: "detached" })
  }
  await page.getByRole("button", { name: "Show the sidebar" }).tap()
  await expect.poll(() => page.locator("[data-today-count]").innerText()).toBe("2")
})

test("an @ that a phone's keyboard sends as a text opens the list of notes", async () => {
  const { page } = await showOnPhone([{ title: "Alpha", lines: ["with"] }, { title: "Beta" }])
  await waitUntilSaved(page)
  const line = page.locator(`${outline} [data-block-text]`).first()
  await line.tap()
  await page.keyboard.press("End")
  // `insertText` sends no key events, just the text, so the list can't depend on a pressed key.
  for (const text of [" ", "@"]) await page.keyboard.insertText(text)
  const field = page.getByRole("combobox", { name: "Link to a note" })
  await field.fill("Beta")
  await page.keyboard.press("Enter")
  await line.locator("[data-wiki-link]").getByText("Beta").waitFor()

  // The list ends with its page, and what was typed for it stays.
  for (const text of [" ", "@"]) await page.keyboard.insertText(text)
  await field.fill("Alp")
  await page.waitForTimeout(600)
  await page.goBack()
  await field.waitFor({ state: "detached" })
  await page.goForward()
  // "with", a space, the link "Beta", a space and the "@" are followed by the "Alp" from the
  // closed list's field.
  await line.getByText("with Beta @Alp").waitFor()
})

test("ticking down a list in a note moves none of its rows", async () => {
  const { page } = await showOnPhone([{ title: "Packing" }])
  await writeLine(page, "/task")
  await page.keyboard.press("Enter")
  for (const title of ["Passport", "Socks", "Book"]) {
    await page.keyboard.type(title)
    await page.keyboard.press("Enter")
    await page.locator("[data-task-title]").getByText(title).waitFor()
  }
  const list = page.locator(outline)
  const topOf = async (title: string) =>
    (await list.locator("[data-task-title]").getByText(title).boundingBox())!.y
  // The distance between the first and the last row doesn't depend on scrolling, and grows if one
  // of the two ticked rows does.
  const height = async () => (await topOf("Book")) - (await topOf("Passport"))
  // The checkbox is named after what a tap would do, so its name changes from `from` to `to` once
  // the tap has worked.
  const tick = async (from: string, to: string) => {
    const before = await height()
    for (const title of ["Passport", "Socks"]) {
      await list.getByRole("checkbox", { name: `Mark as ${from}: ${title}` }).tap()
      await list.getByRole("checkbox", { name: `Mark as ${to}: ${title}` }).waitFor()
    }
    expect(await height()).toBe(before)
  }
  await tick("done", "not done")
  // Whoever comes back sees when they were done.
  await waitUntilSaved(page)
  await reloadReady(page)
  await expect.poll(() => list.locator("[data-task-meta]").count()).toBe(2)
  // The height is measured anew with the details of the two ticked tasks in view, and has to stay
  // when these are unticked.
  await tick("not done", "done")
})
