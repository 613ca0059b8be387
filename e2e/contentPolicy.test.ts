/*
 * Checks in a real browser what the served pages may load and who may show them. One app is
 * started before the tests and shared by all four: the first two open a page on a device of their
 * own, the last two ask its server directly. The first test provokes refusals inside the page and
 * compares the whole list that the browser reports.
 */
import { afterAll, beforeAll, expect, test } from "vitest"
import { collectErrors, openApp, openPage, type TestApp } from "./browser.ts"

let app: TestApp
beforeAll(async () => {
  app = await openApp()
})
afterAll(() => app.close())

test("the page runs its own scripts only, and shows files, pictures and players", async () => {
  const page = await openPage(await app.openDevice())
  await page.locator("main").waitFor()
  const refused = await page.evaluate(async () => {
    const refused: string[] = []
    // Listens before the first element is added, since the events aren't kept for late listeners.
    document.addEventListener("securitypolicyviolation", event =>
      refused.push(`${event.effectiveDirective} ${event.blockedURI}`),
    )
    const show = (tag: string, address: string) =>
      document.body.append(Object.assign(document.createElement(tag), { src: address }))
    const pdf = URL.createObjectURL(new Blob(["%PDF-1.4"], { type: "application/pdf" }))
    show("iframe", pdf)
    show("img", pdf)
    show("video", pdf)
    show("img", "https://pictures.invalid/one.png")
    show("iframe", "https://player.vimeo.com/video/1")
    show("iframe", "https://stranger.invalid/")
    show("script", "https://stranger.invalid/code.js")
    document.body.append(
      Object.assign(document.createElement("script"), { text: "globalThis.ran = true" }),
    )
    // Under a policy that forbids WebAssembly this call rejects, which fails the evaluation and
    // with it the test.
    await WebAssembly.compile(new Uint8Array([0, 97, 115, 109, 1, 0, 0, 0]))
    // Refusals are reported asynchronously, so the list is returned only after a pause.
    await new Promise(resolve => setTimeout(resolve, 500))
    return refused
  })
  // The list must match exactly, so a refused blob, picture or Vimeo player fails the test too.
  // Sorting makes the order of the events irrelevant.
  expect(refused.sort()).toEqual([
    "frame-src https://stranger.invalid",
    "script-src-elem https://stranger.invalid/code.js",
    "script-src-elem inline",
  ])
})

test("the sign-in page runs its scripts, wherever it leads", async () => {
  const page = await (await app.openDevice(null)).newPage()
  const errors = collectErrors(page)
  // If the address were put into an inline script as it is, its closing tag would end that script
  // early.
  await page.goto(`/api/auth/login?redirect=${encodeURIComponent("/app/#/search?q=</script>")}`)
  await page.getByLabel("Name").waitFor()
  expect(errors).toEqual([])
})

test("no other page can show the application in a frame", async () => {
  const { headers } = await fetch(`${app.server.url}/app/`)
  expect(headers.get("content-security-policy")).toContain("frame-ancestors 'none'")
})

test("the licences of what is shipped lie beside the page", async () => {
  const notices = await (await fetch(`${app.server.url}/app/licenses.txt`)).text()
  // The dash belongs to the search: "## react - " isn't satisfied by a heading such as "##
  // react-dom - ".
  for (const name of ["react", "katex", "@powersync/web", "@fontsource-variable/geist"]) {
    expect(notices).toContain(`## ${name} - `)
  }
})
