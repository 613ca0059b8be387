/** What new users do first, in all common browsers. */
import { afterAll, beforeAll, expect, test } from "vitest"
import { openNetwork } from "../harness/network.ts"
import { startTestServer, type TestServer } from "../harness/testServer.ts"
import { appDir } from "./browser.ts"
import {
  type AnyPage,
  type BrowserName,
  isInstalled,
  openBrowser,
  patience,
} from "./otherBrowsers.ts"

let server: TestServer
beforeAll(async () => {
  server = await startTestServer({ appDir })
})
afterAll(() => server?.close())

/**
 * Reads again and again until the matcher that is chained to it holds, or fails after `patience`
 * milliseconds.
 */
const until = <Value>(read: () => Value) => expect.poll(read, { timeout: patience })

/**
 * Tells keys from text in `write`: "Control+z" is pressed as a key, while "Off to [[Lisbon" is
 * typed letter by letter. A text that is just "Tab" can't be typed this way.
 */
const keyName = /^(Enter|Tab|Escape|(Control|Shift)\+.+)$/

const write = async ({ keyboard }: AnyPage, ...keys: readonly string[]) => {
  for (const key of keys) {
    if (keyName.test(key)) await keyboard.press(key)
    else await keyboard.type(key)
  }
}

const see = (page: AnyPage, selector: string) =>
  until(() => page.evaluate((css: string) => document.querySelector(css) !== null, selector)).toBe(
    true,
  )

const seeLines = (page: AnyPage, ...lines: readonly string[]) =>
  until(() =>
    page.evaluate(() =>
      [...document.querySelectorAll('[data-pane="main"] [data-block-id]')].map(block => {
        const text = block.querySelector("[data-block-text]")?.textContent ?? ""
        return `${block.getAttribute("data-kind") ?? ""} ${text.replaceAll("\u200b", "")}`.trim()
      }),
    ),
  ).toEqual(lines)

const seeText = (page: AnyPage, text: string) =>
  until(() => page.evaluate(() => document.body.textContent)).toContain(text)

const signUp = async (page: AnyPage, url: string, name: string) => {
  await page.goto(`${url}/app/`)
  await page.click("button")
  // Keys go to whatever has the focus, so the name may be typed only once the field of the form
  // has it.
  await until(() =>
    page.evaluate(() => document.activeElement?.matches("#sign-in input") === true),
  ).toBe(true)
  await write(page, name, "Tab", "a long password", "Enter")
  await see(page, "#sign-in [name=ticket]")
  await page.click("#sign-in form > button")
  // Waits for a line of text on a page that no longer has the mark of the first sync; a line alone
  // isn't enough.
  await see(page, "body:not(:has([data-first-sync])) [data-block-text]")
}

/**
 * Draws a picture 300 pixels wide and hands it to the focused element as a paste, so the caret has
 * to be in a note beforehand.
 */
const pastePicture = (page: AnyPage) =>
  page.evaluate(async () => {
    const canvas = Object.assign(document.createElement("canvas"), { width: 300, height: 200 })
    canvas.getContext("2d")!.fillRect(20, 20, 90, 90)
    const picture = await new Promise<Blob | null>(resolve => canvas.toBlob(resolve))
    const files = new DataTransfer()
    files.items.add(new File([picture!], "sea.png", { type: "image/png" }))
    const event = new ClipboardEvent("paste", { bubbles: true, cancelable: true })
    // Firefox ignores clipboard data that was created by a page.
    Object.defineProperty(event, "clipboardData", { value: files })
    document.activeElement!.dispatchEvent(event)
  })

/**
 * The width is undefined without an image and 0 until it is loaded, so 300 means that the picture
 * could really be decoded.
 */
const seePicture = (page: AnyPage) =>
  until(() =>
    page.evaluate(
      () => document.querySelector<HTMLImageElement>("[data-image-frame] img")?.naturalWidth,
    ),
  ).toBe(300)

const names: readonly BrowserName[] = ["Chromium", "Firefox", "Firefox, private", "WebKit, private"]

for (const name of names) {
  const isThere = isInstalled(name)
  if (!isThere) console.warn(`${name} is not installed: its first hour is left out.`)

  test.skipIf(!isThere)(
    name,
    async () => {
      // Each browser gets a network of its own in front of the shared server, so cutting it
      // doesn't touch the server that the next one uses.
      const network = await openNetwork(server.port)
      const { page, close } = await openBrowser(name)
      try {
        // A second try needs an account of its own.
        const user = name.replace(/\W+/g, "") + crypto.randomUUID().slice(0, 8)
        await signUp(page, network.url, user)
        await page.click("[data-block-text]")
        await write(page, "Off to [[Lisbon", "Enter", " in May", "Enter", "[] Buy a map", "Enter")
        // The line is indented and moved back in the middle of typing; " town" has to follow "of
        // the" all the same.
        await write(page, "Tab", "of the", "Shift+Tab", " town")
        const lines = ["Off to Lisbon in May", "todo Buy a map", "todo of the town"]
        await seeLines(page, ...lines)
        await write(page, "Enter")
        await seeLines(page, ...lines, "todo")
        await write(page, "Control+z")
        await seeLines(page, ...lines)
        // A press below the text begins to write, so letters aren't commands.
        await page.click("[data-outline-tail]")
        await write(page, "dad had a map")
        await seeLines(page, ...lines, "dad had a map")
        await pastePicture(page)
        await seePicture(page)

        await page.reload()
        await seePicture(page)
        network.cut()
        await page.click("[data-block-text]")
        await write(page, `Offline in ${user}, `)
        await seeText(page, `Offline in ${user}`)
        network.restore()
        // Looks into the server's database, because the page would show the text even if it had
        // never been sent. `user` consists of letters and digits and is unique to this try, so
        // `LIKE` meets no wildcard in it and counts no other blocks.
        const written = server
          .store!.db.prepare("SELECT count(*) FROM blocks WHERE content LIKE ?")
          .pluck()
        await until(() => written.get(`%Offline in ${user}%`)).toBe(1)

        // A paste that is quicker than the new note goes into it, too.
        await write(page, "Escape", "Control+c")
        await page.click("[data-slot=sidebar] button")
        await see(page, "[role=dialog] input")
        await write(page, "Trip", "Enter", "Control+v")
        // The line from the first note and its pasted copy.
        await until(() => written.get(`%Offline in ${user}%`)).toBe(2)
      } finally {
        // Runs after a failure, too, so that no browser or network is left open for the next test.
        await close()
        network.close()
      }
    },
    4 * patience,
  )
}
