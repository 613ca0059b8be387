/*
 * Drives an outline in a real browser page and checks what mouse, keyboard and touch do to it. One
 * playground and one page serve the whole run, so a test first calls show, which ends editing,
 * scrolls to the top, empties the undo history and puts in a new tree. Input then goes through the
 * mouse, keyboard or touch events, or straight into the page's playground object where a gesture
 * isn't the point. Results are read back from the drawn rows or from the store, mostly through
 * locators built from block ids.
 */
import type { Locator, Page } from "playwright-core"
import { afterAll, expect, test } from "vitest"
import type { BlockSpec } from "../src/model/blocks/block.ts"
import { openForAllTests } from "./beginAnew.ts"
import { openPlayground, type Playground } from "./playground.ts"

let playground: Playground
let page: Page

// The playground and the page are assigned in this callback, so helpers may use them only once a
// test is running, not while the file loads.
openForAllTests(async () => {
  playground = await openPlayground("outline.html?lang=en")
  page = playground.page
  return playground.page.context()
})

// The optional call covers a playground that failed to open, where the variable is still
// undefined.
afterAll(() => playground?.close())

/**
 * The text defaults to the id, so line("a") reads "a". An empty text gives an empty content list,
 * not a text node with nothing in it. The additional fields are spread last and therefore win over
 * the ones set here.
 */
const line = (id: string, text = id, more: Partial<BlockSpec> = {}): BlockSpec => ({
  id,
  content: text ? [{ type: "text", text }] : [],
  ...more,
})

interface Point {
  readonly x: number
  readonly y: number
}

interface Shown {
  readonly scope?: string
  readonly part?: string
}

/**
 * The function around the script lets several statements with their own constants run as one
 * expression. It returns nothing by itself, so the value of the last statement does not come back
 * to the test.
 */
const inPage = (script: string) =>
  page.evaluate(`(() => {
    ${script}
  })()`)

/**
 * Editing ends before the tree is replaced, so no caret from the previous test is left in it. A
 * part only changes the key of the tree, as in "note#part", while the pane keeps the plain "note"
 * as its object. A missing scope is turned into null because JSON would drop an undefined one, as
 * it does with the part.
 */
const show = (specs: readonly BlockSpec[], { scope, part }: Shown = {}) =>
  inPage(`
    playground.setEditing(null)
    for (const box of document.querySelectorAll("[data-scroll]")) box.scrollTop = 0
    playground.store.setState({ undoStack: [], redoStack: [] })
    playground.setTree("note${part ? `#${part}` : ""}", playground.treeFromSpecs(${JSON.stringify(specs)}, 0))
    playground.setPane("main", ${JSON.stringify({ objectId: "note", scope: scope ?? null, part })})`)

const block = (id: string): Locator => page.locator(`[data-block-id="${id}"]`)
/**
 * A block's element also contains its nested blocks. The child combinator picks only the row of
 * the block itself, so row("a") does not match the rows of its children too.
 */
const row = (id: string): Locator => block(id).locator("> [data-block-row]")
const text = (id: string): Locator => row(id).locator("[data-block-text]")

const editedId = () => page.evaluate("playground.store.getState().editing?.id ?? null")
const selectedIds = () => page.evaluate("playground.store.getState().selectedList")

test("numbered lists count blocks that stand together, also when one is zoomed into", async () => {
  const numbered = { kind: "numbered" } as const
  const list = [
    line("a", "a", numbered),
    line("b", "b", numbered),
    line("c"),
    line("d", "d", numbered),
  ]
  // Bullets without a number give null, which keeps the positions in the list in step with the
  // rows.
  const numbers = () =>
    page
      .locator("[data-bullet]")
      .evaluateAll(bullets => bullets.map(each => each.getAttribute("data-number")))
  await show(list)
  expect(await numbers()).toEqual(["1", "2", null, "1"])
  // With "c" numbered too, the runs 1, 2 and 1 join into a single one from 1 to 4.
  await playground.dispatch({ type: "setKind", ids: ["c"], kind: "numbered" })
  expect(await numbers()).toEqual(["1", "2", "3", "4"])
  // Only "b" is on the page now, yet it keeps the 2 that it has among its siblings.
  await show(list, { scope: "b" })
  expect(await numbers()).toEqual(["2"])
})

test("a press on a row puts the caret there, selects it, or leaves the caret alone", async () => {
  await show([
    line("a"),
    line("b", "b", { kind: "todo" }),
    line("c", "", { kind: "divider" }),
    line("d"),
  ])
  await text("a").click()
  // The caret is in "a" at this point. The mark typed after the checkbox is pressed must still
  // land there.
  await row("b").getByRole("checkbox").click()
  expect(await row("b").getByRole("checkbox").getAttribute("aria-checked")).toBe("true")
  await page.keyboard.type("!")
  expect(await text("a").innerText()).toBe("a!")
  await text("d").click({ modifiers: ["Shift"] })
  expect(await selectedIds()).toEqual(["a", "b", "c", "d"])
  await row("c").click()
  expect([await editedId(), await selectedIds()]).toEqual([null, ["c"]])
  // The arrow moves the selection from "c" to "b", which then is the fixed end that the Shift
  // press extends to "c".
  await page.keyboard.press("ArrowUp")
  await row("c").click({ modifiers: ["Shift"] })
  expect(await selectedIds()).toEqual(["b", "c"])
  await row("c").click()
  // From the selected divider the arrow selects "b", and Enter puts the caret into it.
  await page.keyboard.press("ArrowUp")
  await page.keyboard.press("Enter")
  expect(await editedId()).toBe("b")
})

test("the buttons that paste bring the caret to their line, and leave selected blocks alone", async () => {
  await show([line("a"), line("b"), line("c")])
  await text("a").click()
  // The caret starts in "a", so each of the two buttons has to move it to pass.
  for (const [id, button] of [
    ["b", "right"],
    ["c", "middle"],
  ] as const) {
    await text(id).click({ button })
    expect(await editedId()).toBe(id)
  }
  // Escape turns the edited "c" into a selected block. The right button must then keep that
  // selection and not start editing.
  await page.keyboard.press("Escape")
  await text("c").click({ button: "right" })
  expect(await selectedIds()).toEqual(["c"])
})

test("a press beside the text that is edited leaves the caret in it", async () => {
  await show([line("a"), line("b"), line("quote", "quote", { kind: "quote" })])
  // The count puts a number beside the text of "b", so the press below is also tried on a row with
  // something at its right edge.
  await inPage(`playground.setRefCounts("note", new Map([["b", 1]]))`)
  for (const id of ["b", "quote"]) {
    await text(id).getByText(id).click()
    // Four pixels in from the right edge and halfway down is inside the row but beside its short
    // text. The mark has to come out as the last character, as in "quote!".
    const { x, y, width, height } = (await row(id).boundingBox())!
    await page.mouse.click(x + width - 4, y + height / 2)
    await page.keyboard.type("!")
    expect(await text(id).innerText()).toBe(`${id}!`)
  }
})

test("what others refer to stays as wide as it was", async () => {
  const src = "https://www.youtube.com/watch?v=abcdefghijk"
  const video = { src, provider: "youtube", videoId: "abcdefghijk" }
  const parts = [
    line("video", "", { kind: "video", props: video }),
    line("file", "", { kind: "file", props: { assetId: "0".repeat(64), name: "a.pdf" } }),
    line("bookmark", "", { kind: "bookmark", props: { src } }),
    line("divider", "", { kind: "divider" }),
  ]
  await show(parts)
  const shown = ".video-frame, .file-card, .bookmark-card, .row-divider"
  // Waits for all four frames and cards, so that the widths measured later pair up with the blocks
  // by index.
  await expect.poll(() => page.locator(shown).count()).toBe(4)
  const refer = (count: number) => {
    const counts = parts.map(({ id }) => [id, count])
    return inPage(`playground.setRefCounts("note", new Map(${JSON.stringify(counts)}))`)
  }
  await refer(0)
  const widths = () =>
    page.locator(shown).evaluateAll(all => all.map(each => each.getBoundingClientRect().width))
  const before = await widths()
  await refer(2)
  // The fourth number is the last to wait for. Measuring sooner could compare the old layout with
  // itself.
  await page.locator(".row-references").nth(3).waitFor()
  // Except for the space of the number beside it.
  for (const [at, width] of (await widths()).entries())
    expect(width).toBeGreaterThan(before[at]! - 40)
})

test("a time in the text is a link where the video shows that it leads to", async () => {
  const below = [line("note", "from 1:05 on")]
  await show([line("film", "", { kind: "video", props: {}, children: below })])
  await text("note").locator("[data-timestamp]").waitFor()
  // Zoomed into the note, the video above it is not shown, so the time has nothing to lead to and
  // stays plain text. Reading the text comes first because it waits for the row, while a count is
  // taken at once.
  await show([line("film", "", { kind: "video", props: {}, children: below })], { scope: "note" })
  expect(await text("note").innerText()).toBe("from 1:05 on")
  expect(await text("note").locator("[data-timestamp]").count()).toBe(0)
})

test("beside the text the nearest place in it is meant", async () => {
  const code = "one\ntwo\nthree"
  await show([line("a", "a longer line"), line("b"), line("code", code, { kind: "code" })])
  await inPage(`playground.setRefCounts("note", new Map([["b", 1]]))`)
  const { x, y, height } = (await text("code").boundingBox())!
  // Both presses hit the left edge of the middle line. The first gives "?two", and the second
  // returns to the start of that line and gives "!?two".
  for (const mark of ["?", "!"]) {
    await page.mouse.click(x + 4, y + height / 2)
    await page.keyboard.type(mark)
  }
  const written = await text("code").locator("[data-block-editor]").innerText()
  expect(written).toBe("one\n!?two\nthree")

  // Offset 10 lies far beyond the single letter of "b", so going down has to end behind that
  // letter.
  await page.evaluate(`playground.setEditing({ id: "a", caret: 10, pane: "main" })`)
  await page.keyboard.press("ArrowDown")
  await page.keyboard.type("!")
  expect(await text("b").innerText()).toBe("b!")

  const whole = (await text("a").boundingBox())!
  // The drag starts near the right edge and ends left of the text, which must select the whole
  // line, so typing replaces it. In the first round the caret is still in "b"; in the second "a"
  // is already being edited.
  for (const words of ["first at rest", "then while it is edited"]) {
    await page.mouse.move(whole.x + whole.width - 10, whole.y + 14)
    await page.mouse.down()
    await page.mouse.move(whole.x - 10, whole.y + 14)
    await page.mouse.up()
    await page.keyboard.type(words)
    expect(await text("a").innerText()).toBe(words)
  }
})

test("selected text is dragged as it is, however quickly", async () => {
  await show([line("a", "first second third")])
  const { x, y } = (await text("a").boundingBox())!
  const selected = () => page.evaluate(() => String(getSelection()))
  await page.mouse.dblclick(x + 60, y + 14)
  // A double click may take the space after the word along on some platforms, so only the trimmed
  // text is compared with "second". Later the untrimmed selection has to stay exactly the same.
  const word = await selected()
  expect(word.trim()).toBe("second")
  await page.mouse.down()
  // A single jump of 900 pixels with no steps between. If the press had begun a new selection,
  // this move would have changed it.
  await page.mouse.move(x + 900, y + 14)
  expect(await selected()).toBe(word)
  await page.mouse.up()
})

test("what several clicks select stays selected when the mouse leaves the text", async () => {
  await show([line("a", "first words")])
  // The rounds build on each other: the double click replaces "first" and leaves "! words", then
  // the triple click replaces that whole line with "!".
  for (const [clickCount, result] of [
    [2, "! words"],
    [3, "!"],
  ] as const) {
    const { x, y } = (await text("a").boundingBox())!
    // All clicks but the last are complete. The last one is pressed separately so that the button
    // is still down while the mouse leaves the text.
    await page.mouse.click(x + 4, y + 14, { clickCount: clickCount - 1 })
    await page.mouse.down({ clickCount })
    await page.mouse.move(x - 10, y + 14)
    await page.mouse.up({ clickCount })
    await page.keyboard.type("!")
    expect(await text("a").innerText()).toBe(result)
  }
})

test("nothing moves when the caret comes into a row", async () => {
  const kinds = [
    undefined,
    "h1",
    "h2",
    "h3",
    "h4",
    "quote",
    "callout",
    "todo",
    "done",
    "code",
  ] as const
  const words = "words that fill more than one line ".repeat(8).trim()
  // Each kind is tried with an empty row and with one that wraps. The ids stay unique because the
  // empty one is just the index, such as "3", and the other is "3long".
  const rows = kinds.flatMap((kind, index) => {
    const more = kind ? { kind } : {}
    return ["", words].map(content => line(`${index}${content && "long"}`, content, more))
  })
  await show(rows)
  const heights = () =>
    page
      .locator("[data-block-row]")
      .evaluateAll(all => all.map(each => each.getBoundingClientRect().height))
  const before = await heights()
  // Guards against rows that collapse when empty, which the comparison alone would accept if they
  // were equally low before and after.
  expect(Math.min(...before)).toBeGreaterThanOrEqual(28)
  for (const { id } of rows) {
    await page.evaluate(`playground.setEditing({ id: "${id}", caret: "end", pane: "main" })`)
    await row(id!).locator("[contenteditable]").waitFor()
    // Compares all rows and not only the edited one, so a row that changes when the caret leaves
    // it is noticed too.
    expect(await heights()).toEqual(before)
  }
})

test("folding a branch over the caret takes the caret to the branch", async () => {
  // The caret is two levels down, so it has to go to the folded "a" and not to "b", which is
  // hidden as well.
  await show([line("a", "a", { children: [line("b", "b", { children: [line("c")] })] })])
  await text("c").click()
  await row("a").hover()
  await row("a").getByRole("button", { name: "Fold" }).click()
  await page.keyboard.type("!")
  expect(await text("a").innerText()).toBe("a!")
})

test("below the last row one goes on writing, and an empty row is used again", async () => {
  const tail = page.locator("[data-outline-tail]")
  // The last row is empty, so the first press below takes the caret there. Once it has text, the
  // next press has to add a row.
  await show([line("a"), line("b", "")])
  await tail.click()
  expect(await editedId()).toBe("b")
  await page.keyboard.type("b")
  await tail.click()
  await page.keyboard.type("c")
  expect(await page.locator("[data-block-text]").allInnerTexts()).toEqual(["a", "b", "c"])
  // Although "a" is collapsed, zooming into it shows its children, and the empty "b" is the row to
  // be used again.
  await show([line("a", "a", { collapsed: true, children: [line("b", "")] })], { scope: "a" })
  await tail.click()
  await page.keyboard.type("b")
  expect(await text("b").innerText()).toBe("b")
})

test("a finger drags a block by its handle, or after a long press", async () => {
  await show([line("a"), line("b"), line("c")])
  await inPage(`
    document.documentElement.dataset.morviApp = "ios"
    playground.installBlockTouch()`)
  // The end of a touch is sent without points, as the protocol asks for, which the rest parameter
  // turns into an empty list.
  const touch = (type: "touchStart" | "touchMove" | "touchEnd", ...touchPoints: Point[]) =>
    playground.devtools.send("Input.dispatchTouchEvent", { type, touchPoints })
  // The share is how far down the target the finger is: 0.1 drops above the row, 0.9 below it.
  const pointIn = async (place: Locator, share = 0.5): Promise<Point> => {
    const { x, y, height } = (await place.boundingBox())!
    return { x: x + 10, y: y + height * share }
  }
  const ids = () =>
    page
      .locator("[data-block-id]")
      .evaluateAll(blocks => blocks.map(each => each.getAttribute("data-block-id")))

  await touch("touchStart", await pointIn(text("c")))
  // The finger must rest until the long press has selected the block. Only then is moving it a
  // drag.
  await expect.poll(selectedIds).toEqual(["c"])
  await touch("touchMove", await pointIn(text("a"), 0.1))
  await touch("touchEnd")
  expect(await ids()).toEqual(["c", "a", "b"])

  await text("c").click()
  // The handle needs no long press, so the move follows at once. The waiting for the ghost makes
  // sure that the drag has begun before the finger goes on to its final place.
  await touch("touchStart", await pointIn(row("c").locator("[data-block-handle]")))
  await touch("touchMove", await pointIn(text("b"), 0.1))
  await page.locator(".block-drag-ghost").waitFor()
  await touch("touchMove", await pointIn(text("b"), 0.9))
  await touch("touchEnd")
  expect(await ids()).toEqual(["a", "b", "c"])
  // The page is shared with the tests that follow, which must not run with this platform mark.
  await page.evaluate("delete document.documentElement.dataset.morviApp")
})

test("a tab shows what is in it, and a block that is gone the whole note", async () => {
  const ids = () =>
    page
      .locator("[data-block-id]")
      .evaluateAll(blocks => blocks.map(each => each.getAttribute("data-block-id")))
  const tab = line("tab", "Tab", { kind: "tab", children: [line("x"), line("y")] })
  const tabs = line("tabs", "", { kind: "tabs", collapsed: true, children: [tab] })
  await show([line("a"), tabs], { scope: "tab" })
  expect(await ids()).toEqual(["x", "y"])
  // This removes the tab together with its parent, so the pane's scope points to nothing and the
  // rest of the note appears.
  await playground.dispatch({ type: "delete", ids: ["tabs"] })
  expect(await ids()).toEqual(["a"])
})

test("in a long note every row is there when one gets to it", async () => {
  const count = 2000
  await show(Array.from({ length: count }, (_, index) => line(`b${index}`, `Line ${index}`)))
  // Fewer than 500 of the 2000 blocks may be on the page at once, which shows that only a portion
  // is drawn.
  expect(await page.locator("[data-block-id]").count()).toBeLessThan(count / 4)
  const scrollTo = (share: number) =>
    page.locator("[data-scroll]").evaluate((box, to) => {
      box.scrollTop = box.scrollHeight * to
    }, share)
  // This function is sent to the page as source text, so it can use only its parameters and what
  // the page itself offers.
  const isRowAt = (x: number, y: number) =>
    Boolean(document.elementFromPoint(x, y)?.closest("[data-block-row]"))
  for (const share of [0.5, 0.2, 0.9]) {
    await scrollTo(share)
    // Two frames give the page time to react to the scrolling and draw before the point is tested.
    await page.evaluate(
      "new Promise(done => requestAnimationFrame(() => requestAnimationFrame(done)))",
    )
    expect(await page.evaluate(`(${isRowAt})(300, 300)`)).toBe(true)
  }
  await scrollTo(1)
  await text(`b${count - 1}`).click()
  await page.keyboard.type("!")
  expect(await text(`b${count - 1}`).innerText()).toBe(`Line ${count - 1}!`)
  // At this moment the view is at the end of the note, so row 1000 has to be drawn and scrolled
  // into sight before it can take the typed character.
  await page.evaluate(`playground.setEditing({ id: "b1000", caret: "end", pane: "main" })`)
  await page.keyboard.type("?")
  expect(await text("b1000").innerText()).toBe("Line 1000?")
  const { y } = (await row("b1000").boundingBox())!
  expect(y).toBeGreaterThan(0)
  expect(y).toBeLessThan(page.viewportSize()!.height)
})

test("whoever writes goes on while many rows come in above", async () => {
  await show(Array.from({ length: 31 }, (_, index) => line(`b${index}`)))
  await page.evaluate(`playground.setEditing({ id: "b20", caret: "end", pane: "main" })`)
  await block("b20").locator("[data-block-editor]").waitFor()
  await page.keyboard.type(" one")
  const pasted = Array.from({ length: 100 }, () => ({ content: [{ type: "text", text: "new" }] }))
  await inPage(
    `playground.dispatch({ type: "insertAfter", afterId: "b5", blocks: ${JSON.stringify(pasted)} }, undefined, { objectId: "note" })`,
  )
  // Nothing waits between the insertion and the typing, so the editor has to keep the focus while
  // 100 rows come in above it.
  await page.keyboard.type(" two")
  expect(await text("b20").innerText()).toBe("b20 one two")
})

test("the caret stays in a row from which the page was just scrolled away", async () => {
  await show(Array.from({ length: 660 }, (_, index) => line(`r${index}`)))
  await row("r1").waitFor()
  await page.waitForTimeout(300)
  // The upper rows are about to be removed, but still on the page.
  await inPage(`
    const box = document.querySelector("[data-scroll]")
    box.scrollTop = box.scrollHeight
    for (const event of ["scroll", "scroll"]) document.dispatchEvent(new Event(event))
    playground.setEditing({ id: "r1", caret: "end", pane: "main" })`)
  // Gives the pending removal time to happen. If it took "r1" along, the mark typed next would be
  // lost.
  await page.waitForTimeout(300)
  await page.keyboard.type("!")
  expect(await text("r1").innerText()).toBe("r1!")
})

test("a row that is written in stays while a popup of its editor has the focus", async () => {
  await show(Array.from({ length: 660 }, (_, index) => line(`r${index}`)))
  await text("r1").click()
  await inPage(`
    const popup = document.createElement("input")
    popup.dataset.editorPopup = ""
    document.body.append(popup)
    popup.focus()
    const box = document.querySelector("[data-scroll]")
    box.scrollTop = box.scrollHeight`)
  await row("r659").waitFor()
  // Proves that rows near the top really were removed, so "r1" is still there because it is kept,
  // not because the removal is yet to come.
  await block("r40").waitFor({ state: "detached" })
  expect(await text("r1").locator("[contenteditable]").count()).toBe(1)
  // The popup hangs on the body, outside the outline, so putting in a new tree would not remove
  // it.
  await page.evaluate("document.querySelector('input[data-editor-popup]').remove()")
})

test("a long note is at rest once the rows in sight are drawn", async () => {
  const topics = Array.from({ length: 100 }, (_, index) => `t${index}`)
  await show(topics.map(id => line(id, id, { children: "abcd".split("").map(a => line(id + a)) })))
  await inPage(`
    const box = document.querySelector("[data-scroll]")
    box.scrollTop = box.scrollHeight`)
  await row("t99").waitFor()
  // Counts the records of added and removed nodes anywhere in the page during one second.
  const changes = () =>
    page.evaluate(async () => {
      let count = 0
      const observer = new MutationObserver(list => {
        count += list.length
      })
      observer.observe(document.body, { childList: true, subtree: true })
      await new Promise(done => setTimeout(done, 1000))
      observer.disconnect()
      return count
    })
  // Drawing may still be going on in the first tries, so it asks again until a whole second passes
  // without changes. Rows that keep replacing one another would never get there.
  await expect.poll(changes).toBe(0)
})

test("a long note stays where it is while rows far above are indented", async () => {
  const topics = Array.from({ length: 100 }, (_, index) => `t${index}`)
  await show(topics.map(id => line(id, id, { children: "abcd".split("").map(a => line(id + a)) })))
  await text("t4").click()
  await inPage(`
    const box = document.querySelector("[data-scroll]")
    box.scrollTop = box.scrollHeight * 0.6`)
  await row("t60").waitFor()
  // The rows under "t3" must have given way to a placeholder first, since "t4" and the topics
  // after it become children of "t3" when indented.
  await block("t3").locator(".rows-undrawn").waitFor()
  const topOfRow = async () => (await row("t60").boundingBox())?.y
  const before = await topOfRow()
  // The end of the slice is exclusive, so 61 includes "t60", and the indented ids match the
  // selection.
  await inPage(`
    playground.setSelection({ anchor: "t4", head: "t60" }, "main")
    playground.dispatch({ type: "indent", ids: ${JSON.stringify(topics.slice(4, 61))} }, undefined, "main")`)
  expect(await topOfRow()).toBe(before)
})

test("in reading mode a press on the text only reads it", async () => {
  await show([line("a", "a", { children: [line("b")] })])
  await inPage("playground.setReadingMode(true)")
  await text("b").click()
  // Neither the text nor the space below the last row may start editing here.
  await page.locator("[data-outline-tail]").click()
  expect(await editedId()).toBe(null)
  await row("a").hover()
  // Folding still works while reading, and the folded child leaves the page altogether.
  await row("a").getByRole("button", { name: "Fold" }).click()
  expect(await block("b").count()).toBe(0)
})
