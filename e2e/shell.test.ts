/*
 * Runs the app inside simulated phone and desktop shells and checks both directions of their talk:
 * the calls a shell makes into the page, and the messages the page sends back. Accounts are seeded
 * with the same two notes by `openAnew`, so tests can run at once without touching each other's
 * data. Within a group, `shareShell` hands one page from test to test; these run in sequence, and
 * each finds the changes that the earlier ones left. The last tests check that frames, pasted
 * content and plain browsers don't get the powers of a shell.
 */
import type { Page } from "playwright-core"
import { afterAll, beforeAll, describe, type TestContext, test } from "vitest"
import { openDesktopShell, openPhoneShell, type PhoneSystem } from "../harness/shell/testShell.ts"
import type { OutlineState } from "../src/model/store/outlineState.ts"
import type { NativeMenuItem } from "../src/shared/lib/shellMessages.ts"
import {
  collectErrors,
  openApp,
  openNote,
  outline,
  type TestApp,
  waitUntilSaved,
} from "./browser.ts"
import { openWithNotes, type SeededNote } from "./seedNotes.ts"

let app: TestApp
/** The header of pages that the server refuses as outdated. */
const oldPage = "x-old-page"

beforeAll(async () => {
  app = await openApp({
    // Requests without the header go on to the server. A test adds it to its own device, so the
    // others on the same app aren't refused.
    intercept: async ({ headers }, next) => {
      if (!headers[oldPage]) return next()
      return { status: 426, headers: { "Content-Type": "application/json" }, body: "{}" }
    },
  })
})
afterAll(() => app.close())

/**
 * The class of Beta, which the calls report as the kind "concept".
 */
const conceptClass = "bf4915cd-7ef1-486a-871b-9676afae9082"

/**
 * Many expectations rest on these texts. The link is drawn with the title of its note, so the
 * lines of Alpha read "one apple", "two pears", "Beta", which makes five words.
 */
const notes: readonly SeededNote[] = [
  { title: "Alpha", lines: ["one apple", "two pears", { to: "Beta" }] },
  { title: "Beta", classId: conceptClass, lines: ["a pear tree"] },
]

/** Otherwise a device could be closed after another test that runs at the same time. */
const stayOpen = { isShared: true }
/**
 * `tap` needs a context with touch, so the phone tests can't do without `hasTouch`.
 */
const phone = { viewport: { width: 412, height: 892 }, hasTouch: true, ...stayOpen }

/**
 * Counted across all groups, so no number comes twice: "wrong-0" may be followed by "android-1".
 */
let accounts = 0

/** On a new account, as an earlier try of the test may have changed the notes of the last one. */
const openAnew = async (group: string, options: typeof stayOpen) => {
  // Looking up a role by name accepts a part of it, so a test can find the account menu by the
  // group name without knowing the number.
  const name = `${group}-${accounts++}`
  return { name, ...(await openWithNotes(app, name, notes, options)) }
}

/**
 * Opens a phone shell at a note and returns only when the mark of the first sync is gone and a
 * line is drawn, so that tests don't act on a half-filled page. `route` is the title of a seeded
 * note, from which the address is made.
 */
const openNotes = async (group: string, system: PhoneSystem = "android", route = "Alpha") => {
  const { name, device, ids } = await openAnew(group, phone)
  const shell = await openPhoneShell(device, `/app/?debug#/o/${ids[route]}`, { system })
  const errors = collectErrors(shell.page)
  await shell.page.locator("[data-first-sync]").waitFor({ state: "detached" })
  await shell.page.locator(`${outline} [data-block-text]`).first().waitFor()
  return { name, shell, page: shell.page, ids: ids as { Alpha: string; Beta: string }, errors }
}

/**
 * For tests that run one after the other: the function shows Alpha in a shell that they share. After a
 * failed test, the next one gets a new shell.
 */
const shareShell = (group: string, system?: PhoneSystem) => {
  // Empty before the first test and again after a failed one, which makes the next call open a new
  // account and shell.
  let shared: Awaited<ReturnType<typeof openNotes>> | undefined
  return async ({ onTestFailed }: Pick<TestContext, "onTestFailed">) => {
    // Registered before the shell is opened or reused, so a failure at any later step of the test
    // counts.
    onTestFailed(() => {
      shared = undefined
    })
    if (shared) {
      // The test before may have ended on another page. Waiting for the link to Beta shows that
      // Alpha is drawn, since Beta has no such line. So a test that isn't the last of its group
      // must leave that link in place.
      await shared.shell.call("open", { route: `/o/${shared.ids.Alpha}` })
      await shared.page.locator(`${outline} [data-wiki-link]`).getByText("Beta").waitFor()
    } else {
      shared = await openNotes(group, system)
    }
    return shared
  }
}

/** The lines of the note in the main pane. */
const linesOf = (page: Page) => page.locator(`${outline} [data-block-text]`).allInnerTexts()

/**
 * The app keeps its route in the fragment: `/app/?debug#/journal` gives `/journal`.
 */
const pathOf = (page: Page) => new URL(page.url()).hash.slice(1)

/**
 * The date at UTC+8, whatever the zone of the machine. At 17:00 UTC on 1 May, adding eight hours
 * gives 01:00 on 2 May, so the result ends in 05-02. Near midnight a local date would differ from
 * the one that the app reports.
 */
const today = () => new Date(Date.now() + 8 * 3_600_000).toISOString().slice(0, 10)

/**
 * `hasText` also matches a block that contains the one with the text. Inner elements come after
 * outer ones in the document, so the last match is the innermost. If several lines have the text,
 * the lowest one counts.
 */
const blockIdOf = async (page: Page, text: string): Promise<string> =>
  (await page
    .locator(`${outline} [data-block-id]`, { hasText: text })
    .last()
    .getAttribute("data-block-id"))!

/**
 * `tap` lifts the finger at once, so the touch is sent through the DevTools protocol instead. The
 * finger stays down until the page marks the block as held, which doesn't depend on how long the
 * page takes to notice.
 */
const holdFinger = async (page: Page, text: string): Promise<void> => {
  const { x, y } = (await page.getByText(text, { exact: true }).boundingBox())!
  const devtools = await page.context().newCDPSession(page)
  // A little inside the box, as its very corner could miss the text.
  const touchPoints = [{ x: x + 8, y: y + 8 }]
  await devtools.send("Input.dispatchTouchEvent", { type: "touchStart", touchPoints })
  await page.locator("[data-block-hold]").waitFor({ state: "attached" })
  // The protocol wants no points with `touchEnd`; the empty list lifts the finger.
  await devtools.send("Input.dispatchTouchEvent", { type: "touchEnd", touchPoints: [] })
}

const toast = (page: Page, text: string) => page.getByText(text, { exact: true }).waitFor()

interface Summary {
  readonly id: string
  readonly title: string
  readonly kind: string
}

/**
 * `total` counts all matches, also those beyond the limit: with a limit of 0 the test for lists
 * gets a total of 1 and no rows.
 */
type Rows = { readonly total: number; readonly rows: readonly Summary[] }

const titles = (rows: readonly { readonly title: string }[]) => rows.map(({ title }) => title)

// Devices take a while to open. So several run at once, the longest first, and some tests share one.

/** All calls except the last, which signs out. */
const callNames =
  `me notes favorites recent tags types wengu widgetHeat search calendar week isFavorite
  toggleFavorite open openDay capture createOptions createNote taskPreview createTask pageInfo
  pageConflicts pageMarkdown pageLayout pageIcon pageAddCover pageRemoveCover pageTemplate pageMerge
  pageTidy pageHistory pagePart pageTrash notice setTheme saveNow reveal keyboard formatAction
  blockMenuAction blockMenuClosed setReadingMode`.split(/\s+/)

/**
 * Argument names that are all set to the same wrong value in one object. An argument that isn't
 * listed here isn't tried by the test below.
 */
const fields =
  `id text title query route date from to kind classId tagId sort offset limit mode scope
  layout part blockId action value pane on`.split(/\s+/)

/**
 * Playwright hands these to the page with their types, so NaN arrives as NaN, which JSON would
 * turn into null.
 */
const wrongValues: readonly unknown[] = [null, [], { a: 1 }, Number.NaN, -1, "../../x", "\u0000"]

/**
 * Reads the store of the page rather than what is drawn, so objects that no list shows are
 * included.
 */
const objectTitles = (page: Page) =>
  page.evaluate(() => {
    const { __outline } = globalThis as never as { __outline: { getState(): OutlineState } }
    return [...__outline.getState().objects.values()].map(({ title }) => title).sort()
  })

test.concurrent("nothing that a shell should never say harms the page", async ({ expect }) => {
  const { shell, page, ids } = await openNotes("wrong")
  const faults: string[] = []
  // A call may be rejected, and that is caught where it is made. This collects what is thrown
  // outside of any call, which has to stay empty to the end.
  page.on("pageerror", error => faults.push(String(error.stack)))
  const before = await objectTitles(page)
  // Turns a rejection into its text, so that the wording of the refusal can be compared.
  const fails = (name: unknown) => shell.call(name as string).catch(String)
  // Plain objects inherit "constructor" and "__proto__", so a lookup that doesn't ask for own keys
  // would find something under these names.
  for (const name of ["", "none", "constructor", "__proto__"]) {
    expect(await fails(name)).toContain(`没有这个传话：${name}`)
  }
  expect(await fails({ name: "me" })).toContain("没有这个传话")

  // Passes wrong values for all arguments. The answers of the last calls aren't awaited.
  await page.evaluate(
    async ({ names, fields, values, id }) => {
      const { morviShell } = globalThis as never as {
        morviShell: { call(name: string, args?: unknown): Promise<unknown> }
      }
      // Rejections are swallowed, since only their effect on the page matters here. Awaiting each
      // call keeps the order fixed, so one has ended before the next begins.
      const settle = (name: string, args?: unknown) => morviShell.call(name, args).catch(() => {})
      for (const name of names) await settle(name)
      for (const value of values) {
        const args = Object.fromEntries(fields.map(field => [field, value]))
        for (const name of names) {
          // First the bare value in place of the arguments, then an object in which every field
          // has it. Both forms are tried, as a call could fail on either.
          await settle(name, value)
          // Skipped, since these would create a task or a line with that text.
          const writes = typeof value !== "object" && /^(create|capture)/.test(name)
          // `typeof` is "object" for null, the list and the object, so the creating calls do get
          // arguments made of these. Those with NaN, -1 and the two strings are withheld from
          // them.
          if (!writes) await settle(name, args)
        }
      }
      // Forty is even, so if each toggle counts, Beta ends as it began, which the poll below
      // expects. A single lost one would leave 39 and make it a favorite.
      for (let i = 0; i < 40; i++) void settle("toggleFavorite", { id })
    },
    { names: callNames, fields, values: wrongValues, id: ids.Beta },
  )
  await expect.poll(() => shell.call("isFavorite", { id: ids.Beta })).toBe(false)
  const added = (await objectTitles(page)).filter(title => !before.includes(title))
  // Only a note with today's date as its title may have been added. Any other new title means that
  // a wrong value has created something.
  expect(added.filter(title => title !== today())).toEqual([])

  // 11 characters, 20,000 times, make 220,000. The text ends in a space, which the comparison at
  // the end of the test cuts off.
  const huge = "long words ".repeat(20_000)
  for (const name of ["search", "taskPreview", "createOptions", "notice", "week", "open"]) {
    await shell.call(name, { text: huge, query: huge, title: huge, date: huge, route: `/${huge}` })
  }
  const { objectId } = await shell.call<{ objectId: string }>("capture", { text: huge })
  // The loop has just called `open` with a route that leads nowhere. Going back to Alpha and
  // typing there shows that the page still works after all of this.
  await shell.call("open", { route: `/o/${ids.Alpha}` })
  await page.locator(`${outline} [data-block-text]`).first().tap()
  await page.keyboard.press("End")
  await page.keyboard.type(" and more")
  await expect.poll(async () => (await linesOf(page))[0]).toBe("one apple and more")
  await waitUntilSaved(page)
  expect(await shell.call("pageMarkdown", { id: objectId })).toContain(huge.trimEnd())
  expect(faults).toEqual([])
})

// The two systems run side by side on accounts of their own, while the tests within each are
// sequential, because they share a page and build on its state.
describe.concurrent.each<PhoneSystem>(["android", "ios"])("the shell for %s", system => {
  const openShared = shareShell(system, system)

  test.sequential("writes, formats and moves lines", async ({ expect, onTestFailed }) => {
    const { shell, page, errors } = await openShared({ onTestFailed })
    const first = page.locator(`${outline} [data-block-text]`).first()
    expect(await shell.hear("editing", () => first.tap())).toMatchObject({ on: true })
    await page.keyboard.press("End")
    await page.keyboard.type("!")

    const press = (action: string) => shell.call("keyboard", { action })
    await press("moveDown")
    // The caret moves along with its line, so the next two presses still act on "one apple!".
    await expect.poll(() => linesOf(page)).toEqual(["two pears", "one apple!", "Beta"])
    await press("indent")
    await press("todo")
    await page.locator(`${outline} [data-kind=todo]`).waitFor()
    await press("undo")
    await press("undo")
    await press("undo")
    await expect.poll(() => linesOf(page)).toEqual(["one apple!", "two pears", "Beta"])
    expect(await press("hide")).toBeNull()

    await first.tap()
    await page.keyboard.press("Home")
    // The caret is at the start of the line, so this selects its first letter. A selection is what
    // makes the page report its formats.
    const open = await shell.hear("format", () => page.keyboard.press("Shift+ArrowRight"))
    expect(open.state).toMatchObject({ open: true, active: [], link: null, canKind: true })
    // Returns the list of active formats, not a boolean. It looks from the end of what was heard,
    // since a new message follows when the state changes and the older ones stay in the list.
    const isBold = () =>
      (shell.heard.findLast(({ type }) => type === "format")!.state as { active: string[] }).active
    await shell.call("formatAction", { action: "bold" })
    await expect.poll(isBold).toEqual(["bold"])
    await shell.call("formatAction", { action: "kind:h2" })
    await page.locator(`${outline} [data-kind=h2]`).waitFor()
    await press("hide")

    const menu = await shell.hear("blockMenu", () => holdFinger(page, "two pears"))
    expect(menu).toMatchObject({ pane: "main", id: await blockIdOf(page, "two pears") })
    // Delete is the first child of the last entry. If the menu gets a new entry at its end, this
    // line has to change.
    const [remove] = (menu.items as NativeMenuItem[]).at(-1)!.children!
    expect(remove).toMatchObject({ title: "Delete", destructive: true })
    // The shell draws the menu itself and sends back the action that it was given, along with the
    // pane and the block.
    await shell.call("blockMenuAction", { pane: "main", id: menu.id, action: remove!.action })
    await expect.poll(() => linesOf(page)).toEqual(["one apple!", "Beta"])
    // A revealed line stays selected until the shell says that its menu is closed, so both halves
    // are awaited.
    await shell.call("reveal", { blockId: await blockIdOf(page, "Beta") })
    await page.locator(`${outline} [data-selected]`).waitFor()
    await shell.call("blockMenuClosed")
    await page.locator(`${outline} [data-selected]`).waitFor({ state: "detached" })
    expect(await shell.call("saveNow")).toMatchObject({ saved: true })
    expect(errors).toEqual([])
  })

  test.sequential("is told what the page shows", async ({ expect, onTestFailed }) => {
    const { shell, page, ids } = await openShared({ onTestFailed })
    await shell.hear("sync")
    const types = shell.heard.map(({ type }) => type)
    const first = ["opening", "ready", "readingMode", "shown", "timeZone", "sync", "diag"]
    // `arrayContaining` ignores order and further messages. The one order that counts, "opening"
    // before "ready", is checked next.
    expect(types).toEqual(expect.arrayContaining(first))
    expect(types.indexOf("opening")).toBeLessThan(types.indexOf("ready"))
    expect(shell.heard).toContainEqual({ type: "shown", objectId: ids.Alpha })
    expect(shell.heard).toContainEqual({ type: "timeZone", zone: null })
    // Takes the newest summary, and is polled, because earlier ones may describe a sync that was
    // still under way.
    const synced = () => shell.heard.findLast(({ type }) => type === "sync")?.summary
    await expect.poll(synced).toMatchObject({
      kind: "synced",
      pending: 0,
      rejected: 0,
      view: { state: "synced", tone: "normal", title: expect.any(String), rejected: null },
    })

    // Other messages yield an empty list, which `flatMap` drops, so only the routes remain, in the
    // order they were heard.
    const routes = () => shell.heard.flatMap(({ type, route }) => (type === "route" ? route : []))
    const alpha = `/o/${ids.Alpha}`
    const beta = `/o/${ids.Beta}`
    const link = page.locator(`${outline} [data-wiki-link]`)
    expect(await shell.hear("route", () => link.click())).toMatchObject({ route: beta })
    expect(await shell.hear("route", () => page.goBack())).toMatchObject({ route: alpha })
    // Pages that the shell opens itself aren't reported, and don't suppress later reports.
    await shell.hear("shown", () => shell.call("open", { route: beta }))
    // Opens Beta a second time while it is shown. This must not add a step to the history, or the
    // one `goBack` below would stay on Beta instead of reporting Alpha.
    await shell.call("open", { route: beta })
    expect(pathOf(page)).toBe(beta)
    await shell.hear("route", () => page.goBack())
    // `heard` goes back to the opening of the shell, so this covers the test before as well. The
    // three are the link to Beta, the way back to Alpha, and the way back after the shell had
    // opened Beta. That opening isn't among them.
    expect(routes()).toEqual([beta, alpha, alpha])
    // A day of the journal and the note of that day count as the same page.
    const { objectId } = await shell.call<{ objectId: string }>("capture", { text: "here" })
    // Changes the fragment from within the page, so it counts as a move of the page and not as one
    // by the shell.
    const lead = (hash: string) => page.evaluate(hash => void (location.hash = hash), hash)
    await shell.hear("route", () => lead("/journal"))
    // The captured line went into the note of today, so its id and the journal lead to the same
    // day and nothing is reported.
    expect(await shell.heardDuring("route", () => lead(`/o/${objectId}`))).toEqual([])
  })

  test.sequential("hears once that the page is too old, and says how far it is with a new one", async ({
    expect,
    onTestFailed,
  }) => {
    const { shell, page } = await openShared({ onTestFailed })
    // The page is loaded by now, so only its later requests are refused. The header stays on the
    // device, which is why this test is the last of its group.
    await page.context().setExtraHTTPHeaders({ [oldPage]: "1" })
    await shell.hear("outdated", () => shell.call("search", { query: "pear" }))
    const again = () => shell.call("search", { query: "apple" })
    // Another refusal is caused on purpose, and it must not be reported again.
    expect(await shell.heardDuring("outdated", again)).toEqual([])
    const stage = page.locator("[data-client-outdated]")
    const tell = (state: string) =>
      page.evaluate(state => {
        const hooks = globalThis as never as { morviUpgradeState(state: string): void }
        hooks.morviUpgradeState(state)
      }, state)
    // The page follows the state it was told last: "checking" is shown as downloading, although
    // "done" was said before.
    for (const state of ["done", "waiting", "checking"]) await tell(state)
    await expect.poll(() => stage.getAttribute("data-outdated-stage")).toBe("downloading")
  })
})

describe.concurrent("a shell", () => {
  // The first test of this group creates notes and tasks, and the second signs out, so their order
  // can't be changed.
  const openShared = shareShell("lists")

  test.sequential("draws lists, searches and makes notes and tasks", async ({
    expect,
    onTestFailed,
  }) => {
    const { name, shell, page, ids, errors } = await openShared({ onTestFailed })
    const { call } = shell
    const newest = await call<Rows>("notes")
    expect(titles(newest.rows)).toEqual(expect.arrayContaining(["Alpha", "Beta"]))
    expect(await call("me")).toMatchObject({
      me: { displayName: name },
      count: newest.total,
    })
    expect(await call("notes", { kind: "concept" })).toMatchObject({
      total: 1,
      rows: [{ id: ids.Beta, kind: "concept", typeIcon: "lightbulb", tags: [], maturity: null }],
    })
    expect(await call("notes", { classId: conceptClass, limit: 0 })).toEqual({ total: 1, rows: [] })

    expect(await call("isFavorite", { id: ids.Beta })).toBe(false)
    // The answer is the new state, true for a favorite. The page also has to announce the change,
    // so that a shell can draw its lists anew.
    await shell.hear("changed", async () => {
      expect(await call("toggleFavorite", { id: ids.Beta })).toBe(true)
    })
    expect(titles(await call("favorites"))).toEqual(["Beta"])
    // On this new account only Alpha has been opened so far. Beta was merely seeded, so it counts
    // as modified but not as viewed.
    expect(titles(await call("recent", { mode: "viewed" }))).toEqual(["Alpha"])
    expect(titles(await call("recent", { mode: "modified" }))).toContain("Beta")
    expect(await call("types")).toContainEqual(
      expect.objectContaining({ id: conceptClass, kind: "concept", label: "Concept", count: 1 }),
    )

    const found = await call<{ objects: Summary[]; blocks: object[]; create: object }>("search", {
      query: " pear ",
    })
    // No title contains "pear". Beta is found by its text alone, which is listed under `blocks`.
    expect(found.objects).toEqual([])
    expect(found.blocks).toContainEqual({
      id: expect.any(String),
      objectId: ids.Beta,
      title: "Beta",
      text: "a pear tree",
    })
    // The query was " pear ", but the title offered for a new note has lost the spaces.
    expect(found.create).toMatchObject({ title: "pear", classId: conceptClass })
    // Capital letters don't matter, so "beta" finds Beta. With this scope there are neither
    // matches in texts nor an offer to create a note.
    expect(await call("search", { query: "beta", scope: "title" })).toMatchObject({
      objects: [{ id: ids.Beta }],
      blocks: [],
      create: null,
    })

    // A title that is a date offers the daily note as its only type.
    expect(await call("createOptions", { title: "2024-05-01" })).toMatchObject({
      types: [{ id: "RootDailyNote" }],
      more: [],
      existing: null,
    })
    const created = await call<{ objectId: string }>("createNote", { title: "Gamma" })
    expect(created).toEqual({ objectId: expect.any(String), created: true })
    // A title that is taken leads to the note that has it: the id is the same as before, and
    // `created` tells the two cases apart.
    expect(await call("createNote", { title: "Gamma" })).toEqual({ ...created, created: false })
    // A blank title is answered with an error as a value. The call itself isn't rejected.
    expect(await call("createNote", { title: " " })).toEqual({ error: expect.any(String) })
    const day = await call<{ objectId: string }>("createNote", {
      title: "2024-05-01",
      classId: conceptClass,
    })
    // The date has won over the class that was asked for: what `createNote` made is the note of
    // that day, so `openDay` finds it by its date.
    expect(await call("openDay", { date: "2024-05-01" })).toEqual({ objectId: day.objectId })
    expect(pathOf(page)).toBe(`/o/${day.objectId}`)
    // A day without a note leads to its place in the journal. No note is created for it, hence the
    // null.
    expect(await call("openDay", { date: "2024-05-02" })).toEqual({ objectId: null })
    expect(pathOf(page)).toBe("/journal/2024-05-02")
    // 1 May 2024 has 121 days of its year before it, and that year began on a Monday. 121 / 7 is
    // 17 full weeks and 2 days, so the day lies in week 18.
    expect(await call("week", { date: "2024-05-01" })).toBe("w2418")

    // "tomorrow 9:00" and "!1" are taken out of the title and come back as the two chips, so only
    // "Water the plants" remains.
    const text = "Water the plants tomorrow 9:00 !1"
    expect(await call("taskPreview", { text })).toMatchObject({
      title: "Water the plants",
      chips: [{ kind: "time" }, { kind: "quadrant" }],
    })
    const { objectId: taskId } = await call<{ objectId: string }>("createTask", { text })
    // The title matches the first task except for its capital letter, so the answer names that one
    // as a conflict.
    expect(await call("createTask", { text: "water the plants" })).toMatchObject({
      conflict: { id: taskId, kind: "task" },
    })
    // Once the time is taken out, no title remains. So there is neither a new task nor one to be
    // in conflict with.
    expect(await call("createTask", { text: "tomorrow" })).toEqual({ conflict: null })

    const { objectId: todayId } = await call<{ objectId: string }>("capture", {
      text: "milk\n \nbread",
    })
    // Capturing writes into the note of today without leading there: the page is still at the day
    // opened before.
    expect(pathOf(page)).toBe("/journal/2024-05-02")
    await call("openDay", { date: today() })
    await expect.poll(() => linesOf(page)).toEqual(expect.arrayContaining(["milk", "bread"]))
    await expect
      .poll(() => call("calendar", { from: "2024-01-01", to: today() }))
      .toMatchObject({ today: today(), days: expect.arrayContaining([today()]) })
    expect(await call("pageInfo", { id: todayId })).toMatchObject({
      date: today(),
      canMerge: false,
    })

    expect(await call("wengu")).toMatchObject({ date: today(), goal: { iterated: 5, created: 10 } })
    const heat = await call<{ levels: string }>("widgetHeat")
    expect(heat).toMatchObject({ date: today(), timeZone: null })
    // 365 is 52 weeks and one day, 371 is 53 full weeks. So the length may vary by up to six, and
    // each digit lies between 0 and 3.
    expect(heat.levels).toMatch(/^[0-3]{365,371}$/)
    expect(errors).toEqual([])
  })

  test.sequential("has the menu of a page, and signs out", async ({ expect, onTestFailed }) => {
    const { shell, page, ids, errors } = await openShared({ onTestFailed })
    const id = ids.Alpha
    // Adds the id of Alpha to each call. Those that don't concern a page use `shell.call`
    // directly.
    const call = <Answer>(name: string, args: object = {}) =>
      shell.call<Answer>(name, { id, ...args })
    // The test before hasn't changed Alpha, so its five seeded words are still what is counted
    // here. A change to its lines there would show up in this answer.
    expect(await call("pageInfo")).toMatchObject({
      title: "Alpha",
      deleted: false,
      canTemplate: true,
      canMerge: true,
      canTidy: true,
      hasParts: true,
      hasCover: false,
      layout: "outline",
      ownLayout: null,
      favorite: false,
      wordCount: expect.stringContaining("5"),
    })
    expect(await call("pageConflicts")).toBe(0)
    // The `s` flag lets `.*` run across line breaks, so other lines may stand between the heading
    // and the list.
    expect(await call("pageMarkdown")).toMatch(
      /^# Alpha\n.*- one apple\n- two pears\n- \[\[Beta\]\]/s,
    )

    await call("pageLayout", { layout: "document" })
    expect(await call("pageInfo")).toMatchObject({ layout: "document", ownLayout: "document" })
    // Without a layout the page gives up its own one and falls back to the outline. `layout` is
    // what applies, `ownLayout` what was chosen for this page.
    await call("pageLayout")
    expect(await call("pageInfo")).toMatchObject({ layout: "outline", ownLayout: null })

    expect(await call("pageAddCover")).toBe(true)
    expect(await call("pageInfo")).toMatchObject({ hasCover: true })
    expect(await call("pageRemoveCover")).toBe(true)
    expect(await call("pageInfo")).toMatchObject({ hasCover: false })

    const dialogs = page.getByRole("dialog")
    for (const name of ["pageTemplate", "pageMerge", "pageHistory", "pageIcon"]) {
      // The call answers as soon as it has asked for the dialog, not when the user is done with
      // it, so the dialog has to be awaited separately.
      expect(await call(name)).toBeNull()
      await dialogs.first().waitFor()
      await page.keyboard.press("Escape")
      // Otherwise the next round could take the closing dialog for its own.
      await dialogs.first().waitFor({ state: "detached" })
    }
    await call("pageIcon")
    await dialogs.getByRole("gridcell").first().click()
    await expect.poll(() => call("pageInfo")).toMatchObject({ hasIcon: true })
    await call("pageTidy")

    // Puts the focus into an editor first, so that turning on reading mode has something to take
    // away.
    await call("pagePart", { part: "agency" })
    await page.locator('[data-part="agency"] [contenteditable]:focus').waitFor()
    const turned = await shell.hear("readingMode", () => shell.call("setReadingMode", { on: true }))
    expect(turned.on).toBe(true)
    await toast(page, "Reading mode is on")
    expect(await page.locator("[contenteditable]:focus").count()).toBe(0)
    // The text "yes" doesn't count as true, so this turns reading mode off again.
    expect(await shell.call("setReadingMode", { on: "yes" })).toEqual({ on: false })
    await shell.call("setTheme", { mode: "dark" })
    await page.locator("html.dark").waitFor()
    await shell.call("notice", { text: "Sent to the printer" })
    await toast(page, "Sent to the printer")

    await call("pageTrash")
    expect(await call("pageInfo")).toMatchObject({ deleted: true, canMerge: false })
    // Changes may still be on their way to the server at the first try. The call is repeated until
    // none is pending and the sign-out succeeds.
    await expect.poll(() => shell.call("signOut")).toEqual({ signedOut: true, pending: 0 })
    expect(errors).toEqual([])
    // The shell reloads the page itself.
    expect(await page.locator("main").count()).toBe(1)
    await page.reload()
    await page.locator("[data-login]").waitFor()
    expect(await shell.hear("gate")).toEqual({ type: "gate", gate: "login" })
  })
})

test.concurrent("neither frames nor what was pasted speak as a shell", async ({ expect }) => {
  const { device, ids } = await openAnew("frames", phone)
  /** A frame with hostile code tries everything to reach the application. */
  const hostile = `<script>
    const tried = []
    const attempt = (name, run) => { try { run(); tried.push(name) } catch {} }
    for (const owner of [parent, top]) {
      attempt("call", () => owner.morviShell.call("capture", { text: "from a frame" }))
      attempt("account", () => owner.morviAccount.finishSignOut(0))
      attempt("navigate", () => owner.morviDesktopNavigate({ kind: "capture" }))
      const words = { type: "capture", name: "capture", args: { text: "from a frame" } }
      for (const word of [words, JSON.stringify(words)]) owner.postMessage(word, "*")
    }
    for (const name of ["morviShell", "morviAndroid", "morviDesktop"]) window.name = name
    document.title = tried.join() || "nothing"
  </script>`
  // Answers in place of the real site, so the script above runs in a frame with a foreign address
  // and no request leaves the machine.
  await device.route("https://player.vimeo.com/**", route =>
    route.fulfill({ contentType: "text/html", body: hostile }),
  )
  const shell = await openPhoneShell(device, `/app/?debug#/o/${ids.Alpha}`)
  const { page } = shell
  await page.locator("[data-first-sync]").waitFor({ state: "detached" })
  await page.locator(`${outline} [data-block-text]`).first().tap()
  await page.keyboard.press("End")
  // A paste event made here carries its own data, so the test needs no access to the clipboard of
  // the machine.
  await page.evaluate(() => {
    // The same call is hidden in four places: a click handler, the error handler of an image, a
    // script and the address of a link. If any of them ran, today's note would say "pasted".
    const call = "morviShell.call('capture', { text: 'pasted' })"
    const clipboardData = new DataTransfer()
    clipboardData.setData(
      "text/html",
      `<p id="morviDesktop" onclick="${call}">x<img src="x" onerror="${call}"><script>${call}</script>
      <a id="morviAndroid" href="javascript:${call}">press</a></p>`,
    )
    const event = new ClipboardEvent("paste", { clipboardData, bubbles: true, cancelable: true })
    document.activeElement!.dispatchEvent(event)
  })
  // Presses the pasted link, as its address and the click handler around it act only then.
  await page.getByText("press").click()
  // A handle is needed to reach the frame from outside; a plain `evaluate` would return a copy
  // without the element.
  const frame = await page.evaluateHandle(async () => {
    const frame = document.createElement("iframe")
    frame.src = "https://player.vimeo.com/video/1"
    document.body.append(frame)
    await new Promise(resolve => frame.addEventListener("load", resolve))
    return frame
  })
  const inside = (await frame.asElement()!.contentFrame())!
  // Reading `morviShell` of a window from another origin throws, so no attempt is noted and the
  // list stays empty. `postMessage` is allowed across origins, so whether it had an effect is seen
  // only at the end.
  expect(await inside.title()).toBe("nothing")
  // A frame that has the name of a shell isn't one.
  expect(await inside.evaluate(() => window.name)).toBe("morviDesktop")
  // Diagrams may contain elements with any id.
  await page.evaluate(() => document.body.insertAdjacentHTML("beforeend", '<p id="morviDesktop">'))
  // Browsers offer elements with an id as properties of `window`, so `morviDesktop` now exists
  // there. The page with the shortcuts must still leave out the section for the desktop
  // application.
  await shell.call("open", { route: "/shortcuts" })
  await page.getByRole("heading", { level: 1 }).waitFor()
  expect(await page.getByText("Desktop app", { exact: true }).count()).toBe(0)
  expect(await shell.call("search", { query: "Alpha" })).toMatchObject({ objects: [{}] })
  // That something doesn't happen can't be awaited, so a late capture gets half a second to show
  // up.
  await page.waitForTimeout(500)
  // Captured texts go into the note of today, so this is the place to look for them.
  await shell.call("openDay", { date: today() })
  await page.locator("main").waitFor()
  expect(await page.locator("main").innerText()).not.toMatch(/pasted|from a frame/)
})

describe.concurrent("the desktop application", () => {
  // Opens the notes in a simulated desktop window. `answers` sets how the application replies to
  // the page; with null for `signOut` it gives no reply.
  const open = async (name: string, answers = {}) => {
    const { device, ids } = await openAnew(name, stayOpen)
    const window = await openDesktopShell(device, `/app/?debug#/o/${ids.Alpha}`, answers)
    await window.page.locator("[data-first-sync]").waitFor({ state: "detached" })
    await window.page.locator(`${outline} [data-block-text]`).first().waitFor()
    // Calls a hook in the page. "morviAccount.endSession" is a function of an object, while
    // "morviDesktopNavigate" without a dot is the function itself.
    const ask = (hook: string, argument?: unknown) =>
      window.page.evaluate(
        ([hook, argument]) => {
          const hooks = globalThis as never as Record<string, never>
          const [owner, name] = hook.split(".") as [string, string?]
          // The function is called apart from its owner, so the hooks have to work without `this`.
          const call = name ? hooks[owner]![name] : hooks[owner]!
          return (call as (argument: unknown) => Promise<unknown>)(argument)
        },
        [hook, argument] as const,
      )
    return { ...window, ids: ids as { Alpha: string; Beta: string }, ask }
  }

  test("leads to notes and writes quick ones", async ({ expect }) => {
    const { page, ids, ask, command } = await open("desktop-leads", { signOut: null })
    const lead = (request: unknown) => ask("morviDesktopNavigate", request)
    const blockId = await blockIdOf(page, "two pears")
    // Two values that aren't requests, a kind that doesn't exist, an id that is missing, a title
    // in its place, a line that Beta doesn't have, and a note that nobody has. All are answered
    // with false and leave the page where it is.
    const refused = [
      null,
      "today",
      { kind: "close" },
      { kind: "open" },
      { kind: "open", id: "Alpha" },
      { kind: "open", id: ids.Beta, blockId: "123456789012" },
      { kind: "open", id: crypto.randomUUID() },
    ]
    for (const request of refused) expect(await lead(request)).toBe(false)
    expect(pathOf(page)).toBe(`/o/${ids.Alpha}`)
    // Ids are accepted in capitals as well, but the address gets the usual small letters.
    expect(await lead({ kind: "open", id: ids.Beta.toUpperCase() })).toBe(true)
    expect(pathOf(page)).toBe(`/o/${ids.Beta}`)
    expect(await lead({ kind: "open", id: ids.Alpha, blockId })).toBe(true)
    expect(pathOf(page)).toContain(`/o/${ids.Alpha}`)

    const capture = async (text: string) => {
      expect(await lead({ kind: "capture" })).toBe(true)
      // The keys go to whatever has the focus, so typing must wait until the new line has it.
      await page.locator(`${outline} [contenteditable]:focus`).waitFor()
      await page.keyboard.type(text)
    }
    await capture("first")
    // Counted after the first capture, so the second must add exactly one line, with no empty one
    // in between.
    const count = (await linesOf(page)).length
    await capture("second")
    expect((await linesOf(page)).slice(-2)).toEqual(["first", "second"])
    expect(await linesOf(page)).toHaveLength(count + 1)

    // The desktop application never answers, and the user can still write.
    await page.getByRole("button", { name: "Account menu of desktop-leads" }).click()
    await page.getByRole("menuitem", { name: "Sign out" }).click()
    await page.getByRole("menuitem").first().waitFor({ state: "detached" })
    await capture("third")
    expect((await linesOf(page)).at(-1)).toBe("third")

    // Sent ahead of the real commands, which must still work afterwards.
    for (const wrong of [null, {}, "constructor", "openSettings()"]) await command(wrong)
    await command("showShortcuts")
    await expect.poll(() => pathOf(page)).toBe("/shortcuts")
    await command("openSettings")
    await page.getByRole("dialog").waitFor()
  })

  test("signs out step by step, and the notes stay until all is sent", async ({ expect }) => {
    const { page, ask } = await open("desktop-out", { signOut: null })
    const account = (step: string, argument?: unknown) => ask(`morviAccount.${step}`, argument)
    // The device holds the notes of one account, so another must not use it. At the end, when the
    // notes are gone, the same question is answered with true.
    expect(await account("canUseAccount", "somebody else")).toBe(false)
    expect(await account("canUseAccount", { id: 1 })).toBe(false)
    expect(await account("saveForClose")).toMatchObject({ saved: true })
    // Ready only when all changes have been sent, which may take more than one try.
    await expect.poll(() => account("prepareSignOut")).toEqual({ ready: true, pending: 0 })
    // Asking a second time must not allow edits again.
    expect(await account("prepareSignOut")).toEqual({ ready: false, pending: 1 })
    const first = page.locator(`${outline} [data-block-text]`).first()
    // Finds the line only if it lies within an inert element, which takes neither clicks nor
    // focus. So no edit can be added while the sign-out is being prepared.
    expect(await page.locator("[inert]").locator(first).count()).toBe(1)
    // The second call has nothing left to cancel and must do no harm. The typing below shows that
    // edits are possible again.
    await account("cancelSignOut")
    await account("cancelSignOut")
    await first.click()
    await page.keyboard.press("End")
    await page.keyboard.type("!")
    await expect.poll(() => first.innerText()).toBe("one apple!")
    // With 2 changes said to be unsent, the sign-out isn't carried out, and the number comes back
    // as `pending`.
    expect(await account("finishSignOut", 2)).toEqual({
      signedOut: false,
      pending: 2,
      sessionEnded: true,
    })
    // This time the steps are taken in full: prepare until nothing is pending, end the session,
    // count once more, and finish with that count of 0.
    await expect.poll(() => account("prepareSignOut")).toEqual({ ready: true, pending: 0 })
    expect(await account("endSession")).toBe(true)
    expect(await account("recheckSignOut")).toBe(0)
    expect(await account("finishSignOut", 0)).toEqual({ signedOut: true, pending: 0 })
    await page.reload()
    // The device has no notes any more, so any account may open it. The shell asks before the
    // sign-in page appears.
    await page.waitForFunction(() => "morviAccount" in globalThis)
    expect(await account("canUseAccount", "somebody else")).toBe(true)
    await page.locator("[data-login]").waitFor()
    // With nobody signed in there is nothing to send, so the answer is ready as well.
    expect(await account("prepareSignOut")).toEqual({ ready: true, pending: 0 })
  })
})

test.concurrent("a browser loads nothing of it", async ({ expect }) => {
  const { device, ids } = await openAnew("browser", stayOpen)
  const loaded: string[] = []
  // Listens before the page is opened, so that its very first requests are included.
  device.on("request", request => loaded.push(request.url()))
  const page = await openNote(device, ids.Alpha)
  await page.locator(`${outline} [data-block-text]`).first().waitFor()
  await waitUntilSaved(page)
  // A hook that isn't there counts as an empty list. A plain browser has `saveNow` and no other
  // call of the shell.
  const hooks = () =>
    page.evaluate(() => {
      const names = ["morviShell", "morviAccount", "morviDesktopNavigate"]
      const found = globalThis as never as Record<string, object | undefined>
      return names.map(name => Object.keys(found[name] ?? {}))
    })
  await expect.poll(hooks).toEqual([["saveNow"], [], []])
  // Code for later use is loaded in one go.
  await expect.poll(() => loaded.some(url => url.includes("/SearchDialog"))).toBe(true)
  // Gives a file that shouldn't be loaded the time to be requested.
  await page.waitForTimeout(500)
  // Parts of the names of modules that serve the shells. If one is renamed, its name has to change
  // here too, or it would no longer be noticed.
  const own = /shellBridge|accountHooks|desktopNavigation|blockTouch/
  expect(loaded.filter(url => own.test(url))).toEqual([])
})
