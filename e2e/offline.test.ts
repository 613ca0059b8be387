/*
 * Checks that notes survive a slow line, a missing server and a new build, and that they reach
 * other devices. All tests share one app, whose server some of them stop and restart, and
 * laterBuild, through which they replace files that the server sends. Two sets of devices are
 * shared as well: a pair for syncing, and one that keeps a copy of the application. The order of
 * the tests therefore matters: the pair is closed by the last test that uses it, and the copying
 * device is first used by the test that needs a day without a note.
 */
import { readFileSync } from "node:fs"
import type { Page } from "playwright-core"
import { afterAll, beforeAll, expect, onTestFinished, test } from "vitest"
import { classIds } from "#model/objects/builtinClasses.ts"
import {
  appDir,
  goTo,
  linesWith,
  openApp,
  openNote,
  openPage,
  openReady,
  outline,
  type TestApp,
  waitUntilSaved,
  writeLine,
} from "./browser.ts"
import { openWithNotes, seedNotes, shareDevice, shareTwoDevices } from "./seedNotes.ts"

let app: TestApp
/** Files of a later build, by path. */
let laterBuild: Readonly<Record<string, string>> = {}

// Requests are answered from laterBuild when it has their path, and by the server otherwise. The
// query is cut off first, so “/app/sw.js?x” finds “/app/sw.js”. The variable is read anew for each
// request, so a test can change the files while the app runs.
beforeAll(async () => {
  app = await openApp({
    intercept: async ({ url = "" }, next) => {
      const body = laterBuild[url.split("?", 1)[0]!]
      if (body === undefined) return next()
      const type = url.includes(".js?") || url.endsWith(".js") ? "text/javascript" : "text/html"
      return { status: 200, headers: { "Content-Type": type }, body }
    },
  })
})
afterAll(() => app.close())

/**
 * An active worker doesn't control the page at once, and until it does, requests bypass it. So the
 * controller is awaited as well, by asking every 20 milliseconds.
 */
const waitForWorker = (page: Page) =>
  page.evaluate(async () => {
    await navigator.serviceWorker.ready
    while (!navigator.serviceWorker.controller) await new Promise(done => setTimeout(done, 20))
  })

/**
 * High enough to show the lines of a day below its cards, since lines out of sight aren't drawn.
 */
const tall = { viewport: { width: 1280, height: 1000 } }
const showOnTwo = shareTwoDevices(() => app, tall)
/** For a device that stores a copy of the application. */
const withCopy = { ...tall, serviceWorkers: "allow" } as const
const showWithCopy = shareDevice(() => app, withCopy)

test("notes reach the other device at once", async () => {
  const [{ page: first }, { page: second }] = await showOnTwo([{ title: "Diary" }])
  // Both devices must have finished their first exchange, so that the timeouts below only cover
  // the new lines.
  await waitUntilSaved(first)
  await waitUntilSaved(second)
  await writeLine(first, "From one")
  await second.getByText("From one").waitFor({ timeout: 20_000 })
  await writeLine(second, "From the other")
  await first.getByText("From the other").waitFor({ timeout: 20_000 })
})

test("words that get a line of their own take the caret along, and an input method ends first", async () => {
  const devices = await showOnTwo([{ title: "Diary", lines: ["Morning"] }])
  const [{ device, page: laptop }, { page: phone }] = devices
  const textsOf = (page: Page) => page.locator(`${outline} [data-block-text]`)
  // Adds an empty second line. Both devices will write in this same line, the phone while the
  // laptop is offline.
  await writeLine(laptop, "")
  await waitUntilSaved(laptop)
  // Waits for the element only, since a line without text may not count as visible.
  await textsOf(phone).nth(1).waitFor({ state: "attached" })
  await device.setOffline(true)
  await textsOf(phone).last().click()
  await phone.keyboard.type("Call Tom")
  await waitUntilSaved(phone)
  // Asks the server's database, because the laptop may only return once the phone's words are
  // there to be received.
  await expect
    .poll(() => app.server.store!.db.prepare("SELECT content FROM blocks").pluck().all().join())
    .toContain("Call Tom")

  const devtools = await device.newCDPSession(laptop)
  await device.setOffline(false)
  const words: string[] = []
  // Types until the text from the other device has arrived, and a little longer.
  for (let wordsToGo = 3; wordsToGo > 0; wordsToGo -= Number((await textsOf(laptop).count()) > 2)) {
    const word = `word${words.length}`
    // Composes the word letter by letter, as an input method does: “w”, “wo”, “wor” and so on. The
    // insertText after the loop ends the composition with the whole word.
    for (let end = 1; end <= word.length; end++) {
      const range = { selectionStart: end, selectionEnd: end }
      await devtools.send("Input.imeSetComposition", { text: word.slice(0, end), ...range })
      await laptop.waitForTimeout(50)
    }
    await devtools.send("Input.insertText", { text: word })
    await laptop.keyboard.type(", ")
    words.push(word)
    // The text of others only appears after a pause in which the typed text could be sent.
    await laptop.waitForTimeout(300 * words.length)
  }
  await laptop.keyboard.type("end")
  // Each text has a line of its own in the end, in the same order on both devices, and no typed
  // word is lost or split.
  const all = ["Morning", "Call Tom", `${words.join(", ")}, end`]
  for (const page of [laptop, phone]) {
    await expect.poll(() => textsOf(page).allInnerTexts(), { timeout: 20_000 }).toEqual(all)
  }
})

test("on a slow line, what is typed first goes into the note that was planned elsewhere", async () => {
  const devices = await showOnTwo([{ title: "Diary" }])
  const [{ name, device, page: evening }] = devices
  await waitUntilSaved(evening)
  // Closed before the note is seeded, so that this device can't have received it when the next
  // page opens.
  await evening.close()
  const tomorrow = Date.now() + 86_400_000
  // Swedish dates have the form 2030-01-31, like the titles of daily notes. The day is the one in
  // Shanghai and not the machine's: at 20:00 UTC it is already the next day there.
  const day = new Date(tomorrow).toLocaleDateString("sv", { timeZone: "Asia/Shanghai" })
  await seedNotes(app, name, [
    { title: day, classId: classIds.dailyNote, properties: { date: day }, lines: ["Planned"] },
  ])

  // Holds back the token for syncing by two seconds, so that the typing starts before the planned
  // note arrives.
  await device.route("**/api/auth/powersync/token*", async route => {
    await new Promise(done => setTimeout(done, 2000))
    await route.continue()
  })
  const morning = await device.newPage()
  // The clock has to be set before the page is loaded, so that the application starts on the
  // following day.
  await morning.clock.install({ time: tomorrow })
  await morning.goto("/app/?debug#/journal")
  await morning.locator("[data-start-writing]").waitFor()
  await morning.keyboard.type("Begun at once")
  await morning.locator(outline).getByText("Begun at once").waitFor()
  // Both lines have to appear in the same outline: the planned note takes in what was typed
  // instead of becoming a second note of that day.
  await morning.locator(outline).getByText("Planned").waitFor()
  // No later test needs the two devices.
  for (const { device } of devices) await device.close()
})

test("what is typed for a day that has no note yet stays out of the one that is opened next", async () => {
  // The first test on this device, since it needs one that has no note of today.
  const { device, page: first, ids } = await showWithCopy([{ title: "Elsewhere" }])
  await waitUntilSaved(first)
  // With the worker in control, the application can be opened after the server has stopped.
  await waitForWorker(first)
  await first.close()
  // Without the server, the day's note isn't created for a while.
  await app.server.stop()
  const page = await openPage(device)
  await page.locator("[data-start-writing]").waitFor()
  await page.keyboard.type("call mom")
  // Changing only the hash keeps the page loaded, so the typed words are still waiting for their
  // note when the other one is shown.
  await page.evaluate(`location.hash = "#/o/${ids.Elsewhere}"`)
  await page.getByText("A line").waitFor()
  const box = (await page.locator("[data-scroll]").boundingBox())!
  // Presses the empty space near the lower edge, below the lines, so that the typing begins a line
  // in this note. The exact match then shows that “call mom” didn't get into it.
  await page.mouse.click(box.x + box.width / 2, box.y + box.height - 60)
  await page.keyboard.type("of this one")
  await page.locator(outline).getByText("of this one", { exact: true }).waitFor()
  await page.getByRole("link", { name: "Journal", exact: true }).click()
  await page.locator(outline).getByText("call mom", { exact: true }).waitFor()
  await app.server.restart()
})

test("the application opens without its server, and what is written then arrives later", async () => {
  const { device, page } = await showWithCopy([{ title: "Diary" }])
  await goTo(page, "/journal")
  await page.getByRole("heading", { level: 1, name: /^[\d-]+$/ }).waitFor()
  await page.locator(outline).waitFor()
  await waitUntilSaved(page)
  await writeLine(page, "Known before")
  // Ensures that the line is on the server before it stops. A length of one also rules out a
  // duplicate.
  await expect.poll(() => linesWith(app, "Known before")).toHaveLength(1)
  await waitForWorker(page)
  await page.close()

  await app.server.stop()
  const offline = await openPage(device)
  await offline.getByText("Known before").waitFor()
  await writeLine(offline, "Written offline")
  await offline.reload()
  await offline.getByText("Written offline").waitFor()
  // Two days in the same page, since the second is begun after another note was already created
  // offline. Neither may carry over lines from the day before.
  for (const day of ["2030-01-01", "2030-01-02"]) {
    await offline.evaluate(`location.hash = "#/journal/${day}"`)
    await offline.getByRole("heading", { level: 1, name: day }).waitFor()
    await offline.locator("[data-start-writing]").click()
    await offline.locator(outline).waitFor()
    await offline.keyboard.type("A day")
    await offline.keyboard.press("Escape")
    const space = await offline.locator("[data-outline-tail]").first().boundingBox()
    // Escape has left the first line, and the press in the space below the lines must begin a
    // second one.
    await offline.mouse.click(space!.x + 200, space!.y + space!.height / 2)
    await offline.keyboard.type("begun offline")
    const lines = await offline.locator(`${outline} [data-block-text]`).allInnerTexts()
    expect(lines.map(text => text.trim())).toEqual(["A day", "begun offline"])
    // A note that was begun on this device has nothing outstanding on the server, so the notice
    // about missing content would be wrong here.
    expect(await offline.locator("[data-offline-uncached-notice]").count()).toBe(0)
  }
  const nextDay = await device.newPage()
  await nextDay.clock.install({ time: Date.now() + 86_400_000 })
  await nextDay.goto("/app/?debug#/journal")
  await nextDay.locator("[data-start-writing]").waitFor()
  await nextDay.keyboard.type("The server is still away")
  await nextDay.locator(outline).getByText("The server is still away").waitFor()
  await waitUntilSaved(nextDay)
  // Moves the clock on by another day, so the reloaded journal again shows a day without a note.
  // This time the page is reloaded right after typing, without waiting until it is saved.
  await nextDay.clock.setSystemTime(Date.now() + 2 * 86_400_000)
  await nextDay.reload()
  await nextDay.locator("[data-start-writing]").waitFor()
  await nextDay.keyboard.type("A word in passing")
  await nextDay.reload()
  await nextDay.locator(outline).getByText("A word in passing").waitFor()
  await nextDay.close()

  await app.server.restart()
  await expect.poll(() => linesWith(app, "Written offline")).toHaveLength(1)
})

test("the copy for opening without a network is completed after the line was cut", async () => {
  // Runs even if the test fails, so that the broken font isn't served to the tests after it.
  onTestFinished(() => {
    laterBuild = {}
  })
  // The name of the font changes with its content, so it is read from the worker's own list of
  // files.
  const [font] = /assets\/KaTeX_Main-Regular[^"]+/.exec(readFileSync(`${appDir}/sw.js`, "utf8"))!
  // An error page that arrives with status 200, as the intercept sends it, looks like a success
  // unless its type is checked.
  laterBuild = { [`/app/${font}`]: "<h1>Bad gateway</h1>" }
  const page = await openReady(await app.openDevice("Shaky", withCopy))
  // A cache without a registered worker means that the copy was begun but given up. Only in this
  // state does the next step test the completion.
  await page.waitForFunction(async () => {
    const names = await globalThis.caches.keys()
    return names.length > 0 && !(await navigator.serviceWorker.getRegistration())
  })
  laterBuild = {}
  // Being online again has to start another attempt by itself. The worker can only take control
  // once its copy is complete.
  await page.evaluate(() => dispatchEvent(new Event("online")))
  await waitForWorker(page)
})

test("a note that isn't here says so until it is, whatever is written in it", async () => {
  const notes = [
    { title: "Near", lines: ["Near line"] },
    { title: "Far", lines: ["Far line"] },
  ]
  const { device, ids } = await openWithNotes(app, "Far", notes, withCopy)
  const page = await openNote(device, ids.Near)
  await page.getByText("Near line").waitFor()
  await waitUntilSaved(page)
  await page.keyboard.press("k")
  const structure = page.locator("[data-note-visualization]")
  await structure.getByText("This note has no headings").waitFor()
  await waitForWorker(page)
  // Near was opened while the server was there, but Far was not, so only the content of Far is
  // missing now.
  await app.server.stop()
  await device.setOffline(true)
  const show = (title: string) => goTo(page, `/o/${ids[title]}`)
  await show("Far")
  const notice = page.locator("[data-offline-uncached-notice]")
  await notice.waitFor()
  await structure.getByText("This note has not reached this device yet").waitFor()
  // A line of one's own doesn't make the note complete, so the notice has to stay, also after the
  // reload below.
  await writeLine(page, "Written meanwhile")
  await waitUntilSaved(page)
  // Longer than the two seconds after which the notes on the device are counted again.
  await page.waitForTimeout(2500)
  await show("Near")
  await page.getByText("Near line").waitFor()
  // The count doesn't wait for anything, so the text of Near must be visible first, or the page of
  // Far could still be there.
  expect(await notice.count()).toBe(0)
  await show("Far")
  await page.getByText("Written meanwhile").waitFor()
  await notice.waitFor()
  await page.reload()
  await page.getByText("Written meanwhile").waitFor()
  await notice.waitFor()
  await show("Near")
  await page.getByText("Near line").waitFor()
  await page.waitForTimeout(2500)
  expect(await notice.count()).toBe(0)
  await show("Far")

  await app.server.restart()
  await device.setOffline(false)
  // The missing line has to arrive in the open note, and only then may the notice disappear.
  await page.getByText("Far line").waitFor()
  await notice.waitFor({ state: "detached" })
  await device.close()
})

test("a new build is offered and loses nothing that was just written", async () => {
  const { page } = await showWithCopy([{ title: "Diary" }])
  await waitUntilSaved(page)
  await waitForWorker(page)
  const built = (name: string) => readFileSync(`${appDir}/${name}`, "utf8")
  // Imitates a newer build with three changed files. The build number is the present time in
  // minutes, rounded up, so it isn't lower than that of the running build. The changed version
  // makes the worker's file differ, which is how a browser notices a new worker, and the meta
  // element shows which page was loaded.
  laterBuild = {
    "/app/version.json": JSON.stringify({ build: Math.ceil(Date.now() / 60_000) }),
    "/app/sw.js": built("sw.js").replace(/"version":"/, '"version":"later-'),
    "/app/index.html": built("index.html").replace("<title>", '<meta name="later"><title>'),
  }
  // The page is also requested by its folder, which must give the same new document.
  laterBuild = { ...laterBuild, "/app/": laterBuild["/app/index.html"]! }
  await page.evaluate(() => document.dispatchEvent(new Event("visibilitychange")))
  await page.getByText("A new version is ready").waitFor()
  // The reload follows directly, without waitUntilSaved, since the new build must not cost the
  // latest words.
  await writeLine(page, "Just written")
  await page.getByRole("button", { name: "Reload" }).click()
  await page.locator('meta[name="later"]').waitFor({ state: "attached" })
  await page.getByText("Just written").waitFor()
  const caches = await page.evaluate(() => globalThis.caches.keys())
  // Just one cache of the application may be left, the new one, so the former copy has to be
  // removed.
  expect(caches.filter(name => name.startsWith("morvi-app-shell-"))).toEqual([
    expect.stringContaining("later-"),
  ])
  laterBuild = {}

  // Opened with nosw, the application has to remove its workers and all of its caches.
  await page.goto("/app/?nosw&debug")
  await waitUntilSaved(page)
  await page.waitForFunction(async () => {
    const workers = await navigator.serviceWorker.getRegistrations()
    return workers.length === 0 && (await globalThis.caches.keys()).length === 0
  })
})
