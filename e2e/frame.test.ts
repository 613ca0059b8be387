/*
 * Runs the frame around the notes in a real browser: tabs, the right panel, scroll places,
 * addresses, focus, keys and accessibility. One app is started for all tests. Most of them call
 * `openNotes`, which shows three linked notes and waits for the first heading, then act with mouse
 * and keys. Results are read back from the page, chiefly as tab names in which brackets mark the
 * active one; `expectTabs` polls, because the interface follows an action with some delay. A few
 * tests go behind the interface and write rows to the server's store or change globals of the
 * page.
 */
import type { Locator, Page } from "playwright-core"
import { afterAll, beforeAll, describe, expect, test } from "vitest"
import {
  accessProblems,
  collectErrors,
  goTo,
  openApp,
  openNote,
  outline,
  reloadReady,
  showPlace,
  type TestApp,
  waitUntilSaved,
} from "./browser.ts"
import { openWithNotes, shareDevice } from "./seedNotes.ts"

let app: TestApp

beforeAll(async () => {
  app = await openApp()
})
afterAll(() => app?.close())

/**
 * Alpha links to Beta and Gamma, Beta only to Gamma, and Gamma to nothing. Tests that follow links
 * depend on this: Gamma can be reached from either of the others, but Beta only while Alpha is
 * shown.
 */
const notes = [
  { title: "Alpha", lines: ["First words", { to: "Beta" }, { to: "Gamma" }] },
  { title: "Beta", lines: ["Second words", { to: "Gamma" }] },
  { title: "Gamma", lines: ["Third words"] },
]

const titles = notes.map(({ title }) => title)

const mainColumn = (page: Page) => page.getByRole("main")
const panel = (page: Page) => page.getByRole("complementary", { name: "Right panel" })
/**
 * `exact` is needed because names otherwise match as substrings without regard to case, and "Panel
 * tabs" contains "tabs".
 */
const mainTabs = (page: Page) => page.getByRole("tablist", { name: "Tabs", exact: true })
const panelTabs = (page: Page) => page.getByRole("tablist", { name: "Panel tabs" })

/**
 * The names of the tabs, with the active one in brackets. Of a pinned main tab only the icon is
 * visible.
 */
const namesOf = (tabs: Locator): Promise<string[]> =>
  tabs.getByRole("tab").evaluateAll(all =>
    all.map(tab => {
      const name = tab.getAttribute("aria-label") ?? tab.textContent.trim()
      return tab.getAttribute("aria-selected") === "true" ? `[${name}]` : name
    }),
  )

/**
 * Without names it waits until the strip has no tabs, which also holds when the strip itself is
 * gone.
 */
const expectTabs = (tabs: Locator, ...names: string[]) =>
  expect.poll(() => namesOf(tabs)).toEqual(names)

const heading = (place: Locator, title: string) => place.getByRole("heading", { name: title })

/**
 * The app is passed as a function because `app` is still undefined when this line runs;
 * `beforeAll` sets it later.
 */
const showNotes = shareDevice(() => app)

const openNotes = async (first = "Alpha") => {
  const shared = await showNotes(notes, first)
  await heading(mainColumn(shared.page), first).waitFor()
  return shared
}

/**
 * Opens a linked note as the last, active tab of the main column. Shift opens it in the right
 * panel first, and the menu then moves it over, as a plain click would replace the note in an
 * unpinned tab. The link must be in the note shown now, and no other tab may match the title,
 * since the tab is looked up in both strips.
 */
const openInTab = async (page: Page, title: string) => {
  await mainColumn(page)
    .getByRole("link", { name: title })
    .click({ modifiers: ["Shift"] })
  await page.getByRole("tab", { name: title }).click({ button: "right" })
  await page.getByRole("menuitem", { name: "Move to the left" }).click()
}

/**
 * The small part of the page's store that a test below needs. Going through `constructor` gives an
 * empty collection of the right class without importing that class into the page.
 */
interface DebugStore {
  getState(): { objects: { constructor: { empty(): unknown } } }
  setState(change: object): void
}

/**
 * Leaves the mouse button pressed, so that a test can look at the page in the middle of a drag;
 * the caller has to release it with `page.mouse.up()`. The short first move gets the drag going
 * before the longer way to `to`, which is a point in the window and not relative to `from`.
 */
const drag = async (page: Page, from: Locator, to: { x: number; y: number }) => {
  const box = (await from.boundingBox())!
  await page.mouse.move(box.x + 20, box.y + 12)
  await page.mouse.down()
  await page.mouse.move(box.x + 40, box.y + 40, { steps: 3 })
  await page.mouse.move(to.x, to.y, { steps: 6 })
}

describe("tabs", () => {
  test("are there again after a reload, and the last one leaves the journal", async () => {
    const { page } = await openNotes()
    await openInTab(page, "Beta")
    await expectTabs(mainTabs(page), "Alpha", "[Beta]")
    const first = mainTabs(page).getByRole("tab", { name: "Alpha" })
    // A double click pins the tab.
    await first.dblclick()
    await heading(mainColumn(page), "Alpha").waitFor()
    // If the tab is pinned, the next page opens in a new one.
    await mainColumn(page).getByRole("link", { name: "Gamma" }).click()
    await expectTabs(mainTabs(page), "Alpha", "Beta", "[Gamma]")
    // A middle click closes an ordinary tab, as the loop below uses it, but must not close this
    // pinned one. The list after the reload still has Alpha.
    await first.click({ button: "middle" })
    await page.reload()
    await waitUntilSaved(page)
    await expectTabs(mainTabs(page), "Alpha", "Beta", "[Gamma]")

    await first.click({ button: "right" })
    const close = page.getByRole("menuitem", { name: "Unpin to close" })
    expect(await close.getAttribute("aria-disabled")).toBe("true")
    await page.getByRole("menuitem", { name: "Unpin tab" }).click()
    // Every tab is awaited until it is gone before the next click, because the others move when
    // one closes. After the third, the strip isn't empty but shows the journal.
    for (const title of titles) {
      await mainTabs(page).getByRole("tab", { name: title }).click({ button: "middle" })
      await mainTabs(page).getByRole("tab", { name: title }).waitFor({ state: "detached" })
    }
    await expectTabs(mainTabs(page), "[Journal]")
    expect(new URL(page.url()).hash).toBe("#/journal")
  })

  test("have no caret after keys that only change the tab, so that the next key does the same", async () => {
    const { page } = await openNotes()
    const write = (line: string) => page.locator(outline).getByText(line).click()
    // A click into each note gives it a caret before it is left, so there would be a place to
    // return to when its tab becomes active again.
    await write("First words")
    await openInTab(page, "Beta")
    await write("Second words")
    await openInTab(page, "Gamma")
    // The first "x" closes Gamma and makes Beta active. If Beta got its caret back at that moment,
    // the second "x" would be written into its text instead of closing the tab.
    await page.keyboard.press("x")
    await expectTabs(mainTabs(page), "Alpha", "[Beta]")
    await page.keyboard.press("x")
    await expectTabs(mainTabs(page), "[Alpha]")

    await openInTab(page, "Beta")
    // The contrast to the keys above: a tab chosen with the mouse does bring the caret back into
    // the text.
    await mainTabs(page).getByRole("tab", { name: "Alpha" }).click()
    await page.locator(`${outline} .ProseMirror-focused`).waitFor()
    await showPlace(page, "/journal")
    await mainTabs(page).getByRole("tab", { name: "Beta" }).focus()
    await page.keyboard.press("Enter")
    // Enter has made Beta active, the last of two tabs. The first arrow goes left to the journal,
    // the second goes on from the first tab around to the last, Beta. Both only work while the
    // focus stays on the tabs.
    for (const names of [
      ["[Journal]", "Beta"],
      ["Journal", "[Beta]"],
    ]) {
      await page.keyboard.press("ArrowLeft")
      await expectTabs(mainTabs(page), ...names)
    }
  })

  test("outlive a database that could not be read", async () => {
    const { page } = await openNotes()
    await mainTabs(page).getByRole("tab").dblclick()
    await mainColumn(page)
      .getByRole("link", { name: "Beta" })
      .click({ modifiers: ["Shift"] })
    await expectTabs(panelTabs(page), "[Beta]")
    // The state of a page that can't list the notes: those in the tabs are missing.
    await page.evaluate(() => {
      const { __outline } = globalThis as never as { __outline: DebugStore }
      const objects = __outline.getState().objects.constructor.empty()
      // With no objects and no trees, the note of each tab is unknown to the page. The heading
      // that disappears below shows that this state has arrived before the reload; the tabs must
      // not have been forgotten in the meantime.
      __outline.setState({ saveState: "memory", objects, trees: new Map() })
    })
    await heading(mainColumn(page), "Alpha").waitFor({ state: "detached" })
    await page.reload()
    await waitUntilSaved(page)
    await expectTabs(panelTabs(page), "[Beta]")
    expect(await namesOf(mainTabs(page))).toContain("Alpha")
  })

  test("follow notes that are merged elsewhere, and make room when one is deleted", async () => {
    const { page, ids } = await openNotes()
    await openInTab(page, "Beta")
    await openInTab(page, "Gamma")
    await mainTabs(page).getByRole("tab", { name: "Alpha" }).click()
    // Beta is now open on both sides, so the merge below has to be followed in the main strip and
    // in the panel.
    await mainColumn(page)
      .getByRole("link", { name: "Beta" })
      .click({ modifiers: ["Shift"] })
    await expectTabs(mainTabs(page), "[Alpha]", "Beta", "Gamma")

    const store = app.server.store!
    // Changes the server's rows directly, as if the change came from elsewhere. Without a target
    // the note is only purged; with one, a redirect from the old id is stored as well. Everything
    // happens in one transaction and with one new version.
    const remove = (id: string, target_id?: string) =>
      store.transaction(() => {
        const note = store.readRow("objects", id)!
        const { space_id, created_at } = note
        const version = store.nextVersion(String(space_id))
        store.writeRow("objects", { ...note, version, purged_at: created_at! })
        if (!target_id) return
        store.writeRow("object_redirects", { id, space_id: space_id!, target_id })
        // The target of the merge may also be new to the device.
        const target = store.readRow("objects", target_id) ?? { ...note, title: "Delta" }
        store.writeRow("objects", { ...target, id: target_id, version })
      })
    const delta = crypto.randomUUID()
    remove(ids.Alpha!, delta)
    await heading(mainColumn(page), "Delta").waitFor()
    await expectTabs(mainTabs(page), "[Delta]", "Beta", "Gamma")
    // In the panel Beta turns into Gamma. In the main strip Gamma already has a tab, so the two
    // become one instead of standing there twice.
    remove(ids.Beta!, ids.Gamma)
    await expectTabs(panelTabs(page), "[Gamma]")
    await expectTabs(mainTabs(page), "[Delta]", "Gamma")
    // A deleted note has no successor: its active tab shows the journal, and the other tab stays.
    // This relies on the row that the first merge wrote for `delta`.
    remove(delta)
    await expectTabs(mainTabs(page), "[Journal]", "Gamma")
  })

  test("are dragged within their strip and to the other side", async () => {
    const { page } = await openNotes()
    await openInTab(page, "Beta")
    await openInTab(page, "Gamma")
    await expectTabs(mainTabs(page), "Alpha", "Beta", "[Gamma]")
    const tab = (title: string) => mainTabs(page).getByRole("tab", { name: title })
    const place = (await tab("Alpha").boundingBox())!
    // The point lies 10 pixels inside the left edge of Alpha, so Gamma is dropped before it.
    await drag(page, tab("Gamma"), { x: place.x + 10, y: place.y + 10 })
    await page.mouse.up()
    await expectTabs(mainTabs(page), "[Gamma]", "Alpha", "Beta")

    const target = (await panel(page).boundingBox())!
    const overPanel = { x: target.x + 120, y: target.y + 300 }
    // Beta is dragged while Gamma is active. It leaves the main strip when dropped, and Gamma
    // stays active there.
    await drag(page, tab("Beta"), overPanel)
    await panel(page).getByText("Open Beta on the right").waitFor()
    await page.mouse.up()
    await expectTabs(panelTabs(page), "[Beta]")
    await expectTabs(mainTabs(page), "[Gamma]", "Alpha")

    // A pinned tab stays in its place, and its note is open on both sides.
    await tab("Alpha").dblclick()
    await drag(page, tab("Alpha"), overPanel)
    await page.mouse.up()
    await expectTabs(panelTabs(page), "Beta", "[Alpha]")
    await expectTabs(mainTabs(page), "Gamma", "[Alpha]")

    // Only notes can be dropped on the panel.
    await page.getByRole("link", { name: "Journal" }).click()
    await drag(page, tab("Journal"), overPanel)
    // Counted while the button is still held: the journal's tab must not even begin to be dragged.
    expect(await page.locator("[data-tab-ghost]").count()).toBe(0)
    await page.mouse.up()
    await expectTabs(panelTabs(page), "Beta", "[Alpha]")
  })
})

describe("the place where somebody reads", () => {
  const lines = Array.from({ length: 80 }, (_, n) => `Line ${n}${" and more".repeat((n * 7) % 60)}`)
  const long = [{ title: "Long", lines: [{ to: "Beta" }, ...lines] }, { title: "Beta" }]
  const scroller = (page: Page) => page.locator("main [data-scroll]")
  const offset = (page: Page) => scroller(page).evaluate(({ scrollTop }) => scrollTop)
  // Sets the offset again on each attempt. A page that isn't drawn in full limits it: asked for
  // 2000 where only 900 are possible, it reads back 900, and the next attempt follows until the
  // page is long enough.
  const scrollTo = (page: Page, top: number) =>
    expect
      .poll(() =>
        scroller(page).evaluate((element, value) => {
          element.scrollTop = value
          return element.scrollTop
        }, top),
      )
      .toBe(top)

  test("is there again in every tab, however late its page comes", async () => {
    const { device, ids } = await openWithNotes(app, "places", long)
    const path = `/o/${ids.Long}`
    const page = await openNote(device, ids.Long)
    await mainColumn(page).getByText("Line 9 ").waitFor()
    await page.setViewportSize({ width: 1280, height: 400 })
    const tab = (name: string) => mainTabs(page).getByRole("tab", { name })
    const isBackIn = async (name: string, top: number) => {
      await tab(name).click()
      await expect.poll(() => offset(page)).toBe(top)
    }
    const lastLine = mainColumn(page).locator("[data-block-id]").last()
    const blockId = await lastLine.getAttribute("data-block-id")
    await goTo(page, "/journal")
    await mainColumn(page).locator("[data-block-text]").last().click()
    // Twenty more lines make the journal long enough to be scrolled by 300 in the low window.
    for (let line = 0; line < 20; line++) await page.keyboard.press("Enter")
    await waitUntilSaved(page)
    await scrollTo(page, 300)
    // Pinned, so that the next place opens in a tab of its own. In the end three tabs have three
    // different offsets: 300 for the journal, 500 for the shortcuts and 100 for the long note.
    await tab("Journal").dblclick()
    await goTo(page, "/shortcuts")
    await heading(mainColumn(page), "Keyboard shortcuts").waitFor()
    await scrollTo(page, 500)
    await tab("Keyboard shortcuts").dblclick()

    // The block of a link is shown only once.
    await goTo(page, `${path}/b/${blockId}`)
    // The linked block is the last of the note, hence far down. Scrolling away to 100 afterwards
    // makes the two places distinguishable: coming back must lead to 100 and not to the block
    // again.
    await expect.poll(() => offset(page)).toBeGreaterThan(2000)
    await scrollTo(page, 100)
    await isBackIn("Long", 100)
    await isBackIn("Journal", 300)
    await tab("Long").click()
    // The block is no longer in the address either, so a reload doesn't jump to it.
    await expect.poll(() => new URL(page.url()).hash).toBe(`#${path}`)
    await expect.poll(() => offset(page)).toBe(100)

    await page.reload()
    await waitUntilSaved(page)
    await expect.poll(() => offset(page)).toBe(100)
    await isBackIn("Journal", 300)
    await isBackIn("Keyboard shortcuts", 500)
  })

  test("stays at its height when full screen makes the lines longer", async () => {
    const { page } = await showNotes(long)
    await mainColumn(page).getByText("Line 9 ").waitFor()
    await mainColumn(page)
      .getByRole("link", { name: "Beta" })
      .click({ modifiers: ["Shift"] })
    await expectTabs(panelTabs(page), "[Beta]")
    await scrollTo(page, 2000)
    const rows = mainColumn(page).locator("[data-block-row]")
    const tops = () =>
      rows.evaluateAll(all => all.map(row => Math.round(row.getBoundingClientRect().top)))
    // Switches full screen on and off and compares the top of one row before and after each
    // change. Each button disappears once its mode has changed, which is why its absence is
    // awaited before measuring. The tops are rounded, so a difference of one pixel is accepted.
    const staysThroughZen = async (index: number) => {
      const before = (await tops())[index]!
      for (const name of ["Zen mode", "Leave full screen"]) {
        await mainColumn(page).getByRole("button", { name }).click()
        await mainColumn(page).getByRole("button", { name }).waitFor({ state: "detached" })
        expect(Math.abs((await tops())[index]! - before)).toBeLessThan(2)
      }
    }
    const { y } = (await scroller(page).boundingBox())!
    // The first row that begins at or below the upper edge of the scrolled area; a row cut off by
    // that edge is passed over.
    const first = (await tops()).findIndex(top => top >= y)
    await staysThroughZen(first)
    await rows
      .nth(first + 2)
      .locator("[data-block-text]")
      .click({ position: { x: 20, y: 8 } })
    // With the caret in a row further down, it is this row that has to keep its height on the
    // screen.
    await staysThroughZen(first + 2)
  })
})

describe("a link to a note", () => {
  test("opens it where the keys say", async () => {
    const { device, page } = await openNotes()
    const link = (place: Locator, title: string) => place.getByRole("link", { name: title })
    // The wait begins before the click and is awaited after it; otherwise the new page could open
    // before anybody listens.
    const opened = device.waitForEvent("page")
    await link(mainColumn(page), "Beta").click({ modifiers: ["Control"] })
    const other = await opened
    await heading(mainColumn(other), "Beta").waitFor()
    await other.close()
    await expectTabs(mainTabs(page), "[Alpha]")

    await link(mainColumn(page), "Beta").click({ modifiers: ["Shift"] })
    await expectTabs(panelTabs(page), "[Beta]")
    // A plain click stays on its side: in the panel it replaces Beta with Gamma, and the main
    // column keeps Alpha.
    await link(panel(page), "Gamma").click()
    await expectTabs(panelTabs(page), "[Gamma]")
    await expectTabs(mainTabs(page), "[Alpha]")

    await link(mainColumn(page), "Beta").click()
    await expectTabs(mainTabs(page), "[Beta]")
  })

  test("opens a tab in the background where the browser has none", async () => {
    const { device, page } = await openNotes()
    // This global makes the page behave as in the desktop application, where Control opens a tab
    // of the app and no further browser page.
    await page.evaluate("globalThis.morviDesktop = {}")
    const pages = device.pages()
    await mainColumn(page)
      .getByRole("link", { name: "Beta" })
      .click({ modifiers: ["Control"] })
    await expectTabs(mainTabs(page), "[Alpha]", "Beta")
    expect(device.pages()).toEqual(pages)
    await page.evaluate("delete globalThis.morviDesktop")
  })

  test("leaves the note before it on the screen, frozen, until it is loaded", async () => {
    const { page, ids } = await openNotes()
    await page.evaluate(() => {
      const seen: string[] = []
      Object.assign(globalThis, { seen })
      // Looks at the page after every batch of changes. It notes the title of the old page while
      // that is marked as stale and inert, and "nothing" whenever the column has no heading at
      // all. Attributes are observed too, since both marks are attributes.
      new MutationObserver(() => {
        const stale = document.querySelector<HTMLElement>("[data-stale]")
        if (stale?.inert) seen.push(stale.querySelector("h1")?.textContent ?? "")
        if (!document.querySelector("main h1")) seen.push("nothing")
      }).observe(document.querySelector("main")!, {
        subtree: true,
        childList: true,
        attributes: true,
      })
    })
    await goTo(page, `/o/${ids.Beta}`)
    await heading(mainColumn(page), "Beta").waitFor()
    const seen = await page.evaluate(() => (globalThis as never as { seen: string[] }).seen)
    // Exactly one value proves two things: the frozen Alpha was seen at least once, and there was
    // no moment without a heading.
    expect(new Set(seen)).toEqual(new Set(["Alpha"]))
    expect(await page.locator("[data-stale]").count()).toBe(0)
  })
})

test("a page keeps its width until the next one is drawn", async () => {
  const { page, ids } = await openNotes()
  for (const place of ["/notes", "/graph"]) {
    await goTo(page, place)
    await page
      .locator(`main ${place === "/notes" ? "table" : "canvas"}`)
      .first()
      .waitFor()
    await page.evaluate(() => {
      // Each round fills a set of its own. The loop of the round before may still be running, but
      // it adds only to its old set.
      const film = new Set<string>()
      Object.assign(globalThis, { film })
      const take = () => {
        const column = document.querySelector<HTMLElement>("[data-scroll] > div")!
        const screen = column.querySelector("table, canvas") ? "before" : "note"
        film.add(`${screen} ${column.offsetWidth}`)
        requestAnimationFrame(take)
      }
      take()
    })
    await goTo(page, `/o/${ids.Beta}`)
    await heading(mainColumn(page), "Beta").waitFor()
    // Gives a late change of the width time to appear as a further frame.
    await page.waitForTimeout(300)
    const film = await page.evaluate(() => [...(globalThis as never as { film: string[] }).film])
    // The set keeps each pair of screen and width once, so two entries mean one width per screen.
    // If the old page took the new width too early, the film would hold, say, "before 1200",
    // "before 700" and "note 700", and the list would have "before" twice.
    expect(film.map(frame => frame.split(" ")[0]).sort()).toEqual(["before", "note"])
  }
})

test("an address leads to where its note or block is now", async () => {
  // Beta is opened first so that the block whose id is read belongs to Beta. The addresses below
  // name Alpha instead, and the block decides: both `b` and `z` lead to Beta. An unknown block
  // leads to the note alone, an unknown note to the journal.
  const { page, ids } = await openNotes("Beta")
  const blockId = await page.locator("main [data-block-id]").first().getAttribute("data-block-id")
  const lead = async (from: string, to: string) => {
    await goTo(page, from)
    await expect.poll(() => new URL(page.url()).hash).toBe(`#${to}`)
  }
  const { Alpha, Beta } = ids
  await lead(`/o/${Alpha}/b/${blockId}`, `/o/${Beta}/b/${blockId}`)
  await lead(`/o/${Alpha}/z/${blockId}`, `/o/${Beta}/z/${blockId}`)
  await lead(`/o/${Alpha}/z/gone`, `/o/${Alpha}`)
  await heading(mainColumn(page), "Alpha").waitFor()
  await lead("/o/gone", "/journal")
})

test("a menu that was used with a mouse leaves neither a ring nor a hint at its button", async () => {
  const { page } = await openNotes()
  const button = page.getByRole("button", { name: "More", exact: true })
  const ring = page.locator("button:focus-visible")
  for (const close of [() => page.mouse.click(600, 500), () => page.keyboard.press("Escape")]) {
    await button.click()
    await page.getByRole("menu").waitFor()
    await close()
    await page.getByRole("menu").waitFor({ state: "detached" })
    expect([await ring.count(), await page.getByRole("tooltip").count()]).toEqual([0, 0])
  }
  // The counterpart: after the same menu was opened with a key, the ring has to be there. It also
  // shows that the selector for the ring can match at all.
  await button.press("Enter")
  await page.keyboard.press("Escape")
  await ring.waitFor()
})

test("the sidebar has recent notes in sight below five favorites", async () => {
  const five = ["One", "Two", "Three", "Four", "Five"].map(title => ({ title }))
  const window = { viewport: { width: 1440, height: 900 } }
  const { device, ids } = await openWithNotes(app, "favorites", five, window)
  const { store } = app.server
  // Stores the five ids as a setting on the server before the note is opened, so the favorites are
  // there without clicking through five notes.
  store!.transaction(() => {
    const { space_id = "" } = store!.readRow("objects", ids.One!)!
    const value = JSON.stringify(Object.values(ids))
    const version = store!.nextVersion(String(space_id))
    const setting = { id: crypto.randomUUID(), space_id, key: "favorites", item: "", value }
    store!.writeRow("space_settings", { ...setting, version })
  })
  const page = await openNote(device, ids.One)
  await page
    .getByRole("navigation", { name: "Favorites" })
    .getByRole("link", { name: "Two" })
    .click()
  await page.locator("[data-whats-new]").waitFor()
  const recent = page.getByRole("navigation", { name: "Recent" }).getByRole("link")
  await expect.poll(() => recent.count()).toBe(2)
  // A link that is covered or scrolled out of its container still counts as visible for the
  // locator. Here the page is asked which element lies 20 pixels inside the link at half its
  // height; it may also be a child of the link.
  const isInSight = (link: Element) => {
    const { left, top, bottom } = link.getBoundingClientRect()
    return link.contains(document.elementFromPoint(left + 20, (top + bottom) / 2))
  }
  await expect.poll(() => recent.last().evaluate(isInSight)).toBe(true)
})

test("a native shell has bars of its own in place of the application's", async () => {
  const { page } = await openNotes()
  const bars = page.locator("[data-app-hide]:visible")
  // Without this check, the zero below would also be reached if the selector matched nothing from
  // the start.
  expect(await bars.count()).toBeGreaterThan(0)
  await page.evaluate(() => {
    document.documentElement.dataset.morviApp = "android"
  })
  expect(await bars.count()).toBe(0)
  await page.evaluate("delete document.documentElement.dataset.morviApp")
})

describe("keys", () => {
  test("go places, and act on the note and its tab", async () => {
    const { page } = await openNotes()
    const errors = collectErrors(page)
    /** Without the pause the letter would be part of a word. */
    const command = async (key: string) => {
      await page.waitForTimeout(450)
      await page.keyboard.press(key)
    }
    await command("s")
    await page.getByRole("button", { name: "Remove from favorites" }).waitFor()
    // The second key of a sequence doesn't run a command of its own.
    await command("g")
    // Had this "s" also run as a command, it would have removed the favorite set above; after
    // going back, the button must still offer to remove it.
    await page.keyboard.press("s")
    await heading(mainColumn(page), "Keyboard shortcuts").waitFor()
    await page.goBack()
    await page.getByRole("button", { name: "Remove from favorites" }).waitFor()

    await command("Shift+P")
    // "x" closes a tab, but this one was pinned by the key before, so only a message appears.
    await command("x")
    await page.getByText("This tab is pinned.").waitFor()
    await command("]")
    await panel(page).waitFor()
    await command("]")
    await panel(page).waitFor({ state: "detached" })
    await command("[")
    await page.locator('[data-slot="sidebar"][data-state="collapsed"]').waitFor()
    await command("[")
    await page.locator('[data-slot="sidebar"][data-state="expanded"]').waitFor()
    expect(errors).toEqual([])
  })

  test("are text again after a switch of the frame was pressed", async () => {
    const { page } = await openNotes()
    const line = mainColumn(page).locator("[data-block-text]").first()
    await line.click()
    await page.keyboard.press("End")
    const switches = [
      "Full width",
      "Recent section",
      "Open the right panel",
      "Close the right panel",
    ]
    for (const name of switches) {
      await page.getByRole("button", { name }).first().click()
      await page.keyboard.type("s")
    }
    // One "s" for each of the four switches, all at the end of the line: the focus came back each
    // time, with the caret where it was.
    expect(await line.innerText()).toMatch(/ssss$/)
    // The button that closes the panel is inside of it. In a narrow window the panel also covers
    // the text.
    for (const width of [1280, 700]) {
      await page.setViewportSize({ width, height: 800 })
      // With a short delay between pressing and releasing, as with a real mouse.
      await page.getByRole("button", { name: "Open the right panel" }).click({ delay: 80 })
      await panel(page).getByRole("button", { name: "Close the right panel" }).click({ delay: 80 })
      await expect.poll(() => page.locator(":focus").count()).toBe(1)
      await page.keyboard.type("x")
    }
    expect(await line.innerText()).toMatch(/ssssxx$/)
  })

  test("are text again after a menu was used", async () => {
    const { page } = await openNotes()
    const line = mainColumn(page).locator("[data-block-text]").first()
    await line.click()
    await page.keyboard.press("End")
    await page.getByRole("button", { name: "More", exact: true }).click()
    await page.getByRole("menuitem", { name: "Copy link" }).click()
    // The focus returns only after the menu has closed. A letter typed earlier could go to the
    // menu, so each step waits for the line before it types.
    await line.locator(":focus").waitFor()
    await page.keyboard.type("s")
    await page.getByRole("button", { name: "Notifications" }).click()
    await page.getByRole("dialog", { name: "Notifications" }).waitFor()
    await page.keyboard.press("Escape")
    await line.locator(":focus").waitFor()
    await page.keyboard.type("a")
    await page.getByRole("button", { name: "Notifications" }).click()
    await page.getByRole("dialog", { name: "Notifications" }).waitFor()
    await page.getByRole("button", { name: "Notifications" }).click()
    await line.locator(":focus").waitFor()
    await mainTabs(page).getByRole("tab").click({ button: "right" })
    await page.getByRole("menuitem", { name: "Pin tab" }).click()
    await line.locator(":focus").waitFor()
    await page.keyboard.type("b")
    expect(await line.innerText()).toMatch(/sab$/)
  })

  test("are text again after a popup, which leaves the page where it is", async () => {
    const lines = Array.from({ length: 80 }, (_, index) => `Line ${index}`)
    const { page } = await showNotes([{ title: "Long", lines }])
    // A long note shows its first lines before the others.
    const last = mainColumn(page).locator("[data-block-text]").filter({ hasText: "Line 79" })
    await last.click()
    await page.keyboard.press("End")
    // Hovering scrolls up to the heading, away from the last line, which holds the caret.
    await heading(mainColumn(page), "Long").hover()
    await page.getByRole("button", { name: "Add icon" }).click()
    const search = page.getByRole("searchbox", { name: "Search emoji" })
    await search.fill("apple")
    const apple = page.getByRole("gridcell", { name: "red apple" })
    await apple.waitFor()
    // This one only ends a word of an input method, and chooses nothing.
    await search.dispatchEvent("keydown", { key: "Enter", isComposing: true })
    await apple.click()
    await last.locator(":focus").waitFor({ state: "attached" })
    const icon = (await page.getByRole("button", { name: "Choose an icon" }).boundingBox())!
    expect(icon.y).toBeGreaterThan(0)
    await page.keyboard.type("s")
    expect(await last.innerText()).toBe("Line 79s")
  })

  test("press no button that a dialog has left the focus on, when nothing had it before", async () => {
    const { page, ids } = await openNotes()
    await page.route(/\/SearchDialog-[^/]+\.js$/, async route => {
      await new Promise(resolve => setTimeout(resolve, 1000))
      await route.continue()
    })
    await reloadReady(page)
    await page.keyboard.press("Control+k")
    const search = page.getByRole("dialog").getByRole("combobox")
    await search.waitFor()
    await page.keyboard.press("Escape")
    await search.waitFor({ state: "detached" })
    // Matches only if no element inside the body has the focus, so a following Enter has no button
    // to press.
    await page.locator("body:not(:has(:focus))").waitFor()

    await page.reload()
    await waitUntilSaved(page)
    await page.keyboard.press("Control+k")
    await page.keyboard.type("gamma")
    // Pressed before the search is there.
    await page.keyboard.press("Enter")
    await page.waitForURL(`**/o/${ids.Gamma}`)
  })

  test("are text for what they have opened, while its code still loads", async () => {
    const { page } = await openNotes()
    // For each file of code there is a promise that holds back its request and a function that
    // lets it go. The executor of a promise runs at once, so `load` is already the real function
    // when it is returned.
    const slow = ["NewNoteForm", "FindBar", "SearchDialog"].map(file => {
      let load = () => {}
      const isLoaded = new Promise<void>(resolve => {
        load = resolve
      })
      return { file, isLoaded, load }
    })
    for (const { file, isLoaded } of slow) {
      await page.route(new RegExp(`/${file}-[^/]+\\.js$`), async route => {
        await isLoaded
        await route.continue()
      })
    }
    await reloadReady(page)
    await waitUntilSaved(page)
    const line = mainColumn(page).locator("[data-block-text]").first()
    // The order has to fit the list above: "n" needs the form, Control+f the find bar, Control+k
    // the palette. "gamma" is typed before `load` is called, so the letters must be kept and
    // handed to the field when it appears.
    for (const [index, key] of ["n", "Control+f", "Control+k"].entries()) {
      // The palette is opened while writing.
      if (key === "Control+k") await line.click()
      await page.keyboard.press(key)
      // If the palette is closed before it has loaded, the next press opens it.
      if (key === "Control+k") {
        await page.keyboard.press("Escape")
        await page.keyboard.press(key)
      }
      await page.keyboard.type("gamma")
      slow[index]!.load()
      await expect.poll(() => page.locator("input:focus").inputValue()).toBe("gamma")
      if (key !== "Control+k") await page.keyboard.press("Escape")
    }
    // Opened again at once, the search field is empty.
    for (const key of ["Escape", "Control+k", "b"]) await page.keyboard.press(key)
    await expect.poll(() => page.getByRole("combobox").inputValue()).toBe("b")
    await page.keyboard.press("Escape")
    await line.locator(":focus").waitFor()
    // The caret is in its old place.
    await page.keyboard.type("!")
    // Only the "!" has been added, so none of the letters typed for the palette ended up in the
    // note.
    expect(await line.innerText()).toBe("First words!")
  })

  test("that overtake the page to which somebody goes back open their dialog there", async () => {
    const { page } = await openNotes()
    const place = () => page.evaluate("location.hash")
    const before = await place()
    await goTo(page, "/shortcuts")
    await page.locator("[data-shortcuts]").waitFor()
    // The key and the step back happen in one go inside the page, so the key is handled before the
    // page has changed. Two separate calls from the test would leave time between them.
    await page.evaluate(() => {
      const key = new KeyboardEvent("keydown", { key: "t", code: "KeyT", bubbles: true })
      document.body.dispatchEvent(key)
      history.back()
    })
    await expect.poll(place).toBe(before)
    await page.getByRole("dialog").waitFor()
    // After half a second there must still be exactly one dialog: the change of the page has
    // neither closed it nor opened a second.
    await page.waitForTimeout(500)
    expect(await page.getByRole("dialog").count()).toBe(1)
    await page.keyboard.press("Escape")
  })

  test("belong to the side that was pressed last, not to a link that was followed", async () => {
    const { page } = await openNotes()
    await mainColumn(page)
      .getByRole("link", { name: "Beta" })
      .click({ modifiers: ["Shift"] })
    await expectTabs(panelTabs(page), "[Beta]")
    // This press in the panel makes it the side for keys, so "x" closes Beta there and Alpha stays
    // open in the main column.
    await panel(page).locator(".row-bullet").first().click()
    await page.keyboard.press("x")
    await expectTabs(panelTabs(page))
    await expectTabs(mainTabs(page), "[Alpha]")
  })

  test("change nothing that the panel covers in a narrow window", async () => {
    const { page } = await openNotes()
    await page.setViewportSize({ width: 700, height: 800 })
    await mainColumn(page).locator("[data-block-text]").first().click()
    // Leaves the text first, since "]" would otherwise be typed into the note.
    await page.keyboard.press("Escape")
    await page.keyboard.press("]")
    await panel(page).waitFor()
    // Neither key may reach the note behind the panel, and Tab must not move the focus there. Once
    // the panel is closed, the first line is still present.
    for (const key of ["d", "x"]) await page.keyboard.press(key)
    for (let tabs = 0; tabs < 8; tabs++) await page.keyboard.press("Tab")
    expect(await mainColumn(page).locator(":focus").count()).toBe(0)
    await page.keyboard.press("]")
    await panel(page).waitFor({ state: "detached" })
    await mainColumn(page).getByText("First words").waitFor()
  })

  test("belong to the browser where there is no note to find in or to print", async () => {
    const { page } = await openNotes()
    await goTo(page, "/shortcuts")
    await page.getByRole("heading", { name: "Keyboard shortcuts" }).first().waitFor()
    const isTaken = (key: string) =>
      page.evaluate(
        ([code, name]) => {
          const init = { key: name, code, ctrlKey: true, bubbles: true, cancelable: true }
          // `dispatchEvent` returns false when a handler has prevented the default, so the
          // negation says whether the application took the key. This needs `cancelable`.
          return !document.body.dispatchEvent(new KeyboardEvent("keydown", init))
        },
        [`Key${key.toUpperCase()}`, key] as const,
      )
    expect(await isTaken("f")).toBe(false)
    expect(await isTaken("p")).toBe(false)
    // A habit of many who write, which would open the browser's dialog for files.
    expect(await isTaken("s")).toBe(true)
  })
})

describe("everything has a name and can be read", () => {
  /** Serious problems of accessibility that can be found automatically, with their elements. */
  const findSerious = async (page: Page): Promise<string[]> => {
    // Waits for animations to end, since the colours are measured.
    await page.waitForFunction(() =>
      document
        .getAnimations()
        .every(
          ({ timeline, effect, playState }) =>
            timeline !== document.timeline ||
            playState !== "running" ||
            effect?.getComputedTiming().endTime === Number.POSITIVE_INFINITY,
        ),
    )
    return accessProblems(page)
  }

  test.each(["light", "dark"])("in %s colours", async mode => {
    const { page } = await openNotes()
    // The reload is needed for the stored colours to take effect from the start of the page.
    await page.evaluate(value => localStorage.setItem("plenk-os:theme", value), mode)
    await reloadReady(page)
    await page.keyboard.press("s")
    await mainColumn(page)
      .getByRole("link", { name: "Beta" })
      .click({ modifiers: ["Shift"] })
    await expectTabs(panelTabs(page), "[Beta]")
    expect(await findSerious(page)).toEqual([])
    // Each popup is examined while it is open, then closed so that the next button can be reached.
    for (const name of ["More", "Notifications", "Synced"]) {
      await page.getByRole("button", { name, exact: true }).first().click()
      expect(await findSerious(page)).toEqual([])
      await page.keyboard.press("Escape")
    }
    await page.keyboard.press("Shift+Slash")
    await heading(mainColumn(page), "Keyboard shortcuts").waitFor()
    expect(await findSerious(page)).toEqual([])
  })

  test("on a phone", async () => {
    const phone = { viewport: { width: 390, height: 844 }, hasTouch: true, isMobile: true }
    const { device, ids } = await openWithNotes(app, "phone", notes, phone)
    const page = await openNote(device, ids.Alpha)
    await waitUntilSaved(page)
    expect(await findSerious(page)).toEqual([])
    await page.getByRole("button", { name: /^Show the sidebar/ }).click()
    // On a narrow screen with touch the sidebar is a dialog over the page, and following a link in
    // it closes it again.
    const sidebar = page.getByRole("dialog", { name: "Sidebar" })
    await sidebar.waitFor()
    expect(await findSerious(page)).toEqual([])
    await sidebar.getByRole("link", { name: "Journal" }).click()
    await sidebar.waitFor({ state: "detached" })

    await page.goBack()
    await page.getByRole("button", { name: "Open the right panel" }).click()
    expect(await findSerious(page)).toEqual([])
  })
})
