/*
 * Edits the last block in ten rounds and closes the page a short while after each edit, then opens
 * it once more and prints which titles and texts are left. All rounds share one device, so an edit
 * of an earlier round can still be seen at the end.
 */
import { openApp, openPage } from "./browser.ts"
const app = await openApp({ appDir: "/tmp/fresh3/dist/app" })
const device = await app.openDevice()
const outline = '[data-outline][data-pane="main"]'
const start = async () => {
  const page = await openPage(device)
  await page.locator("main h1").waitFor()
  await page.locator("[data-first-sync]").waitFor({ state: "detached" })
  return page
}
const state = (p: any) => p.evaluate(() => {
  const s = (globalThis as any).__outline.getState()
  const titles = [...s.objects.values()].map((o: any) => o.title)
  const texts = [...s.trees.values()].flatMap((t: any) => [...t.blocks.values()].map((b: any) => b.content.map((n: any) => n.text ?? "@" + (s.objects.get(n.attrs?.id)?.title ?? "GONE")).join("")))
  return { titles, texts }
})
for (const [i, wait] of [0, 0, 20, 60, 120, 250, 320, 400, 0, 10].entries()) {
  const page = await start()
  await page.locator(`${outline} [data-block-text]`).last().click()
  await page.keyboard.press("End")
  if (i % 2) { await page.keyboard.type(` [[Fresh ${i}`); await page.waitForTimeout(300); await page.keyboard.press("Enter") }
  else await page.keyboard.type(` word${i}`)
  await page.waitForTimeout(wait)
  await page.close({ runBeforeUnload: false })
}
const page = await start()
await page.waitForTimeout(1500)
console.log(JSON.stringify(await state(page), null, 1))
await page.screenshot({ path: "/tmp/rv/last.png" })
await app.close()
