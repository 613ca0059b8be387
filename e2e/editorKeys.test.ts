/*
 * Drives the block editor in a real browser and checks what keys, mouse presses, pastes, drops and
 * input methods make of its blocks. A test sets the blocks and the caret with show, acts through
 * Playwright or raw devtools messages, and reads the blocks back, as nodes with contents or as
 * short strings with texts. One playground serves the whole file, so a test must call show before
 * it relies on any text or caret. Where the caret went is often proved by typing a sign such as
 * "!" and looking where it landed.
 */
import { afterAll, expect, test } from "vitest"
import type { BlockSpec } from "../src/model/blocks/block.ts"
import { openForAllTests } from "./beginAnew.ts"
import { drawSpecs } from "./outlineModel.ts"
import { asOnMac, openPlayground, type Playground } from "./playground.ts"

let playground: Playground

openForAllTests(async () => {
  playground = await openPlayground()
  return playground.page.context()
})

afterAll(() => playground?.close())

/**
 * An empty text gives no node at all, because ProseMirror allows no text node without characters.
 * Blocks that are read back have the same shape, so both can be compared directly.
 */
const line = (id: string, text: string): BlockSpec => ({
  id,
  content: text ? [{ type: "text", text }] : [],
})

const contents = async () => (await playground.read()).map(({ content }) => content)

/**
 * One string for each block. Marks don't show in it, and whatever isn't text, such as a line break
 * or a linked note, is drawn as a single "?".
 */
const texts = async () => drawSpecs(await playground.read())

// The 60 words make 299 characters, enough to wrap. Two presses lead from "c" over "b" into the
// last line of "a", where "!" is typed; one more leads to the line above it, where "?" is typed.
test("between blocks the caret keeps its place across the lines that are on the screen", async () => {
  const { page, show } = playground
  const words = "word ".repeat(60).trim()
  await show([line("a", words), line("b", "x"), line("c", "some text")], "c", 4)
  for (const key of ["ArrowUp", "ArrowUp", "!", "ArrowUp", "?"]) await page.keyboard.press(key)
  const [long = "", short] = await texts()
  expect(short).toBe("x")
  expect(long.replace(/[!?]/g, "")).toBe(words)
  // Near the left edge of the last line, and of the one above it.
  const lineLength = long.indexOf("!") - long.indexOf("?")
  // The two signs are about one line apart, so their distance serves as the length of a line. More
  // than 40 characters shows that "?" really is a line higher and not just a little further left.
  expect(lineLength).toBeGreaterThan(40)
  expect(long.length - long.indexOf("!")).toBeLessThan(lineLength * 1.5)
})

test("up and down keep their column across shorter lines", async () => {
  const { page, show } = playground
  const text = "a line of some words"
  // A block with two lines of its own: the long text, a line break, and a short "y". Moving
  // through it must work just as moving from block to block does.
  const two = {
    id: "c",
    content: [{ type: "text", text }, { type: "hardBreak" }, ...line("", "y").content],
  }
  await show([line("a", text), line("b", "x"), two as BlockSpec, line("d", text)], "d", 15)
  const offsets: number[] = []
  for (const key of ["Up", "Up", "Up", "Up", "Down", "Down", "Down", "Down"]) {
    await page.keyboard.press(`Arrow${key}`)
    // The offset counts within the text node that holds the caret, not within the block. That is
    // why the end of "y" gives 1, although 20 characters and a break come before it.
    offsets.push(await page.evaluate(() => getSelection()!.focusOffset))
  }
  // Going up from 15 in "d", the caret passes "y" (1), the long line of "c" (15), "x" (1) and "a"
  // (15), and then the same way down. Had a short line replaced the remembered column, the second
  // number would be 1 as well.
  expect(offsets).toEqual([1, 15, 1, 15, 1, 15, 1, 15])
})

// Where a line wraps, one offset stands for two places: the end of the upper line and the start of
// the lower one. Comparing offsets can't tell them apart, so the test presses End and sees on
// which line the caret really is.
test("where a line wraps, the caret is on the line that was pressed", async () => {
  const { page, show } = playground
  const words = "word ".repeat(60).trim()
  await show([line("a", words), line("b", "x")], "b")
  const box = (await page.locator("[data-block-id=a] [data-block-text]").boundingBox())!
  // Twelve pixels down is inside the first line, and 24 more, used below, is inside the second.
  const middle = box.y + 12
  const offsetAfter = async (...keys: string[]) => {
    for (const key of keys) await page.keyboard.press(key)
    return page.evaluate(() => getSelection()!.focusOffset)
  }
  // A press at the right edge has to leave the caret at the end of the first line. End then has
  // nowhere to go, so the offset stays the same.
  await page.mouse.click(box.x + box.width - 2, middle)
  const end = await offsetAfter()
  expect(await offsetAfter("End")).toBe(end)
  await show([line("a", words), line("b", "x")], "b")
  await page.mouse.click(box.x + 1, middle + 24)
  expect(await offsetAfter()).toBe(end)
  // The offset was equal to that of the first press, yet End moves on from it, which proves that
  // the caret stood at the start of the second line.
  expect(await offsetAfter("End")).toBeGreaterThan(end)
  // The caret stops in the first line on its way up.
  expect(await offsetAfter("Home", "ArrowUp")).toBe(0)
  expect((await texts())[0]).toBe(words)
})

test("up and down go on from the end of a wrapped line, on a Mac too", async () => {
  // A second playground that behaves as on a Mac. The test opens it itself and therefore closes it
  // itself, while the shared one stays open for the tests that follow.
  const mac = await openPlayground(undefined, asOnMac)
  for (const { page, show } of [playground, mac]) {
    await show([line("a", "word ".repeat(100).trim()), line("b", "x")], "b")
    const box = (await page.locator("[data-block-id=a] [data-block-text]").boundingBox())!
    const caretAfter = async (key: string) => {
      // Lands at the end of the second of several wrapped lines, so there is a line above and one
      // below to go to.
      await page.mouse.click(box.x + box.width - 2, box.y + 36)
      const before = await page.evaluate(() => getSelection()!.focusOffset)
      await page.keyboard.press(key)
      // All lines hold equally many copies of "word ", so the offsets of their ends are multiples
      // of the first. With 80 characters a line the caret goes from 160 to 80 or to 240, which is
      // 0.5 or 1.5. A collapsed selection shows that nothing was selected on the way.
      return page.evaluate(
        end => [getSelection()!.isCollapsed, getSelection()!.focusOffset / end],
        before,
      )
    }
    expect(await caretAfter("ArrowUp")).toEqual([true, 0.5])
    expect(await caretAfter("ArrowDown")).toEqual([true, 1.5])
  }
  await mac.close()
})

test("up and down stop at every line of a block, the empty ones too", async () => {
  const { page, show } = playground
  // Builds four lines, the second and fourth of them empty. Each line but the first is led in by a
  // break, and an empty one adds no text node.
  const poem: BlockSpec["content"] = ["one", "", "two", ""].flatMap((text, index) => [
    ...(index ? [{ type: "hardBreak" } as const] : []),
    ...(text ? [{ type: "text", text } as const] : []),
  ])
  // The same four lines twice, as breaks in a text and as newlines in a block of code, which must
  // behave alike.
  const blocks: readonly BlockSpec[] = [
    { id: "a", content: poem },
    { id: "a", kind: "code", content: [{ type: "text", text: "one\n\ntwo\n" }] },
  ]
  for (const block of blocks) {
    await show([block, line("b", "")], "a", 0)
    // Four presses down put a "!" at the start of lines two, three and four and into block "b";
    // two presses up put a second one into lines four and three. Home goes back to the line's
    // start each time, so the column is the same for every press.
    for (const key of ["Down", "Down", "Down", "Down", "Up", "Up"]) {
      await page.keyboard.press(`Arrow${key}`)
      await page.keyboard.type("!")
      await page.keyboard.press("Home")
    }
    const [a, b] = await playground.read()
    const text = a!.content.map(node => (node.type === "text" ? node.text : "\n")).join("")
    // A skipped empty line would leave its "!" in a neighbouring line. The 1 says that "b" holds a
    // single text node, the "!" that was typed on the fourth press down.
    expect([text, b!.content.length]).toEqual(["one\n!\n!!two\n!!", 1])
  }
})

test("keys that lead out of sight take the page along", async () => {
  const { page, show } = playground
  await show(
    Array.from({ length: 80 }, (_, index) => line(`l${index}`, `Line ${index}`)),
    "l0",
  )
  // True if the block that is being edited lies wholly within the window, from its top to its
  // bottom.
  const isInSight = () =>
    page.locator("[data-block-editor]").evaluate(text => {
      const { top, bottom } = text.getBoundingClientRect()
      return top >= 0 && bottom <= innerHeight
    })
  // Sixty presses lead far beyond one screen in each direction, and Enter adds blocks at the place
  // it has reached. Looking at every tenth press is enough to catch a page that stays behind.
  for (const key of ["ArrowDown", "Enter", "ArrowUp"]) {
    for (let count = 0; count < 60; count++) {
      await page.keyboard.press(key)
      if (count % 10 === 0) expect(await isInSight(), `${key} ${count}`).toBe(true)
    }
  }
})

test("undo gives back what was typed and not meant as Markdown", async () => {
  const { page, show } = playground
  await show([line("a", "")], "a")
  await page.keyboard.type("a*b*")
  expect(await contents()).toMatchObject([[{ text: "a" }, { text: "b" }]])
  // Takes back only the formatting that the second asterisk set off, not the letters. Typing on
  // must not set it off again, so both asterisks are still there in the end.
  await page.keyboard.press("Control+z")
  await page.keyboard.press("End")
  await page.keyboard.type("c = 24")
  expect(await texts()).toEqual(["a*b*c = 24"])
})

test("a typed date stays one, and so does a number whose list was undone", async () => {
  const { page, show } = playground
  await show([line("a", "")], "a")
  // Only "1. " is to become a list, and its text is then empty, since the number went into the
  // list. The caret has to stay in that line for the undo, so no Enter follows it.
  for (const text of ["12. May 2026: hearing", "1990. The treaty", "1. "]) {
    await page.keyboard.type(text)
    if (text !== "1. ") await page.keyboard.press("Enter")
  }
  expect(await texts()).toEqual(["12. May 2026: hearing", "1990. The treaty", ""])
  // The undo makes "1. " plain text again, and the word typed next must not turn it back into a
  // list.
  await page.keyboard.press("Control+z")
  await page.keyboard.type("Platz")
  expect((await texts())[2]).toBe("1. Platz")
  await page.keyboard.press("Enter")
  // The same for the three dashes: once undone, they stay text when a blank and a letter follow.
  await page.keyboard.type("---")
  await page.keyboard.press("Control+z")
  await page.keyboard.type(" a")
  expect((await texts())[3]).toBe("--- a")
})

test("a fence opens a block of code, which goes when it is emptied", async () => {
  const { page, show, read } = playground
  await show([line("a", "")], "a")
  await page.keyboard.type("```ts")
  await page.keyboard.press("Enter")
  await page.keyboard.type("a * b")
  expect(await page.locator("[data-block-editor] > pre").innerText()).toBe("a * b")
  expect(await read()).toMatchObject([{ kind: "code", props: { lang: "typescript" } }])
  // Five presses empty "a * b", and the sixth ends the block of code. That the asterisks around
  // "b" then make it italic proves that the block is ordinary text again.
  for (let count = 0; count < 6; count++) await page.keyboard.press("Backspace")
  await page.keyboard.type("*b*")
  expect(await contents()).toEqual([[{ type: "text", text: "b", marks: [{ type: "italic" }] }]])
})

test("a link copied from a block that isn't edited stays a link to its note", async () => {
  const { page, show } = playground
  const chip = { type: "wikiLink", attrs: { id: "foo" } } as const
  await show(
    [{ id: "a", content: [{ type: "text", text: "see " }, chip] }, line("b", "[]")],
    "b",
    1,
  )
  // Selects and copies through the page itself, because the caret is in the other block. This
  // takes the selection away from there, so show has to set it between the two brackets again
  // before the paste.
  await page.locator("[data-block-id=a] [data-block-text]").evaluate(row => {
    getSelection()!.selectAllChildren(row)
    document.execCommand("copy")
  })
  await show(await playground.read(), "b", 1)
  await page.keyboard.press("Control+v")
  expect((await contents())[1]).toEqual([
    { type: "text", text: "[see " },
    chip,
    { type: "text", text: "]" },
  ])
})

test("one goes on writing behind what comes in at a line's start", async () => {
  const { page, show, compose } = playground
  // The caret stands in front of "one". Each of the three cases calls this anew, so that all of
  // them begin from the same text.
  const begin = () => show([line("a", "one")], "a", "start")
  await begin()
  await page.keyboard.press("Shift+Enter")
  await page.keyboard.type("two ")
  expect(await texts()).toEqual(["?two one"])
  // Sends a made-up paste event with its own data, so the real clipboard isn't involved.
  const pasteLink = () =>
    page.evaluate(() => {
      const clipboardData = new DataTransfer()
      clipboardData.setData("text/plain", "https://e.com/")
      const event = new ClipboardEvent("paste", { clipboardData, bubbles: true, cancelable: true })
      document.activeElement!.dispatchEvent(event)
    })
  await begin()
  await pasteLink()
  await page.keyboard.type(" two ")
  expect(await texts()).toEqual(["https://e.com/ two one"])
  await begin()
  await pasteLink()
  await compose("ni", "你")
  expect(await texts()).toEqual(["https://e.com/你one"])
})

test("an input method writes over a selected link, and undo gives it back", async () => {
  const { page, show, compose } = playground
  const content: BlockSpec["content"] = [
    { type: "text", text: "see " },
    { type: "wikiLink", attrs: { id: "foo" } },
  ]
  await show([{ id: "a", content }], "a")
  await page.keyboard.press("Control+a")
  await compose("ni", "你")
  // Typed directly behind the composed text, so that the single undo below has to take back both
  // and restore the text with its link.
  await page.keyboard.type("!")
  expect(await texts()).toEqual(["你!"])
  await page.keyboard.press("Control+z")
  expect(await contents()).toEqual([content])
})

test("an input method writes over a selection wherever links begin and end", async () => {
  const { page, show, compose } = playground
  const foo = { type: "wikiLink", attrs: { id: "foo" } } as const
  const site = { type: "link", attrs: { href: "https://e.com/" } } as const
  const a = { type: "text", text: "a" } as const
  // In the first row the selection begins right at a linked note, in the second right where a
  // linked text begins. Both times the caret is behind "a", and Shift+End selects all the rest.
  const contents: readonly BlockSpec["content"][] = [
    [a, foo, { type: "text", text: "b" }],
    [a, { type: "text", text: "bc", marks: [site] }],
  ]
  for (const content of contents) {
    await show([{ id: "a", content }], "a", 1)
    await page.keyboard.press("Shift+End")
    await compose("ni", "你")
    await page.keyboard.type("!")
    expect(await texts()).toEqual(["a你!"])
  }
})

test("an input method leaves no letters behind in a link", async () => {
  const { page, show, compose } = playground
  const site = { type: "link", attrs: { href: "https://e.com/" } } as const
  const bold = { type: "bold" } as const
  // One link made of three text nodes, as its middle letter is bold too. The selections below each
  // cross one of the borders between these nodes.
  const content: BlockSpec["content"] = [
    { type: "text", text: "ab", marks: [site] },
    { type: "text", text: "c", marks: [site, bold] },
    { type: "text", text: "de", marks: [site] },
  ]
  // From 1 the two letters are "bc", from 2 they are "cd". What isn't selected must stay, and
  // nothing of the selected letters may be left beside the composed sign.
  for (const [from, expected] of [
    [1, "a你de"],
    [2, "ab你e"],
  ] as const) {
    await show([{ id: "a", content }], "a", from)
    for (let count = 0; count < 2; count++) await page.keyboard.press("Shift+ArrowRight")
    await compose("ni", "你")
    expect(await texts()).toEqual([expected])
  }
})

test("an input method writes into a link and leaves what is stored of it", async () => {
  const { show, compose } = playground
  // A title and an address without a host are details that a round trip through the page's markup
  // could drop or rewrite. The marks must come back exactly as they were given.
  for (const attrs of [{ href: "https://e.com/", title: "t" }, { href: "notes/plan.md" }]) {
    const marks = [{ type: "link", attrs }] as const
    await show([{ id: "a", content: [{ type: "text", text: "site", marks }] }], "a", 2)
    await compose("ni", "你")
    expect(await contents()).toEqual([[{ type: "text", text: "si你te", marks }]])
  }
})

test("what is written over coloured code takes its place", async () => {
  const { page, show, compose } = playground
  const code = { kind: "code", props: { lang: "javascript" } } as const
  const nextWord = "Control+Shift+ArrowRight"
  // Each row has the code, the keys that select a part of it, and what remains behind the
  // selection. Two words on from the start of "const x = 1" is "const x", which leaves " = 1".
  const cases = [
    ["x = true", ["Control+a"], ""],
    ["const x = 1", [nextWord, nextWord], " = 1"],
  ] as const
  // Every row is written over by plain keys and by an input method, with the same result expected.
  for (const write of [() => page.keyboard.type("ab"), () => compose("ni", "ab")]) {
    for (const [text, keys, rest] of cases) {
      await show([{ ...line("a", text), ...code }], "a", 0)
      // Waits until the colours are there. They split the code into spans, and it is writing over
      // several of them that is being checked.
      await page.locator("[data-block-editor] code span").first().waitFor()
      for (const key of keys) await page.keyboard.press(key)
      await write()
      expect(await texts(), text).toEqual([`ab${rest}`])
    }
  }
})

test("one writes on behind a link after an input method has written nothing there", async () => {
  const { page, show, devtools, compose } = playground
  // Shows a text as being composed, with the caret at its end. Each call replaces the text of the
  // one before, so an empty string takes the composition back.
  const composeTo = (text: string) => {
    const caret = { selectionStart: text.length, selectionEnd: text.length }
    return devtools.send("Input.imeSetComposition", { text, ...caret })
  }
  const takeBack = async () => {
    await composeTo("n")
    await composeTo("")
  }
  const writeNothing = () => devtools.send("Input.insertText", { text: "" })
  // Two ways in which nothing comes of a composition: it is emptied again, or an empty text is
  // entered. Afterwards a key and a whole composition must both land behind the link, in that
  // order.
  for (const write of [takeBack, writeNothing]) {
    await show([{ id: "a", content: [{ type: "wikiLink", attrs: { id: "foo" } }] }], "a")
    await write()
    await page.keyboard.type("a")
    await compose("ni", "你")
    expect(await texts()).toEqual(["?a你"])
  }
})

test("an empty clipboard leaves the caret where it is", async () => {
  const { page, show } = playground
  await show([line("a", "one ")], "a")
  // Puts only an unusual type on the clipboard, with no text and no HTML. Without preventDefault
  // the browser would ignore this data and copy the selection. The listener goes after one event,
  // so later copies work as usual.
  await page.evaluate(() => {
    document.addEventListener(
      "copy",
      event => {
        event.clipboardData!.setData("application/x-other", "x")
        event.preventDefault()
      },
      { once: true, capture: true },
    )
    document.execCommand("copy")
  })
  await page.keyboard.press("Control+v")
  // Nothing visible tells that the paste is over, so the test gives it a moment before it types
  // on.
  await page.waitForTimeout(100)
  await page.keyboard.type("two")
  expect(await texts()).toEqual(["one two"])
})

test("no text is lost where the browser edits without a key that says so", async () => {
  const { page, devtools, show } = playground
  const run = (command: string, value = "") =>
    page.evaluate(given => void document.execCommand(given[0]!, false, given[1]), [command, value])
  /** Phone keyboards send keys without names. */
  const pressUnnamed = (more: object) =>
    devtools.send("Input.dispatchKeyEvent", {
      type: "keyDown",
      key: "Unidentified",
      windowsVirtualKeyCode: 229,
      ...more,
    })
  // Dictated text first shows as a composition and then arrives whole. Unlike the same text
  // entered directly, its line break stays within the block.
  const dictate = async (text: string) => {
    const range = { selectionStart: 1, selectionEnd: 1 }
    await devtools.send("Input.imeSetComposition", { text: "x", ...range })
    await devtools.send("Input.insertText", { text })
  }
  const dropText = (text: string) =>
    page.evaluate(given => {
      const dataTransfer = new DataTransfer()
      dataTransfer.setData("text/plain", given)
      const target = document.querySelector("[data-block-editor]")!
      // Drops at the right edge of the block, so the text lands behind "onetwo" and not at the
      // caret, which is after "one".
      const { right, top } = target.getBoundingClientRect()
      const place = { clientX: right - 1, clientY: top + 5 }
      const options = { ...place, dataTransfer, bubbles: true, cancelable: true }
      target.dispatchEvent(new DragEvent("drop", options))
    }, text)
  // "?" stands for a line break within the block.
  const cases: readonly (readonly [() => Promise<unknown>, readonly string[]])[] = [
    [() => pressUnnamed({ text: "\r" }), ["one", "two!"]],
    [() => pressUnnamed({ commands: ["undo"] }), ["onetwo!"]],
    [() => devtools.send("Input.insertText", { text: "\n" }), ["one", "two!"]],
    [() => devtools.send("Input.insertText", { text: "a\nb" }), ["onea", "btwo!"]],
    [() => dictate("a\nb"), ["onea?btwo!"]],
    [() => run("insertParagraph"), ["one?two!"]],
    [() => run("insertText", "a\nb"), ["onea?btwo!"]],
    [() => run("insertHTML", "<ul><li>a<li><b>b</b></ul>"), ["one?a?b!?two"]],
    [() => dropText("a\nb"), ["onetwoa", "b!"]],
  ]
  // Each edit happens in the middle of "onetwo". End and "!" then show in which line the caret was
  // left: after the inserted list, for instance, it is in the line of "b" and not in that of
  // "two". The source of the edit serves as the message and names the case that failed.
  for (const [edit, expected] of cases) {
    await show([line("a", "onetwo")], "a", 3)
    await edit()
    await page.keyboard.press("End")
    await page.keyboard.type("!")
    expect(await texts(), String(edit)).toEqual(expected)
  }
  await show([line("a", "one"), line("b", "two")], "b", 0)
  await pressUnnamed({ commands: ["deleteBackward"] })
  expect(await texts()).toEqual(["onetwo"])
})

test("Enter and Backspace of a phone's keyboard split and join blocks", async () => {
  const { page, devtools, show } = playground
  const userAgent = `${await page.evaluate(() => navigator.userAgent)} Android 14 Mobile`
  await devtools.send("Emulation.setUserAgentOverride", { userAgent })
  // The page starts again under the new user agent, in case it looks at it while loading. Its
  // blocks have to be there before show is called.
  await page.reload()
  await page.waitForSelector("[data-block-id]")
  await show([line("a", "onetwo")], "a", 3)
  await page.keyboard.press("Enter")
  // Asks repeatedly, since the change may come a little after the key press has been reported as
  // done.
  await expect.poll(texts).toEqual(["one", "two"])
  await page.keyboard.press("Backspace")
  await expect.poll(texts).toEqual(["onetwo"])
})

test("signs that a phone's keyboard writes do what their keys do", async () => {
  const { devtools, show, read } = playground
  const write = async (text: string) => {
    // Sends each character as such a keyboard does: a key without a name, then the character as
    // entered text, then the key's release. The editor can't learn from the key what was typed.
    for (const character of text) {
      const key = { key: "Unidentified", windowsVirtualKeyCode: 229 }
      await devtools.send("Input.dispatchKeyEvent", { type: "rawKeyDown", ...key })
      await devtools.send("Input.insertText", { text: character })
      await devtools.send("Input.dispatchKeyEvent", { type: "keyUp", ...key })
    }
  }
  // Four rows turn signs at a line's start into a kind of block, or into a divider with a new line
  // behind it. The last one has the same signs in mid-line, where they must stay text.
  const cases = [
    ["- milk", ["bullet: milk"]],
    ["[] milk", ["todo: milk"]],
    ["## milk", ["h2: milk"]],
    ["---milk", ["divider: ", "text: milk"]],
    ["milk - 2 a-b", ["text: milk - 2 a-b"]],
  ] as const
  for (const [text, expected] of cases) {
    await show([line("a", "")], "a")
    await write(text)
    // Writes each block as its kind and its text, with "text" for a block that has no kind. A
    // divider has no text, hence the bare "divider: ".
    const lines = async () =>
      (await read()).map(spec => `${spec.kind ?? "text"}: ${drawSpecs([spec])}`)
    await expect.poll(lines, { message: text }).toEqual(expected)
  }
})
