/** Pictures, files and videos in notes, on the device that adds them and on another one. */
import type { Page } from "playwright-core"
import { afterAll, beforeAll, expect, test } from "vitest"
import { collectErrors, openApp, openNote, type TestApp, waitUntilSaved } from "./browser.ts"
import { drawPicture, recordVideo, silence, type TestFile, textFile } from "./mediaFiles.ts"
import { shareDevice } from "./seedNotes.ts"

/**
 * The tests of this file share it. It has no value until beforeAll has finished, so nothing may
 * read it while the file loads.
 */
let app: TestApp

beforeAll(async () => {
  app = await openApp()
})

// If openApp fails, app is still undefined, and the question mark keeps a second error from
// joining the first.
afterAll(() => app?.close())

/**
 * Passes a function instead of app itself, because app is still undefined when this line runs.
 */
const showNotes = shareDevice(() => app)

const newLine = (page: Page) =>
  page
    .locator("[data-outline-tail]")
    .first()
    .click({ position: { x: 100, y: 10 } })

const choose = async (page: Page, name: string) => {
  await newLine(page)
  await page.keyboard.type(`/${name}`)
  await page.locator("[data-suggest] [role=option]").getByText(name, { exact: true }).click()
}

const addFiles = async (page: Page, command: string, files: readonly TestFile[]) => {
  // The wait begins before the command is chosen and is awaited only afterwards. Begun later, it
  // could miss a chooser that had already opened.
  const chooser = page.waitForEvent("filechooser")
  await choose(page, command)
  await (await chooser).setFiles([...files])
}

test("what is added shows here and on another device", async () => {
  const { name, page, ids } = await showNotes([{ title: "Album" }])
  const errors = collectErrors(page)
  await addFiles(page, "Image", [await drawPicture(page, 1600, 900)])

  const frame = page.locator("[data-image-frame]")
  await frame.locator("img").hover()
  const handle = (await page.locator("[data-image-resize]").boundingBox())!
  await page.mouse.move(handle.x + 6, handle.y + 40)
  await page.mouse.down()
  // The handle is held 6 pixels inside its left edge and taken to 294 pixels left of that edge, so
  // it moves 300 pixels. The steps give the page moves in between.
  await page.mouse.move(handle.x - 294, handle.y + 60, { steps: 3 })
  await page.mouse.up()
  // The attribute is text, so the measured width is rounded and made text too. The same value
  // finds the picture on the other device further down.
  const width = String(Math.round((await frame.boundingBox())!.width))
  expect(await frame.getAttribute("data-image-width")).toBe(width)

  // Copied pictures contain their data, since other programs have no access to the files.
  await page.getByText("A line").click()
  for (const key of ["Escape", "ControlOrMeta+a"]) await page.keyboard.press(key)
  await page.evaluate(() => {
    const note = ({ clipboardData }: ClipboardEvent) => {
      document.body.dataset.copied = clipboardData!.getData("text/html")
    }
    // On the window the event arrives after the handlers further in, so this reads what the
    // application has already put on the clipboard. It removes itself after one copy.
    addEventListener("copy", note, { once: true })
  })
  await page.keyboard.press("ControlOrMeta+c")
  expect(await page.locator("body").getAttribute("data-copied")).toMatch(
    /<li>A line<\/li><li><img src="data:image\/(?:png|jpeg);base64,/,
  )
  await page.keyboard.press("Escape")

  const attachedPage = textFile("page.html", "text/html", "<script>opener.ran = true</script>")
  await addFiles(page, "File", [attachedPage, silence(), await recordVideo(page, 320, 180)])
  await page.locator("video").waitFor()
  await page.locator("[data-file-block]").getByRole("button", { name: "More" }).click()
  // An attached web page must never run with the rights of the application.
  const open = page.getByRole("menuitem", { name: "Open" })
  const type = await open.evaluate(async link =>
    (await fetch((link as HTMLAnchorElement).href)).headers.get("content-type"),
  )
  // A browser saves this type instead of showing it, although the file was added as text/html.
  expect(type).toBe("application/octet-stream")
  await page.keyboard.press("Escape")

  await waitUntilSaved(page)
  // The locator is looked up anew at each try, so this waits until no upload mark is left, not
  // just until one of them is gone. Before that, the other device could ask for files that have
  // not arrived.
  await page.locator("[data-asset-upload]").first().waitFor({ state: "detached" })
  const there = await openNote(await app.openDevice(name), ids.Album)
  await there.locator(`[data-image-width="${width}"] img`).waitFor()
  // The length follows from silence(): 24000 samples at 8000 per second are three seconds.
  await there.locator("[data-audio-block]").getByText("0:03 ·").waitFor()
  await there.getByRole("button", { name: "Download and play" }).click()
  await there.locator("video").waitFor()
  expect(errors).toEqual([])
})

test("a copy has the pictures that were never on the page", async () => {
  const { page } = await showNotes([{ title: "Album" }])
  await addFiles(page, "Image", [await drawPicture(page, 400, 300)])
  // As if the picture stood further down, where it isn't drawn yet.
  await page.locator("img[data-asset]").evaluate(image => image.removeAttribute("data-asset"))
  await page.getByText("A line").click()
  for (const key of ["Escape", "ControlOrMeta+a"]) await page.keyboard.press(key)
  // Each round copies again, so a first copy that still lacks the data does not fail the test.
  await expect
    .poll(() =>
      page.evaluate(() => {
        const note = ({ clipboardData }: ClipboardEvent) => {
          document.body.dataset.copied = clipboardData!.getData("text/html")
        }
        addEventListener("copy", note, { once: true })
        // The copy event runs within this call, so the listener must be in place before it, and
        // the note can be read right after it.
        document.execCommand("copy")
        return document.body.dataset.copied
      }),
    )
    .toContain('<img src="data:image/')
})

test("who adds a file that is no good hears why, and writes on", async () => {
  const { page } = await showNotes([{ title: "Album" }])
  await addFiles(page, "File", [textFile("empty.txt", "text/plain", "")])
  await page.getByRole("alertdialog").getByText("The file is empty").waitFor()
  await page.keyboard.press("Enter")
  // Letters typed while the dialog is still there could go to it instead of the text.
  await page.getByRole("alertdialog").waitFor({ state: "detached" })
  await page.keyboard.type("Written on")
  await page.locator("[data-outline]").getByText("Written on").waitFor()
})

test("a page that still reads a picture asks before it goes", async () => {
  const { page } = await showNotes([{ title: "Album" }])
  const picture = await drawPicture(page, 60, 40)
  // The size of the picture is read once the page has been asked to close.
  await page.evaluate(() => {
    const read = createImageBitmap
    const asked = new Promise(resolve => addEventListener("beforeunload", resolve))
    // Holds back the reading until the page is asked to close, so the file is certain to be
    // unfinished at that moment.
    globalThis.createImageBitmap = async (file: ImageBitmapSource) => {
      await asked
      return read(file)
    }
  })
  await addFiles(page, "Image", [picture])
  await page.getByRole("status").getByText("Saving the file").waitFor()
  const question = page.waitForEvent("dialog")
  // With this option, close only asks the page and does not wait until it is gone, so the question
  // can be answered next.
  await page.close({ runBeforeUnload: true })
  await (await question).dismiss()
  // Dismissing means staying. The request to close has also released the held reading, so the
  // picture can now appear.
  await page.locator("[data-outline] img").waitFor()
})

test("a time in the text takes the video above it there", async () => {
  const { page } = await showNotes([{ title: "Film" }])
  const said: string[] = []
  // Does nothing until the request for the title arrives. From then on it holds the function that
  // lets the answer out.
  let answerAbout = () => {}
  await page.route(/youtube\.com\/oembed/, async route => {
    await new Promise<void>(resolve => {
      answerAbout = resolve
    })
    // The page asks from another origin, and without this header the browser would keep the answer
    // from it.
    const headers = { "access-control-allow-origin": "*" }
    await route.fulfill({ headers, json: { title: "A walk" } })
  })
  // Answers in place of the player: it passes each message on to /said at its own origin, where
  // the next route writes it down.
  const player =
    "<script>onmessage = ({ data }) => fetch('/said?' + encodeURIComponent(data))</script>"
  await page.route(/youtube\.com\/said/, route => {
    said.push(decodeURIComponent(new URL(route.request().url()).search.slice(1)))
    return route.fulfill({ body: "" })
  })
  await page.route(/youtube\.com\/embed/, route =>
    route.fulfill({ contentType: "text/html", body: player }),
  )

  const asked = page.waitForRequest(/oembed/)
  await choose(page, "Video")
  const dialog = page.getByRole("dialog")
  await dialog.getByRole("tab", { name: "Link" }).click()
  await dialog.getByRole("textbox").fill("https://youtu.be/abcdefghijk")
  await page.keyboard.press("Enter")
  await page.keyboard.press("Tab")
  await page.keyboard.type("At 12:30")
  const video = page.locator("[data-video-box]")
  await video.waitFor()
  // The video is inserted before its title is known.
  await asked
  answerAbout()
  await video.getByText("A walk").waitFor()
  await page.keyboard.press("Escape")
  await page.locator("[data-timestamp]").click()
  const address = () => video.locator("iframe").getAttribute("src")
  // 12:30 is 12 * 60 + 30 = 750 seconds.
  expect(await address()).toContain("start=750")
  await expect
    .poll(
      async () => {
        await page.locator("[data-timestamp]").click()
        return said.map(text => JSON.parse(text).func)
      },
      // Repeated, since a player that is still loading ignores the first messages.
      { interval: 2000 },
    )
    .toContain("playVideo")
})
