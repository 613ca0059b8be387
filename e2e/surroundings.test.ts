/** The application behind proxies, in restricted networks and in browsers with restrictions. */
import { randomUUID } from "node:crypto"
import type { BrowserContextOptions, Page } from "playwright-core"
import { afterAll, beforeAll, beforeEach, expect, test } from "vitest"
import { openProxy, type SmallProxy } from "../harness/proxy.ts"
import {
  goTo,
  linesWith,
  openApp,
  openReady,
  outline,
  signIn,
  type TestApp,
  waitUntilSaved,
  writeLine,
} from "./browser.ts"
import { shareDevice } from "./seedNotes.ts"

let app: TestApp
let proxy: SmallProxy

beforeAll(async () => {
  app = await openApp({ publicHosts: ["notes.example"] })
  proxy = await openProxy(app.server.port)
})
// The tests share one proxy and leave their settings behind, even when they fail. Resetting them
// here keeps a limit or a foreign page out of the next test.
beforeEach(() => {
  const limit = Number.POSITIVE_INFINITY
  Object.assign(proxy, { limit, tellsHost: true, keepsCookies: true, page: null })
})
afterAll(async () => {
  await app.close()
  proxy.close()
})

/**
 * `options` comes last, so a caller can replace the address, as the test over plain http does.
 */
const openBehindProxy = (name: string | null, options: BrowserContextOptions = {}) =>
  app.openDevice(name, { baseURL: proxy.url, ...options })

const showBehindProxy = shareDevice(() => app, {
  // A getter, because `proxy` is still undefined when this object is made; a plain property would
  // read its `url` too early and throw.
  get baseURL() {
    return proxy.url
  },
})

const shoot = async (page: Page, name: string) => {
  // Does nothing unless `SHOTS` names a folder: with `SHOTS=out`, the name "hotel" gives
  // `out/hotel.png`.
  if (process.env.SHOTS) await page.screenshot({ path: `${process.env.SHOTS}/${name}.png` })
}

/**
 * Fills in the sign-in form and then takes up the offer to create an account, so it is meant for a
 * name that has none yet.
 */
const signUp = async (page: Page, name: string) => {
  await page.goto("/app/sign-in")
  await page.getByRole("textbox", { name: "Name" }).fill(name)
  await page.getByRole("textbox", { name: "Password" }).fill("a long password")
  await page.keyboard.press("Enter")
  await page.getByRole("button", { name: "Create account" }).click()
}

test("over plain http it says that it needs https", async () => {
  // The browser itself goes through the proxy, so the invented host needs no name lookup. The host
  // matters: browsers treat plain http on localhost as secure, but not on a name like this.
  const device = await openBehindProxy(null, {
    baseURL: "http://notes.example",
    proxy: { server: proxy.url },
  })
  for (const path of ["/app/", "/app/sign-in"]) {
    const page = await device.newPage()
    await page.goto(path)
    await page.getByText("https://notes.example/app/").waitFor()
    await shoot(page, "insecure")
  }
  await device.close()
})

test("a proxy that doesn't pass on the host keeps nobody from signing in and syncing", async () => {
  proxy.tellsHost = false
  const device = await openBehindProxy(null)
  const page = await device.newPage()
  await signUp(page, "Nameless")
  await page.locator(outline).first().waitFor()
  await writeLine(page, "through the proxy")
  // Asks the application's side and not the page, where the line would show even if it had never
  // been synced. The length of 1 also rules out a duplicate.
  await expect.poll(() => linesWith(app, "through the proxy")).toHaveLength(1)
  await device.close()
})

test("without cookies the sign-in card says what is wrong", async () => {
  proxy.keepsCookies = false
  const device = await openBehindProxy(null)
  const page = await device.newPage()
  await signUp(page, "Crumbless")
  await page.locator("[data-cookie-refused]").waitFor()
  await shoot(page, "cookies")
  await device.close()
})

test("a photo that a proxy refuses says so, holds up no sign-out, and goes on once it may", async () => {
  proxy.limit = 1_000_000
  const { name, device, page } = await showBehindProxy([{ title: "Holiday" }])
  await goTo(page, "/journal")
  // Once this line is gone, the earlier note has left the screen; otherwise the outline awaited
  // next could still be the old one.
  await page.locator(outline).getByText("A line").waitFor({ state: "detached" })
  await page.locator(outline).first().waitFor()
  await waitUntilSaved(page)
  // Gives the line the focus, since the paste below goes to `document.activeElement`.
  await page.locator(`${outline} [data-block-text]`).last().click()
  // A `DataTransfer` holding a file can't be sent to the test and back, so a handle keeps it in
  // the page until the next call.
  const photo = await page.evaluateHandle(async () => {
    // 900 × 700 pixels of 4 bytes are 2,520,000 bytes. Random values hardly compress, so the PNG
    // stays well above the limit of 1,000,000.
    const canvas = Object.assign(document.createElement("canvas"), { width: 900, height: 700 })
    const context = canvas.getContext("2d")!
    const pixels = context.createImageData(900, 700)
    // `getRandomValues` refuses more than 65,536 bytes at once. `subarray` is a view, so each call
    // fills the image itself; the 39th and last slice has the remaining 50,000 bytes.
    for (let at = 0; at < pixels.data.length; at += 65_000) {
      crypto.getRandomValues(pixels.data.subarray(at, at + 65_000))
    }
    context.putImageData(pixels, 0, 0)
    const blob = await new Promise<Blob | null>(done => canvas.toBlob(done))
    const data = new DataTransfer()
    data.items.add(new File([blob!], "photo.png", { type: "image/png" }))
    return data
  })
  await page.evaluate(data => {
    const event = new ClipboardEvent("paste", {
      clipboardData: data,
      bubbles: true,
      cancelable: true,
    })
    document.activeElement!.dispatchEvent(event)
  }, photo)
  const status = page.locator("[data-asset-upload]")
  await status.getByText("Too large for the proxy").waitFor()
  // The message stays until it is closed, perhaps above the last line.
  const message = page.locator("[data-sonner-toast]").filter({ hasText: "client_max_body_size" })
  await message.getByRole("button", { name: "Close" }).click()
  await message.waitFor({ state: "detached" })
  await writeLine(page, "Beside it")
  await shoot(page, "photo")
  await page.getByRole("button", { name: `Account menu of ${name}` }).click()
  await page.getByRole("menuitem", { name: "Sign out" }).click()
  // The photo is still unsent at this point. Signing out must get through all the same and leave
  // the photo on the device, for it is sent after the next sign-in.
  await page.locator("[data-login] [data-kept-copy]").waitFor()

  proxy.limit = Number.POSITIVE_INFINITY
  await signIn(device, app.server, name)
  await page.reload()
  // Another device has none of the first one's files, so an image there must have come by way of
  // the server.
  const other = await openReady(await app.openDevice(name))
  await other.locator(`${outline} img`).waitFor()
  await status.waitFor({ state: "detached" })
})

test("a hotel's sign-in page is taken for no part of the application", async () => {
  const device = await openBehindProxy("Guest", { serviceWorkers: "allow" })
  const page = await openReady(device)
  // A worker usually controls a page only from the load after it became active, hence the wait and
  // then the reload.
  await page.evaluate(() => navigator.serviceWorker.ready)
  await page.reload()
  await page.locator(outline).first().waitFor()
  // Set once the application is running, so that the hotel's page meets only what is requested
  // from here on, such as the drawing tools.
  proxy.page = "<h1>Welcome to our hotel</h1>"
  await writeLine(page, "/Diagram")
  await page.locator("[data-suggest] [role=option]").getByText("Diagram", { exact: true }).click()
  await page.getByText("The drawing tools aren’t on this device yet").waitFor()
  await shoot(page, "hotel")
  const stored = await page.evaluate(async () => {
    const caches = globalThis.caches
    const types: string[] = []
    for (const name of await caches.keys()) {
      const cache = await caches.open(name)
      for (const request of await cache.keys()) {
        const type = (await cache.match(request))?.headers.get("content-type")
        // Collects the path of each cached answer that is HTML, whichever cache it is in.
        if (type?.startsWith("text/html")) types.push(new URL(request.url).pathname)
      }
    }
    return types
  })
  // The application's own page is the one HTML answer that may be kept. The hotel's page, stored
  // under the address of a script, would add a second path.
  expect(stored).toEqual(["/app/index.html"])

  proxy.page = null
  // The diagram inserted without its tools must still be there, and open now that they can be
  // loaded.
  await page.reload()
  await page.locator("[data-diagram-empty]").click()
  await page.locator("[data-diagram-editor] canvas").first().waitFor()
  await device.close()
})

test("a screen that isn't here yet opens once the server can be reached again", async () => {
  const { page } = await showBehindProxy([{ title: "Journey" }])
  proxy.page = "<h1>Welcome to our train</h1>"
  // A change of hash keeps the running application, so what has to be fetched is the missing
  // screen and not the whole page.
  await page.evaluate('location.hash = "#/graph"')
  const notice = page.locator("[data-module-load-error]")
  await notice.getByText("The server can’t be reached").waitFor()
  await shoot(page, "unreachable")
  proxy.page = null
  await notice.getByRole("button", { name: "Retry" }).click()
  await page.locator("canvas").first().waitFor()
})

test.each([
  ["any scripts", /assets/],
  ["the application", /assets\/application-/],
  ["styles", /\.css$/],
])("a page that comes without %s loads again, with what was typed", async (_, missing) => {
  const { device } = await showBehindProxy([{ title: "Journey" }])
  const page = await device.newPage()
  let isAway = true
  await page.route("**", route => {
    const request = route.request()
    // `isAway` is read at each request, so one assignment ends the outage. HEAD requests are cut
    // as well, whatever their address, so asking that way doesn't find the server back too soon.
    const isCut = isAway && (request.method() === "HEAD" || missing.test(request.url()))
    return isCut ? route.abort() : route.continue()
  })
  await page.goto("/app/?debug#/journal")
  await page.keyboard.type("Begun early")
  // The wait begins before the outage ends, as the load could otherwise pass unnoticed. `goto` has
  // already seen the first load, and the test itself reloads nothing.
  const reloaded = page.waitForEvent("load")
  isAway = false
  await reloaded
  await page.locator(outline).getByText("Begun early").first().waitFor()
  await page.close()
})

test("a page whose first styles are blocked for good loads again only once, and can be written in", async () => {
  const { device } = await showBehindProxy([{ title: "Journey" }])
  const page = await device.newPage()
  await page.route("**/assets/start-*.css", route => route.abort())
  await page.goto("/app/?debug#/journal")
  // `goto` returns after the first load, so this is the second, which the page starts by itself.
  await page.waitForEvent("load")
  await page.locator(outline).waitFor()
  let isReloaded = false
  // Listens only from here, after the one permitted reload; any further load sets the flag.
  page.once("load", () => {
    isReloaded = true
  })
  // Longer than a page without its scripts waits.
  await page.waitForTimeout(4000)
  await page.keyboard.type("Plain words")
  await page.locator(outline).getByText("Plain words").waitFor()
  expect(isReloaded).toBe(false)
  await page.close()
})

test("a page whose scripts stay blocked ends its tries, and begins anew when the user asks for it", async () => {
  const { device } = await showBehindProxy([{ title: "Journey" }])
  const page = await device.newPage()
  // Session storage belongs to an origin and a tab. An image from the same origin gives access to
  // it without starting the application.
  await page.goto("/favicon.svg")
  // As if the page had loaded twice by itself.
  await page.evaluate(() => sessionStorage.setItem("plenk-os:load-tries", "2"))
  await page.route("**/assets/application-*.js", route => route.abort())
  await page.goto("/app/?debug#/journal")
  // With two tries on record, the page loads once more by itself and then shows the notice.
  await page.waitForEvent("load")
  const notice = page.getByRole("alert")
  await notice.waitFor()
  await shoot(page, "blocked")
  const isLoading = () => page.waitForRequest(request => request.isNavigationRequest())
  // Both start together, so that the request can't go out before anyone listens for it.
  await Promise.all([isLoading(), notice.getByRole("button", { name: "Reload" }).click()])
  // This time the page loads again by itself.
  await isLoading()
  await page.unrouteAll()
  await page.locator(outline).waitFor()
  await page.close()
})

// The last column is handed to the browser as the kinds of storage to clear; "all" includes the
// cookies, and with them the sign-in.
test.each([
  ["a private window", true, "file_systems,indexeddb,cache_storage"],
  ["a normal window", false, "file_systems,indexeddb,cache_storage"],
  ["a normal window that also forgets who is signed in", false, "all"],
])(
  "words outlive a browser that deletes its files under the open page: %s",
  async (_, isPrivate, storageTypes) => {
    // The cases share one server, so each needs an account of its own. The name is also part of
    // the new note's title, which makes the query at the end unambiguous.
    const name = `Cleared ${randomUUID()}`
    const device = await app.openDevice(name, { isPrivate })
    const page = await openReady(device)
    await writeLine(page, "before")
    await waitUntilSaved(page)
    // A page that has written nothing before the files are gone must notice it, too.
    await page.reload()
    const line = page.locator(outline).getByText("before")
    await line.waitFor()
    await waitUntilSaved(page)
    const browser = await device.newCDPSession(page)
    await browser.send("Storage.clearDataForOrigin", { origin: app.server.url, storageTypes })
    await line.click()
    await page.keyboard.press("End")
    await page.keyboard.type(" and after")
    await page.getByRole("button", { name: "Reload" }).waitFor()
    // The offer to reload is left alone at first: a note begun after the files are gone has to be
    // kept as well.
    await page.getByRole("button", { name: "New note" }).click()
    await page.keyboard.type(`Plan of ${name}`)
    await page.keyboard.press("Enter")
    await page.getByRole("dialog").waitFor({ state: "detached" })
    await signIn(device, app.server, name)
    // The page may meanwhile have gone to the new note. The other query makes the browser load it anew.
    await page.goto("/app/?debug&again#/journal")
    await page.getByText("before and after").waitFor()
    await waitUntilSaved(page)
    // The line was saved before the files went and extended afterwards. Bringing the two together
    // must give one line, not a copy of it.
    expect(await page.getByText("before and after").count()).toBe(1)
    const named = app.server.store!.db.prepare("SELECT 1 FROM objects WHERE title = ?")
    // Looks in the server's database, so the new note must have been synced and not merely shown;
    // polling allows for the time that takes.
    await expect.poll(() => named.all(`Plan of ${name}`).length).toBe(1)
    await device.close()
  },
)
