/**
 * Presses free places of a page at random, drags over its lines, or asks for a new task or note, and types or
 * pastes a few words there.
 */
import type { Page } from "playwright-core"
import { classIds } from "#model/objects/builtinClasses.ts"
import type { Random } from "../harness/random.ts"
import { openReady, outline, type TestApp, titleField } from "./browser.ts"
import { caretInSight } from "./caretInSight.ts"
import { typeAtPace } from "./fastHand.ts"
import { openWithNotes } from "./seedNotes.ts"
import { rememberPress, traceWords } from "./traceWords.ts"

const sentences = [
  "dad had a map",
  "fix the sink",
  "eggs and milk",
  "sandwich lakes",
  "kiss [me] now",
  "t w o",
  "xx, goggles",
]

/** Everything that commands of the page could have changed. */
const look = (page: Page) =>
  page.evaluate(() => ({
    place: location.hash,
    theme: document.documentElement.className,
    width: document.querySelector("[data-scroll] > div")?.className,
    open: document.querySelectorAll('[role="dialog"], [role="menu"], [data-right-panel]').length,
    sidebar: document.querySelector('[data-slot="sidebar"]')?.getAttribute("data-state"),
    favorites: document.querySelectorAll("[data-sidebar-favorite]").length,
  }))

/** How often the words appear in the page's own text, or in a title that was pressed. */
const timesWritten = async (page: Page, words: string): Promise<number> => {
  const lines = page.locator("[data-outline]:not([data-nested]) [data-block-text]")
  const title = titleField(page).filter({ visible: true })
  const texts = [
    ...(await lines.allInnerTexts()),
    (await title.count()) ? await title.first().inputValue() : "",
  ]
  return texts.join("\n").split(words).length - 1
}

const beBusy = (): void => {
  setTimeout(() => {
    const end = Date.now() + 5000
    while (Date.now() < end);
  })
}

/**
 * Leaves one tab for another. Playwright lets every tab believe that it has the focus, and a tab
 * with the focus doesn't show changes of others in the line with the caret.
 */
const changeTab = async (last: Page, next: Page): Promise<void> => {
  await last.evaluate(() => {
    document.hasFocus = () => false
    dispatchEvent(new Event("blur"))
  })
  await enterTab(next)
}

const enterTab = async (tab: Page): Promise<void> => {
  await tab.evaluate(() => {
    document.hasFocus = () => true
  })
  await tab.bringToFront()
}

/** A place in the main column with nothing to press. */
const freePlace = (page: Page, random: Random) =>
  page.evaluate(
    ([across, down]) => {
      const box = document.querySelector("[data-scroll]")!.getBoundingClientRect()
      const controls =
        "a, button, input, textarea, select, label, summary, [role=button], [role=link], [role=checkbox], [role=tab], [contenteditable], [data-block-text], [data-bullet], [data-property], [tabindex], nav, svg, img, canvas, .head-actions"
      const x = box.left + 2 + across! * (box.width - 18)
      const y = box.top + 2 + down! * (box.height - 4)
      const isFree = (hit: Element | null) =>
        hit?.closest("[data-scroll]") && !hit.closest(controls)?.closest("[data-scroll] *")
      const hit = document.elementFromPoint(x, y)
      const notePress = ({ target }: Event) =>
        Object.assign(globalThis, { wasFree: Boolean(isFree(target as Element)) })
      addEventListener("pointerdown", notePress, { capture: true, once: true })
      return isFree(hit) ? { x, y, hit: hit!.outerHTML.slice(0, 120) } : null
    },
    [random.next(), random.next()],
  )

type Hand = (page: Page, random: Random) => Promise<string | null>

/** Returns a description of the pressed place; null if there is no free one. */
const pressFree: Hand = async (page, random) => {
  const free = await freePlace(page, random)
  if (!free) return null
  await page.mouse.click(free.x, free.y)
  // On a page that is still being drawn, a property can have come under the pointer.
  if (!(await page.evaluate(() => (globalThis as { wasFree?: boolean }).wasFree))) return null
  return `${free.x},${free.y} on ${free.hit}`
}

/** The typed words replace the selected lines. */
const selectLines: Hand = async (page, random) => {
  const rows = page.locator(`${outline} [data-block-text]`).filter({ hasText: /^Line / })
  const count = await rows.count()
  if (count < 3) return null
  const index = random.below(count)
  // In its middle there can be a pasted link, which would open.
  await rows.nth(index).click({ position: { x: 4, y: 8 } })
  const steps = 1 + random.below(3)
  for (let step = 0; step < steps; step++) await page.keyboard.press("Shift+ArrowDown")
  return `${steps} lines from ${index} on, selected`
}

/** The same, but with the mouse from the margin. */
const dragOverLines: Hand = async (page, random) => {
  const rows = page.locator(`${outline} [data-block-text]`).filter({ hasText: /^Line / })
  const count = await rows.count()
  if (count < 4) return null
  const index = random.below(count - 3)
  const steps = 1 + random.below(3)
  await rows.nth(index + steps).scrollIntoViewIfNeeded()
  const first = await rows.nth(index).boundingBox()
  const last = await rows.nth(index + steps).boundingBox()
  if (!first || !last || first.y < 100) return null
  const x = random.pick([first.x - 50, first.x + first.width + 10])
  await page.mouse.move(x, first.y + first.height / 2)
  await page.mouse.down()
  const to = random.pick([x, last.x + random.below(200)])
  await page.mouse.move(to, last.y + last.height / 2, { steps: 1 + random.below(5) })
  await page.mouse.up()
  return `${steps} lines from ${index} on, dragged over from ${x}`
}

const overLines: readonly Hand[] = [selectLines, dragOverLines]

/** Puts the words on the clipboard as a link, as if they were copied from a page. */
const copyLink = (page: Page, words: string): Promise<void> =>
  page.evaluate(async text => {
    const html = `<p><a href="https://e.com/">${text}</a></p>`
    const formats = { "text/plain": new Blob([text]), "text/html": new Blob([html]) }
    const typed = Object.entries(formats).map(([type, data]) => [type, new Blob([data], { type })])
    await navigator.clipboard.write([new ClipboardItem(Object.fromEntries(typed))])
  }, words)

/** A title takes only the text. */
const isLinked = async (page: Page, words: string): Promise<boolean> => {
  const title = titleField(page).filter({ visible: true })
  const isTitle = (await title.count()) > 0 && (await title.first().inputValue()).includes(words)
  return isTitle || (await page.locator(`${outline} a`).getByText(words).count()) > 0
}

/** Asks for a new task or note on the page of tasks, as soon as that shows. Returns the fault. */
const addByKey = async (page: Page, random: Random, title: string): Promise<string | null> => {
  const key = random.pick(["t", "n"])
  const sections = page.locator("main .task-sections")
  await page.locator('[data-slot="sidebar"] a[href$="#/tasks"]').first().click()
  await sections.waitFor()
  const isReloaded = random.below(2) === 1
  if (isReloaded) {
    await page.reload({ waitUntil: "commit" })
    await sections.waitFor()
  }
  await page.waitForTimeout(random.pick([0, 80, 400]))
  await page.keyboard.press(key)
  await page.keyboard.type(title, { delay: 60 + random.below(60) })
  await page.keyboard.press("Enter")
  let times = 0
  for (let tries = 0; tries < 300 && times !== 1; tries++) {
    await page.waitForTimeout(100)
    times = await page.evaluate(added => {
      const { __outline } = globalThis as unknown as {
        __outline?: { getState(): { objects: ReadonlyMap<string, { title: string }> } }
      }
      const objects = [...(__outline?.getState().objects.values() ?? [])]
      return objects.filter(object => object.title === added).length
    }, title)
  }
  // A new note opens, and takes the next words.
  if (times && key === "n") await page.locator(`${outline} .ProseMirror-focused`).waitFor()
  const reloaded = isReloaded ? " after a reload" : ""
  return times === 1 ? null : `"${title}" is there ${times} times, by "${key}"${reloaded}`
}

/**
 * Returns a description of the fault, or undefined if there is none or nothing could be pressed.
 */
const pressAndWrite = async (
  page: Page,
  random: Random,
  words: string,
  press: Hand,
  before: string,
): Promise<string | null | undefined> => {
  const isPaste = press === pressFree && random.below(3) === 0
  if (isPaste) await copyLink(page, words)
  const pressed = await press(page, random)
  if (!pressed) return undefined
  await page.waitForTimeout(random.below(60))
  // Over selected lines, slow words have to be told from commands.
  const pause = 60 + random.below(overLines.includes(press) ? 330 : 60)
  // Selected lines are seen themselves.
  const seeCaret = async () => press !== pressFree || (await caretInSight(page)) !== null
  const wasSeen = await seeCaret()
  if (isPaste) await page.keyboard.press("Control+v")
  else if (overLines.includes(press)) {
    const devtools = await page.context().newCDPSession(page)
    await typeAtPace(devtools, words, pause)
    await devtools.detach()
  } else await page.keyboard.type(words, { delay: pause })
  // A page that is just opening may show its caret with the first letters.
  const isSeen = wasSeen || (await seeCaret())
  // If the text is still loading, the words only appear once it is there, which may take ten
  // seconds on a busy machine.
  const isWaiting = () => page.locator("textarea:focus:not(main *)").count()
  for (let tries = 0; tries < 600 && (await isWaiting()); tries++) await page.waitForTimeout(100)
  let after = ""
  let times = 0
  // After a reload the rest of the page appears later than its text.
  for (let tries = 0; tries < 50 && (after !== before || times !== 1); tries++) {
    await page.waitForTimeout(100)
    after = JSON.stringify(await look(page))
    times = await timesWritten(page, words)
  }
  const isWhole = times === 1 && (!isPaste || (await isLinked(page, words)))
  if (after === before && isWhole && isSeen) return null
  if (isWhole && !isSeen) return `"${words}" was typed where no caret showed, pressed ${pressed}`
  return `"${words}" stands ${times} times${isPaste ? " as a paste" : ""}, pressed ${pressed}\n${before}\n${after}`
}

const plain = Array.from({ length: 6 }, (_, index) => `Line ${index} of this note`)
const notes = [
  { title: "Short", lines: ["Only line"] },
  { title: "Long", lines: [...plain, { to: "Short" }, ...plain, ...plain] },
  { title: "Pictures", classId: classIds.tag, lines: ["About pictures"] },
  { title: "Ada", classId: classIds.person, lines: ["Met in May", { to: "Long" }] },
  { title: "Paint", classId: classIds.task, lines: ["Blue"] },
  { title: "Sea", classId: classIds.book, lines: [] },
]

/** Returns descriptions of all faults. */
export const pressRandomly = async (
  app: TestApp,
  random: Random,
  presses: number,
  tell: (fault: string, page: Page) => Promise<unknown> = async () => {},
): Promise<string[]> => {
  const viewport = { width: 1280, height: 900 }
  const name = `Presser ${crypto.randomUUID().slice(0, 8)}`
  const permissions = ["clipboard-read", "clipboard-write"]
  const { device, ids } = await openWithNotes(app, name, notes, { viewport, permissions })
  await device.addInitScript(rememberPress)
  /** Sometimes delays code, as on a slow connection. */
  const openTab = async () => {
    const tab = await openReady(device)
    await tab.route("**/assets/*.js", async route => {
      await new Promise(resolve => setTimeout(resolve, random.pick([0, 0, 0, 300])))
      await route.continue().catch(() => {})
    })
    return tab
  }
  let page = await openTab()
  let other = await openTab()
  await changeTab(other, page)
  const day = new Date(Date.now() + 86_400_000 * 40).toISOString().slice(0, 10)
  const places = ["/journal", `/journal/${day}`, ...Object.values(ids).map(id => `/o/${id}`)]
  const open = (place: string) =>
    page.evaluate(hash => {
      location.hash = hash
    }, place)
  /**
   * Closes the tab right after the last letter. The words must then appear in the other one. If the
   * tab is busy, the browser ends it without telling its page.
   */
  const closeTab = async (place: string, words: string): Promise<string | null> => {
    if (random.below(2)) await page.evaluate(beBusy)
    await page.close()
    page = other
    await enterTab(page)
    await open(place)
    let times = 0
    for (let tries = 0; tries < 300 && times !== 1; tries++) {
      await page.waitForTimeout(100)
      times = await timesWritten(page, words)
    }
    return times === 1 ? null : `"${words}" stands ${times} times after its tab was closed`
  }
  /**
   * Whether the server has put the words beside the line as another version. It does so when both
   * tabs write in one line and the second one doesn't show the first one's words yet.
   */
  const isSetAside = (words: string): boolean => {
    const sql = `SELECT 1 FROM conflicts JOIN objects ON objects.id = object_id
      WHERE instr(changes, ?) AND space_id = (SELECT space_id FROM objects WHERE id = ?)`
    return app.server.store!.db.prepare(sql).get(`${words}\\"`, ids.Long) !== undefined
  }
  /** Tells a loss from words that were only counted too early. */
  const comesLater = async (words: string): Promise<string> => {
    for (let seconds = 1; seconds <= 60; seconds++) {
      await page.waitForTimeout(1000)
      if ((await timesWritten(page, words)) === 1) return `They stood there ${seconds} s later.`
    }
    return "They weren't there a minute later either."
  }
  const faults: string[] = []
  let pressed = 0
  /**
   * The ways to open a page, and how long the user looks at it. Some press before the text is
   * there.
   */
  const arrivals = {
    "a link": () => page.waitForTimeout(random.pick([80, 400])),
    "a reload": async () => {
      await page.reload({ waitUntil: "commit" })
      await page.locator("[data-scroll]").waitFor()
      await page.waitForTimeout(random.pick([0, 80, 400]))
    },
    "another page": async (place: string) => {
      await open(random.pick(places))
      await page.waitForTimeout(random.below(200))
      await open(place)
      await page.waitForTimeout(random.pick([80, 400]))
    },
  }
  while (pressed < presses) {
    if (random.below(3) === 0) {
      ;[page, other] = [other, page]
      await changeTab(other, page)
    }
    if (random.below(8) === 0) {
      const fault = await addByKey(page, random, `Errand ${pressed} of mine`)
      pressed++
      if (fault) faults.push(`${pressed} ${fault}`)
      if (fault) await tell(fault, page)
      // These pages have another width than notes.
      await open("/journal")
      await page.locator(outline).first().waitFor()
      continue
    }
    const place = random.pick(places)
    const way = random.pick(["a link", "a link", "a reload", "another page"] as const)
    const press = place.endsWith(ids.Long!) ? random.pick([pressFree, ...overLines]) : pressFree
    await open(place)
    try {
      await page.waitForFunction(hash => location.hash.startsWith(`#${hash}`), place)
    } catch (cause) {
      // The same address means that the page no longer answers.
      faults.push(`after ${pressed} presses ${place} led to ${page.url()}`)
      throw new Error(faults.join("\n"), { cause })
    }
    const before = JSON.stringify(await look(page))
    await arrivals[way](place)
    if (overLines.includes(press)) {
      await page.locator(`${outline} [data-block-text]`).first().waitFor()
      await page.waitForTimeout(300)
    }
    await page.evaluate(
      share => {
        const scroller = document.querySelector("[data-scroll]")!
        scroller.scrollTop = share * (scroller.scrollHeight - scroller.clientHeight)
      },
      random.pick([0, 0, random.next(), 1]),
    )
    const words = `${random.pick(sentences)} ${pressed}`
    let fault = await pressAndWrite(page, random, words, press, before)
    if (fault === undefined) continue
    pressed++
    if (fault === null && random.below(10) === 0) {
      fault = await closeTab(place, words)
      other = await openTab()
      await changeTab(other, page)
    }
    if (fault === null || isSetAside(words)) continue
    const title = Object.keys(ids).find(name => place.endsWith(ids[name]!)) ?? place
    const trace = await traceWords(app, device, words)
    const later = await comesLater(words)
    faults.push(`${pressed} ${title} by ${way}: ${fault}\n${later}\n${trace}`)
    await tell(faults.at(-1)!, page)
    await open("/journal")
    await page.reload()
    await page.locator(outline).first().waitFor()
  }
  return faults
}
