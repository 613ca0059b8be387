import type { BrowserContextOptions, Page } from "playwright-core"
import { afterEach, beforeEach, expect, test } from "vitest"
import { conflictsOf } from "../server/upload/conflicts.ts"
import {
  openApp,
  openPage,
  outline,
  signIn,
  type TestApp,
  titleField,
  waitUntilSaved,
} from "./browser.ts"
import { type OwnBrowser, openOwnBrowser } from "./ownBrowser.ts"

let app: TestApp
const browsers: OwnBrowser[] = []

// A new server for each attempt, so that a repeated test finds no notes of the first one.
beforeEach(async () => {
  app = await openApp()
})
afterEach(async () => {
  for (const browser of browsers.splice(0)) await browser.close()
  await app.close()
})

/** A time zone in which it is nine in the morning, so that the test never runs past midnight. */
const timezoneId = (() => {
  const ahead = ((9 - new Date().getUTCHours() + 36) % 24) - 12
  return `Etc/GMT${ahead > 0 ? "-" : "+"}${Math.abs(ahead)}`
})()

const dayFromNow = (distance: number): string =>
  new Date(Date.now() + distance * 86_400_000).toLocaleDateString("sv-SE", { timeZone: timezoneId })

const openDevice = async (options: BrowserContextOptions = {}) => {
  const browser = await openOwnBrowser(app.server, {
    locale: "en-US",
    timezoneId,
    // On a busy machine lines move too late for this test in either browser. On a quiet one it hasn't
    // been tried in the headless shell.
    isWholeBrowser: true,
    ...options,
  })
  browsers.push(browser)
  return browser
}

const keyName = /^(Enter|Tab|Escape|Home|End|Arrow\w+|(Control|Shift)\+.+)$/

/** Types the texts and presses the named keys, faster than most people. */
const write = async (page: Page, ...keys: readonly string[]) => {
  for (const key of keys) {
    if (keyName.test(key)) await page.keyboard.press(key)
    else await page.keyboard.type(key, { delay: 8 })
  }
}

const row = (page: Page, text: string) =>
  page.locator(`${outline} [data-block-row]`).filter({ hasText: text })

/** Puts the caret at the end of the line and writes on. */
const continueLine = async (page: Page, text: string, ...keys: readonly string[]) => {
  await row(page, text)
    .locator("[data-block-text]")
    .click({ position: { x: 2, y: 8 } })
  await write(page, "End", ...keys)
}

/** The lines of the note, with a dash for each level and the kind before the text. */
const read = (page: Page): Promise<string[]> =>
  page.locator(`${outline} [data-block-id]`).evaluateAll(blocks =>
    blocks.map(block => {
      let level = ""
      for (let at = block.parentElement; at; at = at.parentElement) {
        if (at.matches("[data-children]")) level += "- "
      }
      const isDone = block.querySelector("[data-block-row] > [aria-checked=true]")
      const kind = isDone ? "done" : block.getAttribute("data-kind")
      const text = block.querySelector("[data-block-text]")!.textContent
      return level + (kind ? `${kind}: ` : "") + text.replaceAll("\u200b", "")
    }),
  )

const expectText = (page: Page, ...lines: readonly string[]) =>
  expect.poll(() => read(page)).toEqual(lines)

/** Waits until the server has a block with this text. */
const waitForServer = (text: string) => {
  const count = app.server.store!.db.prepare("SELECT count(*) FROM blocks WHERE content LIKE ?")
  return expect.poll(() => count.pluck().get(`%${text}%`)).toBe(1)
}

const openJournal = async (browser: OwnBrowser): Promise<Page> => {
  const page = await openPage(browser.context)
  await page.locator(outline).waitFor()
  await page.locator("[data-first-sync]").waitFor({ state: "detached" })
  return page
}

const returnToJournal = (page: Page) => page.getByRole("link", { name: "Journal" }).click()

const followLink = async (page: Page, to: string) => {
  await page.locator(outline).getByRole("link", { name: to }).first().click()
  await expect.poll(() => titleField(page).inputValue()).toBe(to)
}

const dragBranch = async (page: Page, text: string, below: string) => {
  const bullet = (await row(page, text).locator("[data-bullet]").boundingBox())!
  const target = (await row(page, below).boundingBox())!
  await page.mouse.move(bullet.x + 10, bullet.y + 14)
  await page.mouse.down()
  await page.mouse.move(bullet.x + 20, target.y + target.height - 4, { steps: 8 })
  await page.locator("[data-drop-line]").waitFor()
  await page.mouse.up()
}

test("a day of use on two devices: nothing is lost, nothing fails, nothing jumps", async () => {
  const desk = await openDevice()
  let page = await desk.context.newPage()
  await page.goto("/app/")
  await page.getByRole("button", { name: "Sign in or sign up" }).click()
  await page.getByLabel("Name").fill("Ann")
  await page.getByLabel("Password", { exact: true }).fill("password of Ann")
  await page.getByRole("button", { name: "Sign in" }).click()
  await page.getByRole("button", { name: "Create account" }).click()
  await page.locator(`${outline} [data-block-text]`).click()
  // The browser logs a failed request for the answer that nobody is signed in.
  expect(desk.faults.splice(0)).toEqual([expect.stringContaining("401")])
  // The form grows with the server's answer, which a busy machine can give late.
  desk.jumps.splice(0)

  // The morning's entry
  await write(page, "# Morning", "Enter", "Walked to the lake", "Enter", "Tab", "Fog until nine")
  await write(page, "Enter", "Saw a **grey** heron", "Enter", "Tab", "It stood still", "Enter")
  await write(page, "Shift+Tab", "Shift+Tab", "[] Buy seeds for [[Gard", "Enter", " in spring")
  await write(page, "Enter", "Sharpen the #tools", "ArrowDown", "Enter", " by /date", "Enter")
  await write(page, "ArrowRight", "ArrowRight", "Enter", "Enter", "Enter")
  await write(page, "Ideas from [[Reading list]] for [[Gar", "Enter")
  const walk = [
    "Walked to the lake",
    "- Fog until nine",
    "- Saw a grey heron",
    "- - It stood still",
  ]
  const plans = (garden: string) => [
    `todo: Buy seeds for ${garden} in spring`,
    `todo: Sharpen the tools by ${dayFromNow(2)}`,
    `Ideas from Reading list for ${garden}`,
  ]
  await expectText(page, "h2: Morning", ...walk, ...plans("Gard"))

  // A better name, and its links
  await followLink(page, "Gard")
  await titleField(page).click()
  await write(page, "End", "en behind the house", "Enter", "Roses", "Enter", "Beans")
  await returnToJournal(page)
  const garden = "Garden behind the house"
  await expectText(page, "h2: Morning", ...walk, ...plans(garden))

  await dragBranch(page, "Walked to the lake", "Ideas from")
  await expectText(page, "h2: Morning", ...plans(garden), ...walk)

  // The lines about the garden move to its note.
  await continueLine(page, "Saw a", "Escape", "Shift+ArrowDown", "Control+x")
  await expectText(page, "h2: Morning", ...plans(garden), ...walk.slice(0, 2))
  await followLink(page, garden)
  await continueLine(page, "Beans", "Enter", "Control+v", "Enter", "Shift+Tab", "Peas")
  const beds = ["Roses", "Beans", "Saw a grey heron", "- It stood still", "Peas"]
  await expectText(page, ...beds)
  for (let step = 0; step < 20; step++) await write(page, "Control+z")
  expect(await read(page)).not.toEqual(beds)
  for (let step = 0; step < 20; step++) await write(page, "Control+Shift+z")
  await expectText(page, ...beds)

  // The tab is closed in mid-sentence, later the browser, and then the power fails
  await continueLine(page, "Peas", " and some")
  await page.close()
  page = await openJournal(desk)
  await followLink(page, garden)
  await continueLine(page, "Peas and some", " more beans, if")
  await desk.restart()
  page = await openJournal(desk)
  await followLink(page, garden)
  // The phone will only find what has been uploaded by now.
  await waitForServer("more beans, if")
  await desk.setOffline(true)
  await continueLine(page, "Peas and some more beans, if", " there is")
  await waitUntilSaved(page)
  await desk.crash()
  page = await openJournal(desk)
  await followLink(page, garden)
  beds[4] = "Peas and some more beans, if there is"
  await expectText(page, ...beds)

  // On the way with the phone, while the desk has no network yet; then it is the other way round
  const phone = await openDevice({ viewport: { width: 390, height: 780 }, hasTouch: true })
  await signIn(phone.context, app.server, "Ann")
  const mobile = await openJournal(phone)
  await expectText(mobile, "h2: Morning", ...plans(garden), ...walk.slice(0, 2))
  await row(mobile, "Buy seeds").getByRole("checkbox").tap()
  await continueLine(mobile, "Fog until", "Home", "Thick ")
  await continueLine(mobile, "Ideas from", "Enter", "Ask Bob")
  await waitForServer("Ask Bob")
  await returnToJournal(page)
  await continueLine(page, "Fog until", ", then sun", "Enter", "Home by ten")
  // After this, lines from the other device are inserted, and those below them move.
  expect([...desk.jumps, ...phone.jumps]).toEqual([])
  await phone.setOffline(true)
  await continueLine(mobile, "Ask Bob", " about", "Enter", "his compost")
  await desk.setOffline(false)
  await continueLine(page, "Home by ten", " with wet feet")
  await waitForServer("with wet feet")
  await phone.setOffline(false)

  const expectNotes = async (shown: Page) => {
    const [seeds, ...otherPlans] = plans(garden)
    await expectText(
      shown,
      "h2: Morning",
      seeds!.replace("todo", "done"),
      ...otherPlans,
      "Ask Bob about",
      "his compost",
      "Walked to the lake",
      "- Thick Fog until nine",
      "- Home by ten with wet feet",
    )
    await followLink(shown, garden)
    await expectText(shown, ...beds)
  }
  await expectNotes(page)
  await expectNotes(mobile)
  // A new device only has what is on the server.
  const visitor = await openDevice()
  await signIn(visitor.context, app.server, "Ann")
  await expectNotes(await openJournal(visitor))
  expect(visitor.jumps).toEqual([])

  // If both devices have changed a line, one version is shown, and the other is kept as a conflict.
  const { id } = app.server
    .store!.db.prepare<[string], { id: string }>("SELECT id FROM objects WHERE title = ?")
    .get(dayFromNow(0))!
  const aside = [...conflictsOf(app.server.store!, id)].map(({ changes }) => changes.content)
  expect(aside).toEqual([expect.stringContaining("Fog until nine, then sun")])
  // The device whose version was set aside gets a notice that leads to the note.
  expect(await mobile.locator("[data-notices-unread]").count()).toBe(0)
  await page.locator("[data-notices-unread]").waitFor()
  await page.getByRole("button", { name: "Notifications" }).click()
  await page.getByRole("button", { name: "Both versions are kept" }).click()
  await row(page, "Thick Fog until nine").waitFor()
  expect(browsers.flatMap(({ faults }) => faults)).toEqual([])
}, 240_000)
