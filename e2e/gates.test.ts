/*
 * Runs the real application in browsers and checks what stands between a person and their notes:
 * sign-in, first sync, a server or database that fails, an expired session and a change of
 * account. Requests to the server pass through `answer`, which a test replaces to fake a failure
 * and sets back to let the page recover. Tests mostly share one browser context that is emptied
 * when they end, while those about notes on the device can hand an open page to the next one
 * through `lastPage`. State on the server outlives a test, so names of accounts matter across
 * tests.
 */
import type { BrowserContext, Disposable, Page } from "playwright-core"
import { afterAll, beforeAll, beforeEach, describe, expect, onTestFinished, test } from "vitest"
import { createAccount } from "../harness/testClient.ts"
import type { Reply } from "../server/http/reply.ts"
import {
  accessProblems,
  linesWith,
  openApp,
  openPage,
  openReady,
  outline,
  signIn,
  type TestApp,
  titleField,
  waitUntilSaved,
  writeLine,
} from "./browser.ts"
import { seedNotes } from "./seedNotes.ts"

/**
 * Accounts and notes that one test creates are still on this server for the following ones. A test
 * that needs an account nobody has yet must therefore use a name that appears nowhere else here.
 */
let app: TestApp
/** Answers requests instead of the server; null passes the request on. */
let answer: (path: string) => Reply | null | Promise<null>

beforeAll(async () => {
  app = await openApp({
    // The query is cut off first, so a handler compares bare paths such as "/api/auth/me".
    // `answer` is looked up at each request, so a new function also applies to pages that are
    // already open. A promise of null delays the request, and then passes it on.
    intercept: async ({ url = "" }, next) => (await answer(url.split("?", 1)[0]!)) ?? next(),
  })
})
// Without this, a test that fails before it sets `answer` back would leave its faked failure to
// the next test.
beforeEach(() => {
  answer = () => null
})
afterAll(() => app.close())

const json = (status: number, body: object): Reply => ({
  status,
  headers: { "Content-Type": "application/json" },
  body: JSON.stringify(body),
})

/**
 * The browser does receive a response with this status, so the tests cover an error from a
 * gateway, not a fetch that rejects.
 */
const unreachable = json(502, {})

/**
 * With this, knownAccount(31) is confirmed 31 × 86,400,000 = 2,678,400,000 ms before now.
 */
const dayMs = 86_400_000

/** The account that an earlier visit has stored. */
const knownAccount = (confirmedDaysAgo: number) => ({
  access: "ok",
  user: { id: "5f0c", displayName: "Ann", email: null, phone: null },
  confirmedAt: Date.now() - confirmedDaysAgo * dayMs,
})

/** The browser of an earlier test, without anything that the application has stored there. */
let emptied: BrowserContext | undefined

/** Closes its pages, and removes all that they have stored and what the test has set. */
const empty = async (device: BrowserContext) => {
  // Opened before the others close, so that the context keeps a page, which the devtools session
  // below needs. It stays open afterwards, and the next emptying closes it along with the pages of
  // that test.
  const blank = await device.newPage()
  await Promise.all(device.pages().map(page => page !== blank && page.close()))
  // A route handler can still be waiting, or fail because its page is gone. With this behavior,
  // Playwright neither waits for it nor reports its error.
  await device.unrouteAll({ behavior: "ignoreErrors" })
  await device.clearCookies()
  const browser = await device.newCDPSession(blank)
  const { url: origin } = app.server
  // Cookies are not enough, since the application also keeps data in the storage of its origin.
  // This comes after the pages have closed, as an open one could write there again.
  await browser.send("Storage.clearDataForOrigin", { origin, storageTypes: "all" })
}

const openForOthers = async () => {
  const device = await app.openDevice(null, { isShared: true, colorScheme: "light" })
  // If the context closes for whatever reason, the next call of `openEmpty` must start another one
  // and not use the closed one.
  device.once("close", () => {
    emptied = undefined
  })
  return device
}

/** A device on which nobody was before. Emptying a browser is quicker than starting one. */
const openEmpty = async (name: string | null = "Ann"): Promise<BrowserContext> => {
  // Only the first call, or one after the context has closed, starts a browser context. The tests
  // here run one after another, so no two of them hold it at once.
  emptied ??= await openForOthers()
  const device = emptied
  onTestFinished(({ task }) => (task.result?.state === "fail" ? undefined : empty(device)))
  // The session is set on the context before a page exists, so the first page already opens signed
  // in. With null there is no session, and the page has to ask for one.
  if (name !== null) await signIn(device, app.server, name)
  return device
}

/**
 * An init script belongs to the context, which outlives the test, and `empty` doesn't remove it.
 * If it weren't disposed of, it would also run in the pages of later tests.
 */
const forThisTest = (script: Disposable) => onTestFinished(() => script.dispose())

const storeBefore = async (device: BrowserContext, values: Readonly<Record<string, unknown>>) =>
  forThisTest(
    await device.addInitScript(stored => {
      // The script runs again at each load, so it only fills keys that are missing. What the
      // application has stored under a key in the meantime survives a reload, but a key that it
      // has removed comes back.
      for (const [key, value] of Object.entries(stored)) localStorage[key] ??= JSON.stringify(value)
    }, values),
  )

/** Delays requests to the path until the returned function is called. */
const holdRequests = async (device: BrowserContext, path: string) => {
  // The executor of a promise runs at once, so `goOn` is already the real resolver when the
  // function returns.
  let goOn = () => {}
  const held = new Promise<void>(resolve => {
    goOn = resolve
  })
  await device.route(`**${path}*`, async route => {
    // Once released, the promise stays resolved, so later requests to the path pass without a
    // delay.
    await held
    await route.continue()
  })
  return () => goOn()
}

describe("before the notes open", () => {
  test("a dark theme of one's own is there before anything runs", async () => {
    const device = await openEmpty(null)
    const script = await device.addInitScript(() => {
      localStorage.setItem("plenk-os:color-theme", "user-night")
      const css = ":root[data-theme='user-night'] { --sidebar: rgb(10 15 20) }"
      const defs = [{ id: "user-night", name: "Night", schemes: ["dark"], fonts: false }]
      localStorage.setItem("plenk-os:user-themes", JSON.stringify({ css, defs }))
    })
    forThisTest(script)
    // No script file arrives, so the color can only come from what the HTML document itself
    // contains or runs.
    await device.route("**/*.js", route => route.abort())
    const page = await openPage(device)
    const color = await page.evaluate(() => getComputedStyle(document.body).backgroundColor)
    expect(color).toBe("rgb(10, 15, 20)")
  })

  test("whoever is signed out signs in and comes back to new notes", async () => {
    const device = await openEmpty(null)
    // The account was confirmed only a day ago, but the browser has no session. The page must ask
    // for a sign-in and also remove this entry, which the null below proves.
    await storeBefore(device, { "plenk-os:last-me": knownAccount(1) })
    const page = await openPage(device)
    await page.locator("[data-login]").waitFor()
    const stored = await page.evaluate(() => {
      const { morviBooted } = document.documentElement.dataset
      return { morviBooted, account: localStorage["plenk-os:last-me"] ?? null }
    })
    expect(await accessProblems(page)).toEqual([])
    expect(stored).toEqual({ morviBooted: "1", account: null })

    // This makes sure that Ann has an account, and clearing the cookies signs her out again. The
    // wrong password is then tried on an account that exists.
    await signIn(device, app.server, "Ann")
    await device.clearCookies()
    await page.getByRole("button", { name: "Sign in or sign up" }).click()
    // Keys go to whatever has the focus, so typing any earlier could lose the first letters.
    await page.locator("[name=name]:focus").waitFor()
    await page.keyboard.type("Ann")
    await page.getByLabel("Password", { exact: true }).fill("not hers")
    await page.keyboard.press("Enter")
    await page.getByText("Wrong password.").waitFor()
    expect(await page.evaluate(() => document.activeElement?.getAttribute("name"))).toBe("password")
    await page.getByLabel("Name").fill("Gate visitor")
    await page.getByLabel("Password", { exact: true }).fill("a password")
    await page.getByRole("button", { name: "Show password" }).click()
    await page.locator("[name=password][type=text]").waitFor()
    await page.getByRole("button", { name: "Sign in" }).click()
    // A second Enter must not create the account.
    await page.locator("h1:focus", { hasText: "Create a new account?" }).waitFor()
    await page.getByRole("button", { name: "Create account" }).click()
    await page.locator(outline).waitFor()
    expect(new URL(page.url()).pathname).toBe("/app/")
    expect(await page.getByLabel("Password", { exact: true }).count()).toBe(0)
  })

  test("whoever can't read the first page chooses its language, and a link opens its note after the sign-in", async () => {
    const ids = await seedNotes(app, "Follower", [{ title: "Linked" }])
    const page = await openPage(await openEmpty(null), `/o/${ids.Linked}`)
    await page.getByRole("button", { name: "繁體中文" }).click()
    await page.getByRole("button", { name: "登入或註冊" }).click()
    await page.getByLabel("名字").fill("Follower")
    await page.getByLabel("密碼", { exact: true }).fill("password of Follower")
    // The language changes while the form is filled in. The name must still be there afterwards,
    // and since Enter then signs in, so must the password.
    await page.getByRole("button", { name: "简体中文" }).click()
    await page.getByRole("heading", { name: "登录或注册" }).waitFor()
    expect(await page.getByLabel("名字").inputValue()).toBe("Follower")
    await page.getByLabel("密码", { exact: true }).press("Enter")
    await page.locator(outline).getByText("A line").waitFor()
    // Gives a late redirect time to happen, which could otherwise replace the address of the note
    // after the check.
    await page.waitForTimeout(500)
    expect(new URL(page.url()).hash).toBe(`#/o/${ids.Linked}`)
    expect(await page.evaluate(() => document.documentElement.lang)).toBe("zh-CN")
  })

  test("a new account begins in the language that was chosen at the question whether to create it", async () => {
    const device = await openEmpty(null)
    const script = await device.addInitScript(() => {
      // The settings on this device are marked as those of somebody else. The language chosen here
      // must reach the new account nonetheless.
      localStorage["plenk-os:prefs-owner"] ??= "who was here before"
    })
    forThisTest(script)
    const page = await openPage(device, "")
    await page.locator("[data-login]").getByRole("button").first().click()
    await page.getByLabel("Name").fill("Nouvelle")
    await page.getByLabel("Password", { exact: true }).fill("password of Nouvelle")
    await page.keyboard.press("Enter")
    await page.getByRole("heading", { name: "Create a new account?" }).waitFor()
    await page.getByRole("button", { name: "简体中文" }).click()
    await page.getByRole("button", { name: "创建账号" }).click()
    await page.locator(outline).waitFor()
    const saved = app.server.store!.db.prepare(
      "SELECT value FROM user_settings JOIN accounts ON accounts.id = user_id WHERE item = 'language' AND name = ?",
    )
    // The setting reaches the server some time after the page shows, hence the polling. Until then
    // the query gives undefined. The value is stored as JSON, so the quotation marks belong to it.
    await expect.poll(() => saved.pluck().get("Nouvelle")).toBe('"zh-CN"')
    expect(await page.evaluate(() => document.documentElement.lang)).toBe("zh-CN")
  })

  test("a line that breaks right after a sign-in opens nobody else's notes", async () => {
    await createAccount(app.server, "Ann")
    const device = await openEmpty(null)
    // A confirmation this recent isn't too old, unlike the one of 31 days further below. Even so,
    // the page must show that it can't reach the server, and not the notes of the stored account.
    await storeBefore(device, { "plenk-os:last-me": knownAccount(1) })
    const page = await device.newPage()
    await page.goto("/app/sign-in")
    await page.getByLabel("Name").fill("Ann")
    await page.getByLabel("Password", { exact: true }).fill("password of Ann")
    // Replaced only after the form is filled in, and only for this path. The sign-in itself still
    // succeeds, and just the question who is signed in fails.
    answer = path => (path === "/api/auth/me" ? unreachable : null)
    await page.keyboard.press("Enter")
    await page.getByRole("heading", { name: "Can’t reach the server" }).waitFor()
  })

  test("Back to the sign-in card leads whoever is signed in to the notes", async () => {
    const device = await openEmpty(null)
    const page = await openPage(device)
    await page.locator("[data-login]").waitFor()
    // Changes the session behind the back of the open page, which still shows the sign-in card.
    await signIn(device, app.server, "Ann")
    // Simulated, since browsers don't keep pages for their back button during tests.
    await page.evaluate(() =>
      dispatchEvent(new PageTransitionEvent("pageshow", { persisted: true })),
    )
    await waitUntilSaved(page)
  })

  test("a page that the browser runs ahead opens its notes once it shows", async () => {
    const device = await openEmpty("Ann")
    // Simulated, since browsers don't open pages in advance during tests.
    const script = await device.addInitScript(() => {
      // The flag is turned before the event is sent, since a listener may read
      // `document.prerendering` and would otherwise still find true.
      let isAhead = true
      Object.defineProperty(document, "prerendering", { get: () => isAhead })
      addEventListener("shown", () => {
        isAhead = false
        document.dispatchEvent(new Event("prerenderingchange"))
      })
    })
    forThisTest(script)
    const page = await openPage(device)
    await page.locator('[data-slot="sidebar-wrapper"]').waitFor()
    // That something doesn't appear can only be checked after a while. By then the frame of the
    // page is there, but no note may be.
    await page.waitForTimeout(500)
    expect(await page.locator(outline).count()).toBe(0)
    await page.evaluate(() => dispatchEvent(new Event("shown")))
    await waitUntilSaved(page)
  })

  test.for([
    ["once the line is back", "Ada"],
    ["after a reload", "Alma"],
  ] as const)(
    "what is typed right after a sign-in, before the first download, is there %s",
    async ([end, name]) => {
      // Each case has its own account, so the second one doesn't find the note that the first one
      // has written.
      const device = await openEmpty(name)
      const goOn = await holdRequests(device, "/api/auth/powersync/token")
      const page = await openPage(device)
      await page.getByRole("button", { name: "New note" }).first().click()
      await page.getByLabel("Title of the new note").fill("Written at once")
      await page.keyboard.press("Enter")
      await page.keyboard.type("Its first line")
      // The token is still held back here, so the text can only come from what the device has
      // stored.
      if (end === "after a reload") await page.reload()
      goOn()
      await page.locator(outline).getByText("Its first line").waitFor()
      expect(await titleField(page).inputValue()).toBe("Written at once")
    },
  )

  test.for([
    ["nobody was here before", {}, "Can’t reach the server"],
    [
      "the account was confirmed too long ago",
      { "plenk-os:last-me": knownAccount(31) },
      "Connect once to confirm your account",
    ],
  ] as const)("without the server, when %s", async ([, stored, title]) => {
    const device = await openEmpty()
    // Only the interface of the server fails. The page and its scripts still load, as they must to
    // show the heading.
    answer = path => (path.startsWith("/api/") ? unreachable : null)
    await storeBefore(device, stored)
    const page = await openPage(device)
    await page.getByRole("heading", { name: title }).waitFor()
    answer = () => null
    await page.getByRole("button", { name: "Try again" }).click()
    await waitUntilSaved(page)
  })

  test("an account that may not come in yet is asked to sign in", async () => {
    const device = await openEmpty()
    const user = { id: "5f0c", displayName: "Ann" }
    // The status is 200, so the page has to decide by the field `access` and not by an error.
    answer = path => (path === "/api/auth/me" ? json(200, { access: "invited", user }) : null)
    const page = await openPage(device)
    await page.locator('[data-gate="invited"] [data-login]').waitFor()
  })

  test("a client that the server refuses can only reload", async () => {
    const device = await openEmpty()
    answer = path => (path.startsWith("/api/") ? json(426, { minBuild: 900 }) : null)
    const page = await openPage(device)
    const dialog = page.locator('[data-client-outdated="web"]')
    await dialog.waitFor()
    // Escape closes an ordinary dialog, but this one has to stay, as nothing behind it may be
    // used.
    await page.keyboard.press("Escape")
    expect(await dialog.isVisible()).toBe(true)
    expect(await accessProblems(page)).toEqual([])
    expect(await page.locator("#root [data-slot]").count()).toBe(0)
    answer = () => null
    await page.getByRole("button", { name: "Save and reload" }).click()
    await waitUntilSaved(page)
  })
})

test("a first sync without a connection can be left", async () => {
  const device = await openEmpty("Fay")
  // The question who is signed in is still answered, so the page gets past the sign-in and stops
  // at the first sync.
  answer = path => (path === "/api/auth/powersync/token" ? unreachable : null)
  const page = await openPage(device)
  await page.locator('[data-first-sync="offline"]').waitFor()
  expect(await accessProblems(page)).toEqual([])
  await page.getByRole("button", { name: "Sign out" }).click()
  await page.locator("[data-login]").waitFor()
  expect(await page.locator("[data-kept-copy]").count()).toBe(0)
})

test("whoever begins with a new account writes a title while the first sync goes on", async () => {
  const device = await openEmpty("Gil")
  // While the promise is open, the request neither fails nor reaches the server. Resolved with
  // null, it goes on to the server like any other, so the sync then really takes place.
  let endSync = () => {}
  const slowly = new Promise<null>(resolve => {
    endSync = () => resolve(null)
  })
  answer = path => (path === "/api/auth/powersync/token" ? slowly : null)
  const page = await openPage(device)
  const newNote = page.getByRole("button", { name: "New note" })
  await newNote.waitFor()
  // By then a first sync with something to bring would cover the page.
  await page.waitForTimeout(3000)
  await newNote.click()
  await page.keyboard.type("Shopping for the weekend", { delay: 60 })
  await page.keyboard.press("Enter")
  await page.keyboard.type("Eggs")
  // Only now can the sync finish. The title and the line were written before it, and must not be
  // lost or replaced by what it brings.
  endSync()
  await page.locator(outline).getByText("Eggs").waitFor()
  expect(await titleField(page).inputValue()).toBe("Shopping for the weekend")
})

describe("when the database does not open", () => {
  const isDatabase = (path: string) => path.endsWith(".wasm")

  test("once, the page reloads by itself", async () => {
    let failures = 0
    // The path is tested first, so only requests for the database count. The first one finds 0,
    // fails and leaves 1; the second finds 1, passes and leaves 2, which the check for more than
    // one relies on.
    answer = path => (isDatabase(path) && failures++ === 0 ? unreachable : null)
    // A new device and not the emptied one, since a file from the browser's cache would never
    // reach `answer`.
    const device = await app.openDevice("Ann")
    const page = await openPage(device)
    await waitUntilSaved(page)
    expect(failures).toBeGreaterThan(1)
    await device.close()
  })

  test("twice, it says so and can try again", async () => {
    // Here the attempt after the automatic reload fails as well, so the page has to stop and tell
    // the person.
    answer = path => (isDatabase(path) ? unreachable : null)
    const device = await app.openDevice("Ann")
    const page = await openPage(device)
    await page.locator('[data-open-db-failed="web"]').waitFor()
    expect(await accessProblems(page)).toEqual([])
    answer = () => null
    await page.getByRole("button", { name: "Try again" }).click()
    await waitUntilSaved(page)
    await device.close()
  })
})

describe("with notes on the device", () => {
  const isUpload = (path: string) => path === "/api/sync/upload"

  test("the owner of a lost account makes it anew, and the notes of the device go on there", async () => {
    // Taken before Kim has an account. Restoring it later removes the account, the session and the
    // line from the server, while the device keeps its copy.
    const restore = await app.server.backUp()
    const device = await app.openDevice("Kim")
    const page = await openPage(device)
    await writeLine(page, "Only on this device")
    await waitUntilSaved(page)
    await restore()
    await page.getByRole("button", { name: "Sign in", exact: true }).click()
    await page.getByRole("button", { name: "Sign in or sign up" }).click()
    await page.getByLabel("Name").fill("Kim")
    const password = page.getByLabel("Password", { exact: true })
    await password.fill("password of Kim")
    await page.keyboard.press("Enter")
    await page.getByText("Has the server lost its data?").waitFor()
    // A mistyped password can't be reset.
    await page.getByRole("button", { name: "Show password" }).click()
    expect(await password.getAttribute("type")).toBe("text")
    expect(await password.inputValue()).toBe("password of Kim")
    expect(await accessProblems(page)).toEqual([])
    await page.getByRole("button", { name: "Create account" }).click()
    await page.getByRole("button", { name: "Put them into this account" }).click()
    await page.getByText("Only on this device").waitFor()
    // The line was on the server once before. Exactly one proves that it has come back, and not
    // twice.
    await expect.poll(() => linesWith(app, "Only on this device")).toHaveLength(1)
    await device.close()
  })

  /** The open page of the test before, and the person whose notes it shows. */
  let lastPage: { readonly page: Page; readonly name: string } | undefined

  const openNotesOf = async (name: string): Promise<Page> => {
    // The page of the test before is used only if it shows the same person and is still open.
    // Otherwise a new device is opened, so a test also works when it runs alone.
    const page =
      lastPage?.name === name && !lastPage.page.isClosed()
        ? lastPage.page
        : await openReady(await app.openDevice(name, { isShared: true }))
    // A test sets this again as its last step. If it fails before that, the next one doesn't
    // inherit a page in an unknown state.
    lastPage = undefined
    // Today's note is only created once the server has said that there is none yet.
    await waitUntilSaved(page)
    return page
  }

  test("an expired session keeps what is written until the person is back", async () => {
    const page = await openNotesOf("Gus")
    // Ends the session on the server without using the application's own sign-out, so the page
    // learns of it only from a later request.
    await page.evaluate(() => fetch("/api/auth/logout", { method: "POST" }))
    await writeLine(page, "Written meanwhile")
    await page.getByText(/Your sign-in has expired\. \d edits? /).waitFor()
    await page.getByRole("button", { name: "Sign in", exact: true }).click()
    await page.getByText("This device holds the notes of Gus").waitFor()

    await signIn(page.context(), app.server, "Gus")
    await page.reload()
    await page.getByText("Written meanwhile").waitFor()
    await expect.poll(() => linesWith(app, "Written meanwhile")).toHaveLength(1)
    lastPage = { page, name: "Gus" }
  })

  test("an application that can't draw itself saves and starts again", async () => {
    const page = await openNotesOf("Gus")
    await page.evaluate(() => {
      const { __outline } = globalThis as unknown as {
        __outline: { setState(state: object): void }
      }
      // Drawing the list of favorites fails with null, which brings up the page for crashes. Only
      // the state in memory is broken, so a reload recovers.
      __outline.setState({ favorites: null })
    })
    await page.locator("[data-app-crashed]").waitFor()
    await page.getByRole("button", { name: "Save and reload" }).click()
    await page.locator(outline).first().waitFor()
    await waitUntilSaved(page)
    lastPage = { page, name: "Gus" }
  })

  test("signing out waits for what is not uploaded, and leaves nothing behind", async () => {
    const page = await openNotesOf("Gus")
    const device = page.context()
    // Only uploads fail. The rest of the server answers, so what holds up the sign-out is the
    // unsent line alone.
    answer = path => (isUpload(path) ? unreachable : null)
    await writeLine(page, "Of Gus")
    const signOut = async () => {
      await page.getByRole("button", { name: "Account menu of Gus" }).click()
      await page.getByRole("menuitem", { name: "Sign out" }).click()
    }
    await signOut()
    await page.getByText("Some edits are not uploaded yet.").waitFor()
    answer = () => null
    // The second sign-out must not begin before the server has the line, or the same warning would
    // stop it again.
    await expect.poll(() => linesWith(app, "Of Gus")).toHaveLength(1)
    // A second tab with a search of its own leaves its word in the stored list of tabs. It must
    // also go to the sign-in by itself, though the sign-out happens in the other tab.
    const beside = await openPage(device, "/search?q=hidden")
    await waitUntilSaved(beside)
    const tabs = () => page.evaluate(() => localStorage.getItem("plenk-os:main-tabs"))
    await expect.poll(tabs).toContain("hidden")
    await signOut()
    await page.locator("[data-login]").waitFor()
    await beside.locator("[data-login]").waitFor()
    expect(await page.locator("[data-kept-copy], [data-owner-hint]").count()).toBe(0)

    await signIn(device, app.server, "Dora")
    await page.reload()
    await waitUntilSaved(page)
    expect(await page.getByText("Of Gus").count()).toBe(0)
    await beside.reload()
    await waitUntilSaved(beside)
    // The next person on this device must find neither the notes nor the search of the last one,
    // in the storage or in the address.
    expect(await tabs()).not.toContain("hidden")
    expect(beside.url()).not.toContain("hidden")
    await beside.close()
    lastPage = { page, name: "Dora" }
  })

  test("another account's unsent changes are given up only when told so", async () => {
    const page = await openNotesOf("Dora")
    const device = page.context()
    const refuseUploads = (path: string) => (isUpload(path) ? unreachable : null)
    answer = refuseUploads
    await writeLine(page, "Never uploaded")
    // The cookie now belongs to Emil, while the page still shows the notes of Dora and holds her
    // unsent line.
    await signIn(device, app.server, "Emil")
    // The other open tab must not upload the changes to the new account.
    answer = () => null
    await page.getByText(/Your sign-in has expired/).waitFor()
    // Refused again before the reload, since Dora signs in once more below. Her line would
    // otherwise be uploaded then, and nothing would be left to discard.
    answer = refuseUploads
    await page.reload()
    const guard = page.locator("[data-account-switch]")
    await page.getByText(/^\d edits? of Dora w/).waitFor()
    expect(await accessProblems(page)).toEqual([])
    // An attribute that is missing gives null, so this proves that the page behind the question
    // can't be operated.
    expect(await page.locator('[data-slot="sidebar-wrapper"]').getAttribute("inert")).not.toBeNull()

    // Goes back to the account that has written the notes.
    await page.getByRole("button", { name: "Back to the other account" }).click()
    await page.getByText("This device holds the notes of Dora").waitFor()
    await signIn(device, app.server, "Dora")
    await page.reload()
    await page.getByText("Never uploaded").waitFor()
    await page.evaluate(() => {
      location.hash = "/search?q=hidden"
    })
    const tabs = () => page.evaluate(() => localStorage.getItem("plenk-os:main-tabs"))
    await expect.poll(tabs).toContain("hidden")

    await signIn(device, app.server, "Emil")
    await page.reload()
    await page.getByRole("button", { name: "Discard these edits…" }).click()
    // The wait begins before the click that causes the download, as an event that came earlier
    // would be missed. It is awaited only after the right password.
    const download = page.waitForEvent("download")
    await page.getByRole("button", { name: "Save as a file" }).click()
    const password = page.getByLabel("Password of Dora")
    // Emil is the one signed in, but his password must not be enough to save the notes of Dora.
    await password.fill("password of Emil")
    await page.keyboard.press("Enter")
    await page.getByText("Wrong password.").waitFor()
    await password.fill("password of Dora")
    await page.getByRole("button", { name: "Save as a file" }).click()
    expect((await download).suggestedFilename()).toMatch(/^morvi-os-[\d-]+\.zip$/)
    await page.getByText(/notes? w\w+ saved as a file/).waitFor()
    await page.getByRole("button", { name: "Discard edits" }).click()
    await guard.waitFor({ state: "detached" })
    await waitUntilSaved(page)
    expect(await page.getByText("Never uploaded").count()).toBe(0)
    expect(await tabs()).not.toContain("hidden")
    expect(page.url()).not.toContain("hidden")
    // Nothing is handed on through `lastPage` here, so the test closes its device itself.
    await device.close()
  })
})
