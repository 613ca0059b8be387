/*
 * Checks that a note's version history can restore an earlier state and that lines can be copied
 * out of it. Both tests write a first version, wait until the server has it, move its history into
 * the past and then edit again, so that the new edits form a version of their own. The order
 * matters, because only history that is already stored can be moved. Both tests share one server
 * and its database.
 */
import type { Page } from "playwright-core"
import { afterAll, beforeAll, expect, test } from "vitest"
import {
  accessProblems,
  collectErrors,
  openApp,
  openReady,
  outline,
  type TestApp,
  waitUntilSaved,
  writeLine,
} from "./browser.ts"

let app: TestApp

beforeAll(async () => {
  app = await openApp()
})
afterAll(() => app.close())

const texts = (page: Page) => page.locator(`${outline} [data-block-text]`).allInnerTexts()

/**
 * Makes the earlier edits look older, since edits within some minutes belong to the same version.
 */
const letTimePass = () =>
  app.server.store!.db.exec(`UPDATE history_points SET
    started_at = strftime('%Y-%m-%dT%H:%M:%fZ', started_at, '-1 hour'),
    ended_at = strftime('%Y-%m-%dT%H:%M:%fZ', ended_at, '-1 hour')`)

/**
 * Waits until exactly one block on the server contains the text. The query looks at the blocks of
 * all users and notes and also matches parts of a line, so a text that two tests write, or that
 * occurs within another line, would give 2 and never pass.
 */
const serverKnows = (text: string) =>
  expect
    .poll(() =>
      app.server
        .store!.db.prepare("SELECT count(*) FROM blocks WHERE instr(content, ?) > 0")
        .pluck()
        .get(text),
    )
    .toBe(1)

test("a note goes back to an earlier version on all devices", async () => {
  const page = await openReady(await app.openDevice())
  const errors = collectErrors(page)
  await writeLine(page, "Buy bread")
  await writeLine(page, "Call Ada")
  await waitUntilSaved(page)
  await serverKnows("Call Ada")
  // The second device has to show the lines before the edits go on, so that the restore later has
  // something to change there.
  const otherPage = await openReady(await app.openDevice())
  await otherPage.locator(outline).getByText("Call Ada").waitFor()
  letTimePass()

  await page.locator(`${outline} [data-block-text]`, { hasText: "Buy bread" }).click()
  await page.keyboard.press("End")
  await page.keyboard.type(" and butter")
  await writeLine(page, "Water the plants")

  await page.getByRole("button", { name: "More", exact: true }).click()
  await page.getByRole("menuitem", { name: "Version history" }).click()
  const dialog = page.locator("[data-history-dialog]")
  // The point numbered 1 holds the state before the later edits, so the preview has both first
  // lines but not the plants.
  await dialog.locator("[data-history-point='1']").click()
  const preview = dialog.locator("[data-history-preview]")
  await expect.poll(() => preview.innerText()).toContain("Call Ada")
  expect(await preview.innerText()).not.toContain("plants")
  // Only a line that is in the old version and reads differently now is marked. "Buy bread" has
  // since become "Buy bread and butter", while "Call Ada" is the same in both.
  expect(await preview.locator("[data-history-changed]").allInnerTexts()).toEqual(["Buy bread"])
  expect(await accessProblems(page)).toEqual([])

  await dialog.locator("[data-history-restore]").click()
  // The first click only lists the lines that the restore would remove. The note changes after the
  // confirmation.
  expect(await dialog.locator("[data-history-gone]").innerText()).toContain("Water the plants")
  if (process.env.SHOTS) await page.screenshot({ path: `${process.env.SHOTS}/gone.png` })
  await dialog.locator("[data-history-restore-confirm]").click()
  await dialog.waitFor({ state: "detached" })
  // A caret that rests in the removed line holds its removal back for a minute.
  const timeout = 90_000
  for (const shown of [page, otherPage]) {
    await expect.poll(() => texts(shown), { timeout }).toEqual(["Buy bread", "Call Ada"])
  }

  // The whole restore is undone in one step: the changed text and the removed line come back
  // together, on the other device too.
  await page.keyboard.press("Control+z")
  const latest = ["Buy bread and butter", "Call Ada", "Water the plants"]
  for (const shown of [page, otherPage]) await expect.poll(() => texts(shown)).toEqual(latest)
  await page.keyboard.press("Control+Shift+z")
  await expect.poll(() => texts(page)).toEqual(["Buy bread", "Call Ada"])
  expect(errors).toEqual([])
})

test("lines that are copied from an earlier version come back as they were", async () => {
  const page = await openReady(await app.openDevice("Ben"), "/journal/2020-02-02", "main")
  await page.getByText("Start writing").click()
  await page.keyboard.type("[] Sow peas")
  await page.keyboard.press("Enter")
  await page.keyboard.type("Plant leeks")
  await waitUntilSaved(page)
  await serverKnows("Plant leeks")
  letTimePass()
  await page.keyboard.press("Enter")
  await page.keyboard.press("Enter")
  await page.keyboard.type("Rest")
  await waitUntilSaved(page)
  await serverKnows("Rest")

  await page.getByRole("button", { name: "More", exact: true }).click()
  await page.getByRole("menuitem", { name: "Version history" }).click()
  const preview = page.locator("[data-history-preview]")
  const from = (await preview.getByText("Sow peas").boundingBox())!
  const to = (await preview.getByText("Plant leeks").boundingBox())!
  // Drags from just inside the first line to 150 pixels right of the start of the second, so that
  // the selection spans both lines.
  await page.mouse.move(from.x + 1, from.y + from.height / 2)
  await page.mouse.down()
  await page.mouse.move(to.x + 150, to.y + to.height / 2, { steps: 4 })
  await page.mouse.up()
  // The copy has to come before Escape, which removes the preview and the selection with it.
  await page.keyboard.press("Control+c")
  await page.keyboard.press("Escape")
  await preview.waitFor({ state: "detached" })
  await writeLine(page, "Again:")
  await page.keyboard.press("Enter")
  await page.keyboard.press("Control+v")
  const lines = page.locator(`${outline} [data-kind=todo] [data-block-text]`)
  const copied = ["Sow peas", "Plant leeks"]
  await expect.poll(() => lines.allInnerTexts()).toEqual([...copied, ...copied])
})
