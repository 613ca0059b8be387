/*
 * Checks that written text survives when storing it gets difficult: with the server stopped, the
 * file held by an ended tab, the disk full, the page closed at once or the browser crashed. The
 * tests type in a page, bring about the trouble through the DevTools protocol or by replacing
 * browser functions, and then look for the text in a page or through the app. They share one app,
 * so a test that stops the server has to start it again, and texts carry a name where tests must
 * be told apart.
 */
import type { Page } from "playwright-core"
import { afterAll, beforeAll, expect, test } from "vitest"
import { classIds } from "#model/objects/builtinClasses.ts"
import { defaultDatabaseViews } from "#model/views/viewDefinitions.ts"
import {
  goTo,
  linesWith,
  openApp,
  openNote,
  openPage,
  openReady,
  outline,
  signIn,
  type TestApp,
  waitUntilSaved,
  writeLine,
} from "./browser.ts"
import { openOwnBrowser } from "./ownBrowser.ts"
import { shareDevice } from "./seedNotes.ts"

let app: TestApp

beforeAll(async () => {
  app = await openApp()
})
afterAll(() => app.close())

const showNotes = shareDevice(() => app)
/** Where the room on the disk can be limited. */
const showInPrivate = shareDevice(() => app, { isPrivate: true })

test("two tabs show each other's edits, also without the server", async () => {
  const { device, page: one, ids } = await showNotes([{ title: "Note" }])
  await writeLine(one, "From one")
  const two = await openNote(device, ids.Note)
  await two.getByText("From one").waitFor()
  // From here on an edit can reach the other tab only within the browser.
  await app.server.stop()
  await writeLine(two, "From two")
  await one.getByText("From two").waitFor()
  // In tests every tab counts as the active one, and its caret would keep the line from changing.
  await two.getByText("From one").click()
  await one.getByText("From two").click()
  await one.keyboard.press("End")
  await one.keyboard.type(", changed")
  await two.getByText("From two, changed").waitFor()
  // The later tests use the same server.
  await app.server.restart()
  await two.close()
})

test("the notes open although the browser still has their file open for an ended tab", async () => {
  const { device, page: ended } = await showNotes([{ title: "Note" }])
  // A plain text page of the same origin can reach the origin's files but doesn't run the app,
  // whose own hold on the database ends with this navigation.
  await ended.goto("/app/licenses.txt")
  // Keeps the file from others without holding its lock, as a browser does for a moment.
  await ended.evaluate(async () => {
    const root = await navigator.storage.getDirectory()
    const file = await root.getFileHandle("plenk-os-cloud.sqlite")
    // Asking for a writable fails while another context has an access handle to the file. Each
    // failure simply asks again, until the app's worker has let go.
    const open = (): Promise<FileSystemWritableFileStream> => file.createWritable().catch(open)
    // Kept on the global object, because a later call in this page has to end the stream.
    Object.assign(globalThis, { writable: await open() })
  })
  const page = await openPage(device)
  await ended.evaluate(async () => {
    const isOpening = async () =>
      (await navigator.locks.query()).held?.some(({ name }) => name?.startsWith("db-lock-"))
    // The loop has no body: each round awaits a fresh look at the held locks. Once the new page
    // holds its lock, the file stays blocked for another second, so that opening it surely meets
    // the obstacle.
    while (!(await isOpening()));
    await new Promise(resolve => setTimeout(resolve, 1000))
    const { writable } = globalThis as unknown as { writable: FileSystemWritableFileStream }
    // Aborting drops the stream without changing the file and frees it for the new page.
    await writable.abort()
  })
  await waitUntilSaved(page)
  // If the file can't be opened, the page reloads by itself.
  const start = () => performance.getEntriesByType("navigation")[0]?.toJSON().type
  // A page that had reloaded would report "reload" here, so this shows that the notes opened
  // within the first load.
  expect(await page.evaluate(start)).toBe("navigate")
  await ended.close()
})

test("what is typed for a day that a full disk can't take is there once it can", async () => {
  const { device, page } = await showInPrivate([{ title: "Note" }])
  await waitUntilSaved(page)
  await goTo(page, "/journal/2031-05-06")
  const start = page.getByRole("button", { name: "Start writing" })
  await start.waitFor()
  const browser = await device.newCDPSession(page)
  const { origin } = new URL(app.server.url)
  // A quota of 1000 bytes makes the browser refuse more data as if the disk were full. The same
  // command without a size lifts the limit again.
  await browser.send("Storage.overrideQuotaForOrigin", { origin, quotaSize: 1000 })
  await start.click()
  await page.keyboard.type("Typed at once", { delay: 15 })
  await page.getByText("couldn’t be created").waitFor()
  await page.keyboard.type(" and later")
  await browser.send("Storage.overrideQuotaForOrigin", { origin })
  // The second try has to bring both parts, what was typed before the failure was told and what
  // came after.
  await start.click()
  await page.locator(outline).getByText("Typed at once and later").waitFor()
})

// After the test above, since the long text may leave room in the database that the day would fit into.
test("a full disk is told, and what was written meanwhile is saved once there is room", async () => {
  const { device, page } = await showInPrivate([{ title: "Note" }])
  await writeLine(page, "Before")
  await waitUntilSaved(page)
  const browser = await device.newCDPSession(page)
  const { origin } = new URL(app.server.url)
  await browser.send("Storage.overrideQuotaForOrigin", { origin, quotaSize: 1000 })
  await writeLine(page, "Written on a full disk ")
  // More text than fits into the unused pages of the database.
  await page.keyboard.insertText("and long ".repeat(50_000))
  await page.getByRole("button", { name: "Not saved" }).click()
  await page.getByText("This device has no room left to write to.").waitFor()
  await page.keyboard.press("Escape")
  // Failing to save must not take the text from the page.
  expect(await page.getByText("Written on a full disk").count()).toBe(1)

  await browser.send("Storage.overrideQuotaForOrigin", { origin })
  await writeLine(page, "After")
  await waitUntilSaved(page)
  // The reload discards what the page held in memory, so the text found afterwards must have been
  // stored.
  await page.reload()
  await page.getByText("Written on a full disk").waitFor()
})

/** Makes all writes fail, even those that only replace something. */
const fillDisk = async (page: Page): Promise<void> => {
  // Replaces the function only in the workers that this page has now. A page opened later has
  // workers of its own, which write as usual, and the tests rely on that to read the notes again.
  for (const worker of page.workers()) {
    await worker.evaluate(`FileSystemSyncAccessHandle.prototype.write = () => {
      throw new DOMException("no space", "QuotaExceededError")
    }`)
  }
}

test("so it is in IndexedDB, where private windows have their notes", async () => {
  const device = await app.openDevice("Private", { isPrivate: true })
  // Init scripts run before the page's own, so the setting is there when the app first looks for
  // it.
  await device.addInitScript(() => localStorage.setItem("plenk-os:in-indexed-db", "all"))
  const page = await openPage(device)
  await writeLine(page, "Before")
  await waitUntilSaved(page)
  // The shared worker belongs to no single page and isn't among a page's workers. It is therefore
  // found among the targets of the whole browser.
  const browser = await device.browser()!.newBrowserCDPSession()
  const { targetInfos } = await browser.send("Target.getTargets")
  const { targetId } = targetInfos.find(({ type }) => type === "shared_worker")!
  const { sessionId } = await browser.send("Target.attachToTarget", { targetId })
  // The command resolves when the message is handed over, not when the expression has run. Its
  // replies aren't read, which is why the same id can serve for each message.
  const inDatabase = (expression: string) => {
    const message = JSON.stringify({ id: 1, method: "Runtime.evaluate", params: { expression } })
    return browser.send("Target.sendMessageToTarget", { sessionId, message })
  }
  // The real function still runs and returns its request, as callers expect, but its transaction
  // is aborted right after, so nothing in it is kept. The original stays on the worker's global
  // object to be put back later.
  await inDatabase(`
    globalThis.put = IDBObjectStore.prototype.put
    IDBObjectStore.prototype.put = function (...values) {
      const request = put.apply(this, values)
      this.transaction.abort()
      return request
    }`)
  await writeLine(page, "Written on a full disk")
  await page.getByRole("button", { name: "Not saved" }).waitFor()
  await inDatabase("IDBObjectStore.prototype.put = put")
  await writeLine(page, "After")
  await waitUntilSaved(page)
  // Detached first, or the browser would also pause the next page's worker.
  await browser.send("Target.detachFromTarget", { sessionId })
  await page.reload()
  await page.getByText("Written on a full disk").waitFor()
  // Exactly one line is expected: the repeated attempts may neither lose the text nor store it
  // twice.
  await expect.poll(() => linesWith(app, "Written on a full disk").length).toBe(1)
  await device.close()
})

const showAs = (page: Page, state: "hidden" | "visible") =>
  page.evaluate(value => {
    // The property has to remain configurable, or the next call with another value would throw.
    Object.defineProperty(document, "visibilityState", { configurable: true, value })
    document.dispatchEvent(new Event("visibilitychange"))
  }, state)

test.each([
  ["is closed", (page: Page) => page.goto("about:blank")],
  // Phones end hidden pages without any further event.
  ["is hidden and ended", (page: Page) => showAs(page, "hidden")],
])(
  "a new note that a full disk can't take keeps its title and text when its page %s",
  async (name, leave) => {
    // The title contains the name of the case, so the two runs make different notes. Its slash has
    // to be encoded when the note is opened by its path.
    const { device, page } = await showNotes([{ title: "Note" }])
    const title = `Travel/Plan that ${name}`
    await fillDisk(page)
    await page.getByRole("button", { name: "New note" }).click()
    await page.keyboard.type(title)
    await page.keyboard.press("Enter")
    await page.keyboard.type("Typed at once", { delay: 15 })
    await page.getByText("couldn’t be created").waitFor()
    await page.keyboard.type(" and later")
    // The disk is still full, so this try can't succeed either. The text must remain in the draft,
    // with the new words at its end.
    await page.getByRole("button", { name: "Start writing" }).click()
    await page.keyboard.type(", tried again", { delay: 15 })
    const draft = page.getByRole("textbox", { name: "Start writing" })
    await expect.poll(() => draft.inputValue()).toBe("Typed at once and later, tried again")
    // The draft leaves the page when it is hidden and returns when it is shown. The words typed
    // next also show that the caret is back at the end of the text.
    await showAs(page, "hidden")
    await draft.waitFor({ state: "detached" })
    await showAs(page, "visible")
    await draft.waitFor()
    await page.keyboard.type(", back")
    await leave(page)
    await page.close()
    const next = await openPage(device, `/path?p=${encodeURIComponent(title)}`)
    await next.locator(outline).getByText("Typed at once and later, tried again, back").waitFor()
  },
)

const shelf = {
  title: "Shelf",
  classId: classIds.database,
  properties: {
    database: { classIds: [classIds.book], filters: [], views: defaultDatabaseViews },
  },
}

test("what is typed before the caret stands is in its note when the page is closed at once", async () => {
  const { name: person, device, page: first, ids } = await showNotes([{ title: "Garden" }, shelf])
  const start = (page: Page, name = "Start writing") => page.getByRole("button", { name }).click()
  /** For each note, the page to open first and how to begin the note. */
  const ways: Record<string, readonly [route: string, begin: (page: Page) => Promise<void>]> = {
    "Trips / Japan": [
      "/journal",
      async page => {
        await page.getByRole("button", { name: "New note" }).click()
        await page.keyboard.type("Trips / Japan")
        await page.keyboard.press("Enter")
      },
    ],
    "2031-05-06": ["/journal/2031-05-06", start],
    "Trips/Norway": ["/path?p=Trips%2FNorway", start],
    Garden: [`/o/${ids.Garden}`, page => start(page, "Start writing agency")],
    Ulysses: [
      `/o/${ids.Shelf}`,
      async page => {
        // Names match by part unless told otherwise, and "New" would also find "New note".
        await page.getByRole("button", { name: "New", exact: true }).first().click()
        await page.keyboard.type("Ulysses")
        await page.keyboard.press("Enter")
        await page.getByRole("dialog").waitFor({ state: "detached" })
      },
    ],
  }
  let page = first
  await goTo(page, "/journal")
  for (const [title, [route, begin]] of Object.entries(ways)) {
    // Each round ends by closing the page, so all but the first open a new one at their route. The
    // first uses the page that was just sent to the journal.
    if (page.isClosed()) page = await openReady(device, route, "main button")
    await waitUntilSaved(page)
    await begin(page)
    // The whole text arrives as one input, and the page closes right after it, which leaves no
    // pause in which a delayed save could run.
    await page.keyboard.insertText(`${person} on ${title}`)
    await page.close()
  }
  await openPage(device)
  await expect
    .poll(() => linesWith(app, `${person} on `))
    .toEqual(Object.keys(ways).map(title => [title, `${person} on ${title}`]))
})

test("who begins a note while the one before is still opening writes each text in its own", async () => {
  const { name, device, page } = await showNotes([{ title: "Garden" }])
  const browser = await device.newCDPSession(page)
  // A page that runs four times slower takes longer to open a note, so typing and the next command
  // more surely fall into that time.
  await browser.send("Emulation.setCPUThrottlingRate", { rate: 4 })
  const titles = ["Apples", "Pears", "Plums", "Figs", "Dates", "Limes"]
  for (const [index, title] of titles.entries()) {
    await page.keyboard.press("Control+k")
    await page.getByRole("dialog").waitFor()
    await page.keyboard.type(title)
    await page.getByRole("option", { name: `New Concept “${title}”` }).click()
    await page.keyboard.type(`${name} likes ${title}`)
    // Waits for every second note before the next one is begun.
    if (index % 2) await page.locator(outline).getByText(`${name} likes ${title}`).waitFor()
  }
  await expect
    .poll(() => linesWith(app, `${name} likes `))
    .toEqual(titles.map(title => [title, `${name} likes ${title}`]))
  await browser.send("Emulation.setCPUThrottlingRate", { rate: 1 })
})

test("who types on without a pause loses only the last moment in a crash", async () => {
  // The crash ends the whole browser, so it must not be the one that the other tests use.
  const browser = await openOwnBrowser(app.server, { locale: "en-US" })
  const name = `Crash ${crypto.randomUUID()}`
  await signIn(browser.context, app.server, name)
  const page = await openPage(browser.context)
  await waitUntilSaved(page)
  await writeLine(page, "Typed:")
  const start = Date.now()
  const typedAt: number[] = []
  while (Date.now() < start + 6000) {
    // Twelve keys a second, as the fastest people type. Browsers handle keys before all else, so with
    // still more of them a busy page would come to nothing but its keys.
    await page.keyboard.type(` ${typedAt.length}`, { delay: 80 })
    // The words are the numbers 0, 1, 2 and so on, and the time at an index is when that number
    // had been typed.
    typedAt.push(Date.now())
  }
  const crashedAt = Date.now()
  await browser.crash()

  await signIn(browser.context, app.server, name)
  const next = await openPage(browser.context)
  // Drops "Typed:" and keeps the numbers. If 0 to 30 survived, there are 31 of them, and index 30
  // gives the time of the last. If none did, there is no time to compare and the check fails.
  const [, ...kept] = (await next.getByText("Typed:").innerText()).trim().split(" ")
  // At most a second of typing may be lost, and the time of a write, which is long on a busy machine. If
  // only a pause led to a write, all would be lost.
  expect(typedAt[kept.length - 1]).toBeGreaterThan(crashedAt - 4500)
  await browser.close()
})
