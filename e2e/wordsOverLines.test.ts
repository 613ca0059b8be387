/** Whoever selects lines and types has the whole word in their place, and the lines back by one undo. */
import { setTimeout } from "node:timers/promises"
import type { CDPSession, Page } from "playwright-core"
import { afterAll, beforeAll, expect, test } from "vitest"
import { createRandom, type Random } from "../harness/random.ts"
import { openApp, outline, type TestApp } from "./browser.ts"
import { press } from "./fastHand.ts"
import { shareDevice } from "./seedNotes.ts"

/** Set these to test for longer, or to repeat a failed run. */
const { WORDS = 15, SEED = 7106 } = process.env

let app: TestApp
beforeAll(async () => {
  app = await openApp()
})
afterAll(() => app.close())

/**
 * Takes a function because `app` is still unset when this line runs; `beforeAll` fills it in
 * later.
 */
const showNotes = shareDevice(() => app, { viewport: { width: 1280, height: 900 } })

/**
 * Five distinct lines of one letter, so that a text alone names a line, and `from` and `to` can be
 * passed around as texts.
 */
const plan = ["a", "b", "c", "d", "e"]

/** Their first letters are commands that answer at once, that wait, that need two keys, and none. */
const words = [
  ..."Goats|Dusk fell|did you know|just|Kind words|km|ok|Tja|the end|oops|great|gate|Zoo|copy|more".split(
    "|",
  ),
  ..."open|a new day|xx, no|40 eggs|2 l milk|Fox|high|red|jk ok|Oxen|JavaScript|zz top|thread".split(
    "|",
  ),
]

/**
 * The pattern is anchored at both ends, so "a" doesn't find a longer line that has an "a" in it.
 * The text goes in unescaped and must therefore be free of signs with a meaning in regular
 * expressions.
 */
const row = (page: Page, text: string) =>
  page.locator(`${outline} [data-block-text]`).filter({ hasText: new RegExp(`^${text}$`) })

/**
 * Each way has to leave the lines from `from` to `to` selected, both included. `count` is the
 * number of these lines, which the keys need because they can't aim at `to`. The names are looked
 * up at random by `writeOverLines` and appear in its messages.
 */
const selections: Readonly<
  Record<string, (page: Page, from: string, to: string, count: number) => Promise<unknown>>
> = {
  "dragged over": async (page, from, to) => {
    // Both places are measured before the button goes down, so that nothing has to be looked up in
    // the middle of the drag.
    const first = (await row(page, from).boundingBox())!
    const last = (await row(page, to).boundingBox())!
    await page.mouse.move(first.x + 4, first.y + first.height / 2)
    await page.mouse.down()
    // Four steps give the page moves in between, as a hand would, instead of one jump to the last
    // line.
    await page.mouse.move(last.x + 3, last.y + last.height / 2, { steps: 4 })
    await page.mouse.up()
  },
  "by keys": async (page, from, _, count) => {
    await row(page, from).click()
    // Escape only lets go of the line, and the arrows choose one.
    const steps = from === plan.at(-1) ? ["ArrowUp", "ArrowDown"] : ["ArrowDown", "ArrowUp"]
    // The two arrows go one line away and come back, so that the selection ends on `from`. The
    // last line has none below it, which is why "e" goes up first.
    for (const key of ["Escape", ...steps]) await page.keyboard.press(key)
    // Starts at 1 because the arrows have already selected one line: a count of 3 from "b" needs
    // two presses to reach "d".
    for (let more = 1; more < count; more++) await page.keyboard.press("Shift+ArrowDown")
  },
  "by Shift and a press": async (page, from, to) => {
    await row(page, from).click()
    await row(page, to).click({ modifiers: ["Shift"] })
  },
}

/** Types with these pauses as the page sees them, while it may be busy with the keys before. */
const typeSlowly = async (devtools: CDPSession, text: string, pauses: readonly number[]) => {
  // Each key is due at the start plus the sum of the pauses so far, not at a time counted from the
  // key before, so delays don't add up. With pauses of 100 and 50, keys are due at 100 and 150; if
  // the first is sent at 120, the second waits for 30. `pauses` needs an entry for each character.
  let time = Date.now()
  const sent: Promise<unknown>[] = []
  for (const [index, key] of [...text].entries()) {
    time += pauses[index]!
    await setTimeout(Math.max(time - Date.now(), 0))
    // Not awaited here, or a busy page would hold back the next key and stretch the pauses.
    sent.push(...press(devtools, key, time))
  }
  // The caller goes on once the browser has answered for all the keys.
  await Promise.all(sent)
}

/**
 * Gathers what a letter could change outside the lines if it ran as a command: the address, the
 * look, open dialogs, menus and panels, the sidebar and the favorites. Comparing two of these
 * finds a command that left the text itself right.
 */
const look = (page: Page) =>
  page.evaluate(() => [
    location.hash,
    document.documentElement.className,
    document.querySelectorAll('[role="dialog"], [role="menu"], [data-right-panel]').length,
    document.querySelector('[data-slot="sidebar"]')?.getAttribute("data-state"),
    document.querySelectorAll("[data-sidebar-favorite]").length,
  ])

const linesOf = (page: Page) => page.locator(`${outline} [data-block-text]`).allInnerTexts()

/**
 * The ids show whether an undo brought back the same blocks, and not just new ones with the same
 * text.
 */
const linesWithIds = (page: Page) =>
  page
    .locator(`${outline} [data-block-id]`)
    .evaluateAll(blocks =>
      blocks.map(block => [block.getAttribute("data-block-id"), block.textContent]),
    )

/** Returns what went wrong, or null. */
const writeOverLines = async (page: Page, devtools: CDPSession, random: Random) => {
  const from = random.below(plan.length)
  const way = random.pick(Object.keys(selections))
  // The mouse selects the text of a line alone.
  const least = way === "by keys" ? 1 : 2
  // Two lines from "e" on would be 4 + 2 > 5, so there is nothing to select, and null counts as
  // nothing wrong.
  if (from + least > plan.length) return null
  // The count stays within the plan. From "b" with at least 2 lines, 5 - 1 - 2 + 1 = 3 choices are
  // left, which are 2, 3 or 4 lines, and 4 ends on "e".
  const count = least + random.below(plan.length - from - least + 1)
  const selected = plan.slice(from, from + count)
  // Read before anything is selected, as this is what the undo has to restore.
  const before = [await look(page), await linesWithIds(page)]
  await selections[way]!(page, selected[0]!, selected.at(-1)!, count)
  const isSelected = () => page.locator("[data-selected]").allInnerTexts()
  // Typing before the selection is there would test something else, so this waits for it.
  await expect.poll(isSelected).toEqual(selected)
  const word = random.pick(words)
  // The word is spread into characters just as in `typeSlowly`, so that both agree on the number
  // of pauses.
  const pauses = [...word].map(() => random.below(400))
  await typeSlowly(devtools, word, pauses)
  const told = `"${word}" over ${selected.join("")}, ${way}, with pauses of ${pauses.join(" ")}`
  // For "just" over three lines from "b" this is a, just, e.
  const after = [...plan.slice(0, from), word, ...plan.slice(from + count)]
  // What still waits would run now.
  await setTimeout(700)
  const lines = await linesOf(page)
  const isWhole = lines.join("|") === after.join("|")
  const isSame = JSON.stringify(await look(page)) === JSON.stringify(before[0])
  // Returns without an undo, so the page stays as the fault left it. The caller goes on with a
  // fresh one.
  if (!isWhole || !isSame) return `${told}, left ${lines.join("|")} at ${(await look(page)).join()}`
  // Pressed once: if the word and the removal of the lines were separate steps, the comparison
  // below would fail.
  await page.keyboard.press("Control+z")
  const back = [await look(page), await linesWithIds(page)]
  // Lets go of the lines for the next word. `back` has been read by then, so this has no part in
  // the result.
  await page.keyboard.press("Escape")
  return JSON.stringify(back) === JSON.stringify(before)
    ? null
    : `${told}, came back as ${JSON.stringify(back)}`
}

test("words typed at any pace on a slow machine are whole, and one undo takes them back", {
  timeout: 3_600_000,
}, async () => {
  const random = createRandom(Number(SEED))
  const faults: string[] = []
  // A page serves for word after word until one goes wrong. Then new notes are made, so that one
  // fault doesn't cause the next.
  for (let done = 0; done < Number(WORDS); done++) {
    const { page, device } = await showNotes([{ title: "Plan", lines: plan }])
    const devtools = await device.newCDPSession(page)
    // Makes the page six times slower, so that keys arrive while it is still at work on earlier
    // ones.
    await devtools.send("Emulation.setCPUThrottlingRate", { rate: 6 })
    let fault: string | null = null
    while (done < Number(WORDS) && !fault) {
      fault = await writeOverLines(page, devtools, random)
      done++
    }
    await devtools.send("Emulation.setCPUThrottlingRate", { rate: 1 })
    await devtools.detach()
    if (fault) {
      faults.push(fault)
      await page.keyboard.press("Escape")
      await page.keyboard.press("Escape")
    }
  }
  // Compared as a list, so that a failure shows all the faults with their words, ways and pauses.
  expect(faults).toEqual([])
})

/**
 * Replaces what is being composed and puts the caret behind it. An empty text takes the composed
 * letters back.
 */
const composeTo = (devtools: CDPSession, text: string) => {
  const range = { selectionStart: text.length, selectionEnd: text.length }
  return devtools.send("Input.imeSetComposition", { text, ...range })
}

/** Composes with a long pause behind each letter, as a child does. */
const composeSlowly = async (devtools: CDPSession, keys: string, text: string) => {
  // Each step sends the whole beginning again, not one more letter: "kita" goes as k, ki, kit,
  // kita. The text that is inserted at the end then takes the place of these letters.
  for (let end = 1; end <= keys.length; end++) {
    await composeTo(devtools, keys.slice(0, end))
    await setTimeout(600)
  }
  await devtools.send("Input.insertText", { text })
}

test("words that an input method composes slowly are whole, too", async () => {
  const { page, device } = await showNotes([{ title: "Plan", lines: plan }])
  const devtools = await device.newCDPSession(page)
  const before = await look(page)
  // The first letters delete, step, tick, fold, mark, open, copy and change the look.
  const composed = {
    dajia: "大家",
    kita: "北",
    jibun: "自分",
    tabi: "旅",
    hai: "はい",
    fuji: "富士",
    d: "的",
  }
  for (const [keys, text] of Object.entries({ ...composed, oka: "丘", cai: "菜", asa: "朝" })) {
    await selections["by Shift and a press"]!(page, "b", "d", 3)
    await composeSlowly(devtools, keys, text)
    await expect.poll(() => linesOf(page), { message: keys }).toEqual(["a", text, "e"])
    // Shows that the caret stands right behind the composed word.
    await page.keyboard.type("!")
    await expect.poll(() => linesOf(page), { message: keys }).toEqual(["a", `${text}!`, "e"])
    // One undo takes back the word with its "!" and brings back b, c and d.
    await page.keyboard.press("Control+z")
    await expect.poll(() => linesOf(page), { message: keys }).toEqual(plan)
    expect(await look(page)).toEqual(before)
    await page.keyboard.press("Escape")
  }
})

test("a letter alone that an input method composes is a command, and one writes on behind it", async () => {
  const { page, device } = await showNotes([{ title: "Plan", lines: plan }])
  const devtools = await device.newCDPSession(page)
  const compose = (text: string) => composeTo(devtools, text)
  const isSelected = () => page.locator("[data-selected]").allInnerTexts()
  await selections["by Shift and a press"]!(page, "b", "c", 2)
  // The second text is the first one grown by a letter, and that letter has to count as one more
  // step: from b and c, "j" leads to d and "jj" to e.
  for (const [letters, next] of [
    ["j", "d"],
    ["jj", "e"],
  ] as const) {
    await compose(letters)
    await expect.poll(isSelected).toEqual([next])
  }
  await compose("")
  await page.keyboard.press("ArrowUp")
  await expect.poll(isSelected).toEqual(["d"])
  await compose("d")
  await expect.poll(() => linesOf(page)).toEqual(["a", "b", "c", "e"])
  await compose("")
  // With "d" deleted, the caret is at the end of the line above, so "ar" turns "c" into "car".
  await page.keyboard.type("ar")
  await expect.poll(() => linesOf(page)).toEqual(["a", "b", "car", "e"])
  // Copying can't be taken back, so that this letter is text.
  await selections["by Shift and a press"]!(page, "a", "b", 2)
  await compose("o")
  // As long as the wait in `writeOverLines`, so that a command still waiting for its time would
  // have run before the text is inserted.
  await setTimeout(700)
  await devtools.send("Input.insertText", { text: "o" })
  await expect.poll(() => linesOf(page)).toEqual(["o", "car", "e"])
})

/**
 * `letter` is the finished one, such as "ô", and `sign` is the accent shown until it comes.
 */
type Accent = (devtools: CDPSession, sign: string, letter: string) => Promise<unknown>

/** How "^" and "o" become "ô". */
const accents: Readonly<Record<string, Accent>> = {
  // Nothing is composed here: a dead key comes first, then the finished letter as a key of its
  // own.
  Windows: async (devtools, _, letter) => {
    await Promise.all(press(devtools, "Dead"))
    await setTimeout(300)
    await Promise.all(press(devtools, letter))
  },
  // The sign is composed behind the dead key, and the finished letter replaces it.
  Chromium: async (devtools, sign, letter) => {
    await Promise.all(press(devtools, "Dead"))
    await composeTo(devtools, sign)
    await setTimeout(300)
    await devtools.send("Input.insertText", { text: letter })
  },
  // The composition is emptied before the letter is inserted, so for a moment there is neither a
  // sign nor a letter.
  Firefox: async (devtools, sign, letter) => {
    await Promise.all(press(devtools, "Dead"))
    await composeTo(devtools, sign)
    await setTimeout(300)
    await composeTo(devtools, "")
    await devtools.send("Input.insertText", { text: letter })
  },
  // There is no dead key here, so the composed sign is the first thing the page hears of.
  Safari: async (devtools, sign, letter) => {
    await composeTo(devtools, sign)
    await setTimeout(300)
    await devtools.send("Input.insertText", { text: letter })
  },
}

test.each(Object.entries(accents))(
  "a word with an accent is whole, too (%s)",
  async (_, accent) => {
    const { page, device } = await showNotes([{ title: "Plan", lines: plan }])
    const devtools = await device.newCDPSession(page)
    // The letter before marks, opens a menu, or deletes the lines and leads into another one.
    for (const word of ["hôtel", "môle", "dôme", "ôter"]) {
      await selections["by Shift and a press"]!(page, "b", "d", 3)
      for (const letter of word) {
        // Each letter is awaited before the next, so the accent meets a page that has already had
        // the letter before it.
        if (letter === "ô") await accent(devtools, "^", letter)
        else await Promise.all(press(devtools, letter))
      }
      await expect.poll(() => linesOf(page), { message: word }).toEqual(["a", word, "e"])
      await page.keyboard.press("Control+z")
      await expect.poll(() => linesOf(page), { message: word }).toEqual(plan)
      await page.keyboard.press("Escape")
    }
  },
)

test("over selected lines one can also dictate, and signs have their effects", async () => {
  const { page, device } = await showNotes([{ title: "Plan", lines: plan }, { title: "Garden" }])
  const devtools = await device.newCDPSession(page)
  // Inserts the text without any key, so code that listens for keys alone would miss it.
  const insert = (text: string) => () => devtools.send("Input.insertText", { text })
  const link = async () => {
    await page.keyboard.type("[[Gard", { delay: 100 })
    // Enter takes a suggestion, so the list has to be there first. The "s" then lands behind the
    // link, which makes "Garden" into "Gardens".
    await page.locator("[data-suggest] [role=option]").first().waitFor()
    await page.keyboard.press("Enter")
    await page.keyboard.type("s")
  }
  for (const [write, text] of [
    [insert("spoken words"), "spoken words"],
    [insert("☺"), "☺"],
    [link, "Gardens"],
    [() => page.keyboard.type("- eggs", { delay: 100 }), "eggs"],
  ] as const) {
    await selections["dragged over"]!(page, "b", "d", 3)
    await write()
    await expect.poll(() => linesOf(page)).toEqual(["a", text, "e"])
    // A link or a list sign may take more than one undo, so this goes on until five lines are
    // back, and the next check compares their texts.
    while ((await linesOf(page)).length < plan.length) await page.keyboard.press("Control+z")
    expect(await linesOf(page)).toEqual(plan)
    await page.keyboard.press("Escape")
  }
})
