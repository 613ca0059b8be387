import { access } from "node:fs/promises"
import { fileURLToPath } from "node:url"
import axe from "axe-core"
import {
  type BrowserContext,
  type BrowserContextOptions,
  chromium,
  type Page,
} from "playwright-core"
import { onTestFinished, TestRunner } from "vitest"
import { createAccount } from "../harness/testClient.ts"
import { startTestServer, type TestServer } from "../harness/testServer.ts"
import { afterFailedTests } from "./beginAnew.ts"
import { chromiumArgs, chromiumPath } from "./chromiumPath.ts"

type ServerOptions = NonNullable<Parameters<typeof startTestServer>[0]>

interface DeviceOptions extends BrowserContextOptions {
  /**
   * A private window, which keeps everything in memory. Each access to the database then goes through
   * the browser's main process, which is slow on a busy machine. The database is a file as in normal
   * windows: only Firefox and Safari keep it in IndexedDB here.
   */
  readonly isPrivate?: boolean
  /** Chromium itself, for what its headless shell can't do. */
  readonly isWholeBrowser?: boolean
  /** Stays open after the test that opens it. */
  readonly isShared?: boolean
}

/** The built application on its own server, with a browser. */
export interface TestApp {
  readonly server: TestServer
  /**
   * Opens a new browser profile, signed in if there is a name. Two profiles with the same name are
   * two devices of one person. Unless `serviceWorkers` are allowed, the profile stores no copy of
   * the application, which would take as long as opening it.
   */
  openDevice(name?: string | null, options?: DeviceOptions): Promise<BrowserContext>
  close(): Promise<void>
}

/** APP_DIR is the folder of another build, for working beside somebody who builds here. */
export const appDir = process.env.APP_DIR ?? fileURLToPath(new URL("../dist/app", import.meta.url))

/**
 * Otherwise the device would go on syncing during the next tests. A device that is opened outside
 * of a test is for all tests of the file. If tests run at once, nobody knows which test has opened
 * the device, so it stays open, too.
 */
const closeAfterTest = (device: BrowserContext): void => {
  const test = TestRunner.getCurrentTest()
  if (test && !test.concurrent) onTestFinished(() => device.close())
}

/**
 * Otherwise the application offers by itself to be installed, when a test has had it open for half a
 * minute.
 */
const ignoreInstallOffers = (): void => {
  const ignore = (event: Event) => {
    if (event.isTrusted) event.stopImmediatePropagation()
  }
  addEventListener("beforeinstallprompt", ignore, true)
}

/**
 * Tests would measure menus that still slide in, and animations take much processor time without a
 * graphics card. What is about motion asks for it with "no-preference".
 */
const standingStill = { reducedMotion: "reduce" } as const

/** With scroll bars, a page has as little room as for people who use a mouse. */
export const openApp = async (
  options: ServerOptions = {},
  { hasScrollBars = false } = {},
): Promise<TestApp> => {
  await access(`${appDir}/index.html`).catch(() => {
    throw new Error("the application is not built: npm run build")
  })
  const server = await startTestServer({ appDir, ...options })
  const devices = new Set<BrowserContext>()
  const closeDevices = () => Promise.all([...devices].map(device => device.close()))
  const forget = afterFailedTests(async () => {
    await closeDevices()
    await server.beginAnew()
  })
  return {
    server,
    openDevice: async (name = "Ann", options = {}) => {
      const { isPrivate, isWholeBrowser, isShared, storageState, ...contextOptions } = options
      const start = {
        executablePath: chromiumPath(isWholeBrowser),
        args: chromiumArgs,
        ignoreDefaultArgs: hasScrollBars ? ["--hide-scrollbars"] : [],
      }
      const profile = {
        baseURL: server.url,
        locale: "en-US",
        timezoneId: "Asia/Shanghai",
        ...standingStill,
        serviceWorkers: "block",
        ...contextOptions,
      } as const
      const openPrivate = async () => {
        const browser = await chromium.launch(start)
        const device = await browser.newContext(profile)
        device.once("close", () => browser.close())
        return device
      }
      const device = isPrivate
        ? await openPrivate()
        : await chromium.launchPersistentContext("", { ...start, ...profile })
      devices.add(device)
      device.once("close", () => devices.delete(device))
      if (!isShared) closeAfterTest(device)
      device.setDefaultTimeout(45_000)
      await device.addInitScript(ignoreInstallOffers)
      if (storageState) await device.setStorageState(storageState)
      if (name !== null) await signIn(device, server, name)
      return device
    },
    close: async () => {
      forget()
      await closeDevices()
      await server.close()
    },
  }
}

/** Creates the account with this name, or signs in to it. */
export const signIn = async (
  device: BrowserContext,
  server: TestServer,
  name: string,
): Promise<void> => {
  const { cookie } = await createAccount(server, name)
  const [key = "", value = ""] = cookie.split("=")
  await device.addCookies([{ name: key, value, url: server.url }])
}

/**
 * `route` is a page of the application, such as "/journal". The query `?debug` gives tests access
 * to the store, and may contain more flags.
 */
const addressOf = (route: string, query = "?debug"): string => `/app/${query}#${route}`

export const openPage = async (
  device: BrowserContext,
  route = "/journal",
  query?: string,
): Promise<Page> => {
  const page = await device.newPage()
  await page.goto(addressOf(route, query))
  return page
}

/** The lines on the server that contain the text, with the titles of their notes. */
export const linesWith = ({ server }: TestApp, text: string): [title: string, line: string][] => {
  const rows = server
    .store!.db.prepare(
      `SELECT title, content FROM blocks JOIN objects ON objects.id = object_id
       WHERE content LIKE ? AND blocks.deleted_at IS NULL ORDER BY blocks.created_at`,
    )
    .all(`%${text}%`) as { title: string; content: string }[]
  return rows.map(({ title, content }) => [title, JSON.parse(content)[0].text])
}

/** The outline in the main area. */
export const outline = '[data-outline][data-pane="main"]'

/** After this time an overlay for the first download may cover the page and catch all keys. */
const overlayDelay = 500

/** Loads the page, and waits until it reacts to keys and presses. */
const loadReady = async (page: Page, load: () => Promise<unknown>, sign = outline) => {
  await load()
  await page.locator(sign).first().waitFor()
  await page.waitForTimeout(overlayDelay)
  await page.locator("[data-first-sync]").waitFor({ state: "detached" })
}

/** Opens a page on a new device, and waits until it reacts to keys and presses. */
export const openReady = async (
  device: BrowserContext,
  route = "/journal",
  sign = outline,
): Promise<Page> => {
  const page = await device.newPage()
  await loadReady(page, () => page.goto(addressOf(route)), sign)
  return page
}

export const reloadReady = (page: Page): Promise<void> => loadReady(page, () => page.reload())

/** Leads the open page to another place of the application. */
export const goTo = (page: Page, route: string): Promise<void> =>
  page.evaluate(hash => {
    location.hash = hash
  }, route)

/** As `goTo`, and waits until the page before has left the screen. */
export const showPlace = async (page: Page, route: string): Promise<void> => {
  await page.evaluate(async hash => {
    if (location.hash === `#${hash}`) return
    const isThere = new Promise(done => addEventListener("hashchange", done, { once: true }))
    location.hash = hash
    await isThere
  }, route)
  await page.locator("[data-stale]").waitFor({ state: "detached" })
}

export const openNote = (device: BrowserContext, id: string | undefined): Promise<Page> =>
  openReady(device, `/o/${id}`)

/** Resolves when the notes are loaded and everything is saved on the device. */
export const waitUntilSaved = async (page: Page): Promise<void> => {
  await page.waitForFunction(() => {
    const { __outline } = globalThis as { __outline?: { getState(): { saveState: string } } }
    return __outline?.getState().saveState === "saved"
  })
}

export const titleField = (page: Page) =>
  page.locator("main").getByRole("textbox", { name: "Title" })

/** Adds a line at the end of the open note. */
export const writeLine = async (page: Page, text: string): Promise<void> => {
  await page.locator("[data-first-sync]").waitFor({ state: "detached" })
  const last = page.locator(`${outline} [data-block-text]`).last()
  await last.click()
  await page.keyboard.press("End")
  if ((await last.innerText()).trim()) await page.keyboard.press("Enter")
  await page.keyboard.type(text)
}

/**
 * Problems for people with a screen reader or poor sight, as far as they can be found
 * automatically.
 */
export const accessProblems = async (page: Page): Promise<string[]> => {
  await page.evaluate(axe.source)
  return page.evaluate(async () => {
    const { axe: checker } = globalThis as unknown as { axe: typeof axe }
    const { violations } = await checker.run()
    return violations
      .filter(({ impact }) => impact === "serious" || impact === "critical")
      .flatMap(({ id, nodes }) => nodes.map(({ html }) => `${id}: ${html}`))
  })
}

/** Collects errors that the page doesn't show. */
export const collectErrors = (page: Page): string[] => {
  const errors: string[] = []
  page.on("pageerror", error => errors.push(String(error.stack ?? error)))
  page.on("console", message => {
    // The sync client logs a lost connection as an error, though it reconnects by itself.
    const isCutLine = /Socket closed unexpectedly|Failed to connect WebSocket/.test(message.text())
    if (message.type() === "error" && !isCutLine) errors.push(message.text())
  })
  return errors
}
