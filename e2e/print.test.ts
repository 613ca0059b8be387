/*
 * Prints notes from a browser page and reads back the text that would have gone on paper, once for
 * a note with many kinds of block, once for a database and once for a note that is incomplete on
 * the device. The tests share one app and get their notes and page from showNotes. Before the
 * print shortcut is pressed, catchPrint has to replace the page's print function; from then on a
 * print leaves its text in the body's data-printed attribute, which the tests wait for. Blocks
 * that plain lines can't express are written by writeBlocks straight into the server's store, and
 * reach the open page from there.
 */
import { readFile } from "node:fs/promises"
import type { Page } from "playwright-core"
import { afterAll, beforeAll, expect, test } from "vitest"
import type { BlockSpec } from "#model/blocks/block.ts"
import { classIds } from "#model/objects/builtinClasses.ts"
import { createAccount } from "../harness/testClient.ts"
import { spacesOfUser } from "../server/store/ownRows.ts"
import {
  accessProblems,
  collectErrors,
  goTo,
  openApp,
  outline,
  type TestApp,
  writeLine,
} from "./browser.ts"
import { shareDevice } from "./seedNotes.ts"

let app: TestApp

beforeAll(async () => {
  app = await openApp()
})
afterAll(() => app.close())

/**
 * Takes a function instead of the app itself, since app has no value until beforeAll has run,
 * which is after this line.
 */
const showNotes = shareDevice(() => app)

const text = (value: string) => [{ type: "text", text: value }] as const

const link = (id: string) => [{ type: "wikiLink", attrs: { id } }] as const

const writeBlocks = async (name: string, objectId: string, specs: readonly BlockSpec[]) => {
  const store = app.server.store!
  const [spaceId = ""] = spacesOfUser(store, (await createAccount(app.server, name)).id)
  const now = new Date().toISOString()
  // Writes a list of blocks and then, for each block, its children. All rows of one call get the
  // same version, while the order starts afresh under each parent.
  const write = (list: readonly BlockSpec[], parentId: string | null, version: number): void =>
    list.forEach(({ content, kind, props, children = [] }, index) => {
      // Made here and not left to the store, because the children need it as their parent_id.
      const id = crypto.randomUUID()
      // The spreads leave a column out altogether when there is no value for it, so a top block
      // has no parent_id at all. The sort key counts from 1000 to keep its length the same: the
      // first block gets b1000 and the tenth b1009, which sort as strings in the order of the
      // list. With plain numbers, b10 would come before b2.
      store.writeRow("blocks", {
        id,
        space_id: spaceId,
        object_id: objectId,
        ...(parentId && { parent_id: parentId }),
        sort_key: `b${1000 + index}`,
        part: "notes",
        content: JSON.stringify(content),
        ...(kind && { kind }),
        ...(props && { props: JSON.stringify(props) }),
        version,
        created_at: now,
        updated_at: now,
      })
      write(children, id, version)
    })
  // One transaction takes the new version and writes the whole tree under it.
  store.transaction(() => write(specs, null, store.nextVersion(spaceId)))
}

/** Keeps the printed text, since the browser's own function never returns without a window. */
const catchPrint = (page: Page) =>
  page.evaluate(() => {
    // An earlier print would otherwise satisfy the wait for data-printed at once.
    delete document.body.dataset.printed
    globalThis.print = () => {
      // The print root must be in the page at the moment when print is called, or this throws and
      // the attribute is never set.
      document.body.dataset.printed = document.querySelector("#print-root")!.textContent!
    }
  })

test("a note is printed whole, and nothing of the print stays in the page", async () => {
  const { name, page, ids } = await showNotes([
    {
      title: "Trip to “Lisbon”",
      properties: { icon: "🌊", cover: { preset: "teal" }, description: "Five days in spring" },
      lines: ["Before we go"],
    },
    { title: "Packing list", lines: ["Passport", "Charger"] },
  ])
  const id = ids["Trip to “Lisbon”"]!
  const packing = ids["Packing list"]!
  await writeBlocks(name, id, [
    {
      content: text("Plan"),
      kind: "h2",
      children: [{ content: text("Look at flights") }],
    },
    { content: text("Fly"), kind: "numbered" },
    { content: text("Sleep"), kind: "numbered" },
    { content: text("Book a room"), kind: "done" },
    { content: text("Ask about $e^{i\\pi}=-1$"), kind: "todo" },
    {
      content: text("City"),
      kind: "table",
      props: {
        cells: [
          [text("City"), text("Days")],
          [text("Lisbon"), text("3")],
        ],
      },
    },
    { content: text("const days = 5 // not more"), kind: "code", props: { lang: "js" } },
    { content: text("Mind the tram"), kind: "callout", props: { callout: "warning" } },
    { content: link(packing), kind: "embed", props: { display: "expanded" } },
    { content: [...text("See "), ...link(packing)] },
  ])
  const errors = collectErrors(page)
  // These words exist only in the rows written to the store, so seeing them means that the rows
  // have reached the open page.
  await page.getByText("Mind the tram").waitFor()
  await catchPrint(page)

  await page.keyboard.press("ControlOrMeta+p")
  const dialog = page.locator("[data-print-dialog]")
  await dialog.getByLabel("Include properties").check()
  expect(await accessProblems(page)).toEqual([])
  await page.keyboard.press("Enter")
  await page.locator("body[data-printed]").waitFor()

  const copy = await page.locator("#print-root").evaluate(element => element.textContent)
  // Each part stands for something that could get lost: the description among the properties, a
  // nested block, the number of the second item in a numbered list, the mark of a block that is
  // done, and a line of the embedded packing list.
  for (const part of ["Five days in spring", "Look at flights", "2.", "☑", "Lisbon", "Passport"]) {
    expect(copy).toContain(part)
  }
  expect(await page.locator("#print-root [data-math=inline]").count()).toBe(1)
  const pdf = await page.pdf({ preferCSSPageSize: true, printBackground: true })
  expect(pdf.length).toBeGreaterThan(10_000)
  // The text and the PDF have to be taken before this, as the print root is expected to leave the
  // page.
  await page.locator("#print-root").waitFor({ state: "detached" })
  expect(await page.locator("[data-print-page]").count()).toBe(0)
  expect(errors).toEqual([])
})

test("a database is printed and exported as the view that it shows", async () => {
  // Both views spread these fields. The second one names its sorts after the spread, which
  // replaces the ascending order with a descending one.
  const view = { filters: [], sorts: [{ field: "title" }], group: "none", layout: "list" }
  const notes = [
    { title: "Lisbon", lines: ["Trams"] },
    { title: "Oslo", lines: ["Snow"] },
    {
      title: "Trips",
      classId: classIds.database,
      properties: {
        database: {
          classIds: [classIds.page],
          views: [
            { ...view, id: "all", name: "All" },
            { ...view, id: "far", name: "Backwards", sorts: [{ field: "title", desc: true }] },
          ],
        },
      },
      lines: [],
    },
  ]
  const { page } = await showNotes(notes, "Trips")
  await page.getByText("Backwards").click()
  await catchPrint(page)
  await page.keyboard.press("ControlOrMeta+p")
  await page.locator("[data-print-dialog]").waitFor()
  await page.keyboard.press("Enter")
  await page.locator("body[data-printed]").waitFor()
  // Descending titles put Oslo before Lisbon, so the view “All” would fail here. The s flag lets
  // the dots run across line breaks.
  expect(await page.locator("body").getAttribute("data-printed")).toMatch(/^Trips.*Oslo.*Lisbon/s)
  // Waiting starts before the clicks and is awaited after them, so that a quick download isn't
  // missed.
  const download = page.waitForEvent("download")
  await page.getByRole("button", { name: "More", exact: true }).click()
  await page.getByRole("menuitem", { name: "Export as Markdown" }).click()
  const file = await readFile(await (await download).path(), "utf8")
  // A dot doesn't match a line break here, so the row of Lisbon has to follow directly on that of
  // Oslo.
  expect(file).toMatch(/^\| \[\[Oslo\]\] .*\n\| \[\[Lisbon\]\] /m)
})

test("a note that is only partly on the device isn't printed until it is whole", async () => {
  const { device, page, ids } = await showNotes([
    { title: "Near" },
    { title: "Trip", lines: ["Passport", "Charger"] },
  ])
  await catchPrint(page)
  const dialog = page.locator("[data-print-dialog]")
  const openDialog = async () => {
    await page.keyboard.press("ControlOrMeta+p")
    await dialog.waitFor()
  }
  // Opened and closed once while the server still runs, so the opening without a connection
  // further down isn't the first.
  await openDialog()
  await page.keyboard.press("Escape")
  await app.server.stop()
  await device.setOffline(true)
  await goTo(page, `/o/${ids.Trip}`)
  await page.locator("[data-offline-uncached-notice]").waitFor()
  // Now the device has one line of its own for this note, but not the two from the server.
  await writeLine(page, "Sunscreen")
  await openDialog()
  await page.keyboard.press("Enter")
  await page.getByText("Part of this note isn’t on this device yet").waitFor()
  if (process.env.SHOTS) await page.screenshot({ path: `${process.env.SHOTS}/notPrinted.png` })
  // Neither may exist: the attribute would mean that print was called, the root that a copy was
  // made.
  expect(await page.locator("body[data-printed], #print-root").count()).toBe(0)

  await app.server.restart()
  await device.setOffline(false)
  // Printing has to wait for the server's lines, or the note would still be incomplete.
  await page.locator(outline).getByText("Passport").waitFor()
  await openDialog()
  await page.keyboard.press("Enter")
  const printed = page.locator("body[data-printed]")
  // Reading the attribute waits for the element, so no separate wait is needed. The line written
  // offline has to come after the two from the server.
  expect(await printed.getAttribute("data-printed")).toMatch(/Passport.*Charger.*Sunscreen/)
})
