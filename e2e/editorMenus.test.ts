/*
 * Checks the lists that open while one types: links behind "[[", commands behind "/", tags behind
 * "#" and blocks behind "((", and also the calendar and the title field that commands lead to.
 * Before each test the note is reset to an empty block with the caret and a second one, "something
 * else". A test types or composes, then looks at the rows, the highlighted row and the text that
 * is left. Enter is the usual proof: it either takes a row or splits the line, which adds a block.
 */
import { afterAll, beforeEach, expect, test } from "vitest"
import { pause } from "#shared/lib/pause.ts"
import type { BlockSpec } from "../src/model/blocks/block.ts"
import { openForAllTests } from "./beginAnew.ts"
import { press as pressKey } from "./fastHand.ts"
import { openPlayground, type Playground } from "./playground.ts"

let playground: Playground

// Many tests read the rows right after a key, without waiting. That works only if the first
// opening, with its loading, is over before they begin.
openForAllTests(async () => {
  playground = await openPlayground()
  // The list is loaded when it opens for the first time.
  await edit("")
  await type("/")
  await playground.page.locator("[data-suggest]").waitFor()
  return playground.page.context()
})

afterAll(() => playground?.close())

beforeEach(() => edit(""))

const line = (id: string, text: string): BlockSpec => ({
  id,
  content: text ? [{ type: "text", text }] : [],
})

/** Opens a note of two blocks with the caret behind the text of the first one. */
const edit = (text: string, other = "something else"): Promise<void> =>
  playground.show([line("a", text), line("b", other)], "a")

const type = (text: string) => playground.page.keyboard.type(text)

const press = async (...keys: readonly string[]) => {
  for (const key of keys) await playground.page.keyboard.press(key)
}

const rows = () => playground.page.locator("[data-suggest] [role=option]").allInnerTexts()

/**
 * A row of "Places/" and "Kyoto" on two lines becomes "Places/Kyoto", the same form in which
 * written gives titles. The result is an empty list if nothing is highlighted or no list is open.
 */
const highlighted = async () => {
  const rows = playground.page.locator("[data-suggest] [aria-selected=true]")
  // The folder of a title is a box of its own.
  return (await rows.allInnerTexts()).map(text => text.replace("/\n", "/"))
}

/** The text of the first block, with the titles of linked objects. */
const written = async (): Promise<string> => {
  const [block] = await playground.read()
  // Runs in the page, where the objects are a Map, and brings back a plain object that gives the
  // title for an id.
  const titles = (await playground.page.evaluate(
    "Object.fromEntries([...playground.store.getState().objects].map(([id, { title }]) => [id, title]))",
  )) as Record<string, string>
  // A link to "间隔" that is labelled "那个" reads "<间隔|那个>", one without a label just "<间隔>". A
  // linked block shows its id in double parentheses, and any other node counts as a line break.
  return block!.content
    .map(node => {
      if (node.type === "text") return node.text
      if (node.type === "blockRef") return `((${node.attrs.id}))`
      if (node.type !== "wikiLink") return "\n"
      const { id, label } = node.attrs
      return `<${titles[id]}${label ? `|${label}` : ""}>`
    })
    .join("")
}

test("a link typed to its end becomes one, and undo gives the text back for good", async () => {
  await type("see [[New idea]] soon")
  expect(await written()).toBe("see <New idea> soon")
  // Together the two undos take away " soon" and the link, and the typed brackets are back. One
  // more bracket then must not make a link of them again.
  await press("Control+z", "Control+z")
  expect(await written()).toBe("see [[New idea]]")
  await press("End")
  await type("]")
  expect(await written()).toBe("see [[New idea]]]")
})

test("behind a link the text goes on as before it, and in code there is none", async () => {
  await press("Control+b")
  await type("see [[Foo]] now ")
  await press("Control+b")
  await type("and `a[[0]]`")
  const [block] = await playground.read()
  // Joins each node with the names of its marks. The link is a bare "◆", so the text behind it
  // must have got its bold from what came before the link, not from the link itself.
  const look = block!.content.map(node =>
    [node.type === "text" ? node.text : "◆", ...(node.marks ?? []).map(({ type }) => type)].join(),
  )
  expect(look).toEqual(["see ,bold", "◆", " now ,bold", "and ", "a[[0]],code"])
})

test("a link may stand in brackets", async () => {
  // Of three opening brackets the inner two belong to the link and the first stays text. The
  // second link is chosen from the list while its outer bracket is still open.
  await type("[[[Foo]], p. 3] [[[Kyo")
  await press("Enter")
  await type("]")
  expect(await written()).toBe("[<Foo>, p. 3] [<Places/Kyoto>]")
})

test("Enter behind a tag that isn't chosen makes the next line, also for whole words of a phone", async () => {
  const { keyboard } = playground.page
  for (const [words, next] of [
    ["Call ward #swap done by 9am", "next"],
    ["Buy #health", "milk"],
  ] as const) {
    // insertText enters the words at once and without any key events, as a phone does, while type
    // presses key by key. Taken off their object, both need call to get the keyboard back as this.
    for (const write of [keyboard.insertText, keyboard.type]) {
      await edit("")
      await write.call(keyboard, words)
      await press("Enter")
      await write.call(keyboard, next)
      const texts = (await playground.read()).map(({ content }) => content)
      expect(texts.slice(0, 2)).toEqual([line("a", words).content, line("b", next).content])
    }
  }
})

test("Tab indents a line behind which a list shows nothing chosen", async () => {
  await edit("")
  await type("Shopping")
  await press("Enter")
  for (const words of ["Buy #health", "Ask @nobody"]) {
    await type(words)
    await press("Tab")
    // The indented line has become a child of "Shopping", and its text is unchanged, so Tab chose
    // nothing.
    expect((await playground.read())[0]!.children).toMatchObject([
      { content: line("", words).content },
    ])
    // Moves the line out again and selects its text, so that the next words are written over it.
    await press("Shift+Tab", "Control+a")
  }
})

test("a name that several notes share stays text", async () => {
  // Copies an existing object twice under new ids and titles, both with the alias "Twins". That
  // name then fits two notes and can't decide between them, while "Romulus" still fits only one.
  await playground.page.evaluate(`{
    const { store, upsertObject } = playground
    const foo = store.getState().objects.get("foo")
    for (const title of ["Romulus", "Remus"]) {
      upsertObject({ ...foo, id: title, title, properties: { aliases: ["Twins"] } })
    }
  }`)
  await type("[[Twins]] and [[Romulus]]")
  expect(await written()).toBe("[[Twins]] and <Romulus>")
})

test("the list doesn't cover what one types for it", async () => {
  const { page } = playground
  const size = page.viewportSize()!
  await page.setViewportSize({ width: 390, height: 700 })
  // The long text in a narrow window makes the line wrap. The height is checked further down,
  // because with a single line the test would say little about the list's place.
  await edit("今天和朋友聊了很久，")
  await type("[[all the places that we saw")
  const list = (await page.locator("[data-suggest]").boundingBox())!
  const text = (await page.locator("[data-block-editor]").boundingBox())!
  // Set back before the checks, so that one that fails doesn't leave the narrow window to the
  // tests that follow.
  await page.setViewportSize(size)
  expect(text.height).toBeGreaterThan(30)
  expect(list.y).toBeGreaterThanOrEqual(text.y + text.height)
})

test("a list opens only for what was typed just now", async () => {
  await edit("a [[Fo")
  await type("o")
  expect(await rows()).toEqual([])
  // The five presses remove "[[Foo" and leave "a ". Now the brackets are typed anew, and the same
  // name does open the list.
  await press("Backspace", "Backspace", "Backspace", "Backspace", "Backspace")
  await type("[[fo")
  expect((await rows())[0]).toBe("Foo")
  // Escape closes the list for this link, and more letters of the same name don't bring it back.
  await press("Escape")
  await type("o")
  expect(await rows()).toEqual([])
  await type("]] #")
  // Behind a dismissed link, a tag is still a tag.
  expect(await playground.page.locator("[data-tag-hint]").count()).toBe(0)
})

test("links and tags are written into the middle of a sentence as well", async () => {
  await edit("see in May")
  // One key press for each of the seven characters, which puts the caret right behind "see".
  await press(...Array.from(" in May", () => "ArrowLeft"))
  await type(" [[Foo]] #wor")
  // The tag needs ArrowDown before Enter, as no row of its list is chosen beforehand. The link
  // further down takes Enter alone.
  await press("ArrowDown", "Enter")
  await type(" [[Kyo")
  await press("Enter")
  expect(await written()).toBe("see <Foo> <wor> <Places/Kyoto> in May")
})

// Each text ends with signs that would open a list if they were typed. The caret only passes
// through them, once on its way down and once on its way back, and Enter must then make a new
// line.
test.each(["Files are in /text", "so sad :((", "see ((something", "作者/标签"])(
  "a text that was there before keeps its end and lets the caret pass: %s",
  async text => {
    await playground.show([line("a", "above"), line("b", text), line("c", "below")], "a")
    await press("ArrowDown", "End", "ArrowDown", "End")
    await type("!")
    await press("ArrowUp", "End")
    // The search for blocks begins after a pause.
    await pause(400)
    await press("Enter")
    await type("next")
    // Takes the first node of each block, which is its whole text here.
    const lines = (await playground.read()).map(({ content: [node] }) => node)
    expect(lines).toMatchObject(["above", text, "next", "below!"].map(text => ({ text })))
  },
)

// Here the text was typed a moment ago, so a list may well be open when the key moves the caret
// away. The key must move the caret out of the text instead of choosing a row, and coming to the
// line above must change nothing either.
test.each([
  ["ask Tom #later on", "ArrowUp"],
  ["ask Tom #later on", "ArrowLeft"],
  ["ask Tom /Ann", "Control+ArrowLeft"],
  ["see [[Fo", "ArrowLeft"],
])("a caret that passes a text opens no list there: %s, %s", async (text, key) => {
  await playground.show([line("a", "above"), line("b", "")], "b")
  await type(text)
  // In the first row the caret may be in the upper line before the second ArrowUp. End makes its
  // place the same for all rows.
  await press(key, "ArrowUp", "End")
  await type("!")
  const texts = (await playground.read()).map(({ content }) => content)
  expect(texts).toEqual([line("a", "above!").content, line("b", text).content])
})

test.each(["Files are in /text", "see ((something"])("what is pasted stays: %s", async text => {
  // The text is put between quotes in a script, so a row must not contain a quote or a backslash.
  // The event carries its own data and needs no clipboard.
  await playground.page.evaluate(`{
    const clipboardData = new DataTransfer()
    clipboardData.setData("text/plain", "${text}")
    const event = new ClipboardEvent("paste", { clipboardData, bubbles: true, cancelable: true })
    document.querySelector("[data-block-editor]").dispatchEvent(event)
  }`)
  await press("Enter")
  expect(await written()).toBe(text)
  // Three blocks show that Enter split the line and didn't choose from a list.
  expect(await playground.read()).toHaveLength(3)
})

test("the keys of a list choose from it and leave the text alone", async () => {
  await type("[[Kyo")
  expect(await highlighted()).toEqual(["Places/Kyoto"])
  // Three rows down is "Create as another type", and ArrowRight leads from there into a list of
  // types that begins with "Page". ArrowLeft returns to the row one came from.
  await press("ArrowDown", "ArrowDown", "ArrowDown", "ArrowRight")
  expect(await highlighted()).toEqual(["Page"])
  await press("ArrowLeft")
  expect(await highlighted()).toEqual(["Create as another type"])
  // ArrowDown on the last row goes on at the first, so Tab takes "Places/Kyoto" and doesn't indent
  // the line.
  await press("ArrowDown", "Tab")
  await type("!")
  expect(await written()).toBe("<Places/Kyoto>!")
  expect(await playground.read()).toHaveLength(2)
})

test("a screen reader is told which row is chosen, as long as the list stands", async () => {
  const named = async () => {
    const text = playground.page.locator(".ProseMirror")
    // The attribute holds the id of the chosen row. Without a list it is missing, and null is
    // handed on as it is.
    const id = await text.getAttribute("aria-activedescendant")
    return id && playground.page.locator(`#${id}`).innerText()
  }
  await type("/")
  const [, second] = await rows()
  // The first row was chosen when the list opened, so one press leads to the second.
  await press("ArrowDown")
  expect(await named()).toBe(second)
  await type("quote")
  expect([await named()]).toEqual(await highlighted())
  await press("Escape")
  expect(await named()).toBeNull()
})

test("the slash offers what fits, and takes itself away", async () => {
  await type("/")
  const all = await rows()
  await press("Escape", "Backspace")
  await type("word/")
  // Behind a word all commands but the divider are offered, in the same order as on an empty line.
  expect(await rows()).toEqual(all.filter(row => !row.startsWith("Divider")))
  await type("zzz")
  expect(await rows()).toEqual([])
  // Removes only the three letters that fit nothing, so that the slash is still there for the next
  // search.
  await press("Backspace", "Backspace", "Backspace")
  await type("sjbt")
  await press("ArrowDown", "Enter")
  // The slash and the letters behind it are gone once the command is taken, and the word before
  // them stays.
  expect(await written()).toBe("word")
  expect((await playground.read())[0]!.kind).toBe("h3")
  await type(" /today")
  await press("Enter")
  // The Swedish form of a date is year-month-day, as in the title of a day's note. The page works
  // it out itself, so that its own time zone counts.
  const today = await playground.page.evaluate("new Date().toLocaleDateString('sv')")
  expect(await written()).toBe(`word <${today}>`)
})

// Every text has a slash right behind other characters, often with the name of a command after it.
// Enter must still split the line, so no row may be chosen on its own there.
test.each([
  ...["and/or", "25 €/h", "50%/d", "cd ~/text", "see ./list", "p53 -/-", "not great :/"],
  ...[
    "图片/pdf",
    "需求/task",
    "你好/标题",
    "图片/视频",
    "标题/正文",
    "今天/明天",
    "60 公里/h",
    "备注：/",
    "zdjęcie/obraz",
    "사진/图片",
  ],
])("a slash in a text stays text: %s", async text => {
  await type(text)
  await press("Enter")
  await type("next")
  const [first, second] = await playground.read()
  expect(first).toMatchObject({ content: [{ type: "text", text }] })
  expect(first!.kind).toBeUndefined()
  expect(second!.content).toEqual([{ type: "text", text: "next" }])
})

test("a line within a block begins as any other", async () => {
  await type("one")
  await press("Shift+Enter")
  await type("/today")
  await press("Enter", "Shift+Enter")
  // The ideographic comma does the work of the slash here. The command changes the whole block,
  // though it was typed in its third line, and that line is left empty.
  await type("、h2")
  await press("Enter")
  expect(await written()).toMatch(/^one\n<[\d-]+>\n$/)
  expect((await playground.read())[0]!.kind).toBe("h2")
})

// The arrow key makes the difference: nothing is chosen behind a word until one asks for it, and
// then Enter takes the command.
test("behind a word the arrow keys choose a command", async () => {
  await type("截止：/今天")
  await press("ArrowDown", "Enter")
  expect(await written()).toMatch(/^截止：<.+>$/)
})

// The address ends with "/text", which also looks like a command. Both ways to end a line, with
// and without a new block, must turn it into a link and leave its text whole.
test("a line that ends with an address ends with a link, whatever command its last word names", async () => {
  const href = "https://e.com/text"
  const link = { type: "text", text: href, marks: [{ type: "link", attrs: { href } }] }
  await type(href)
  await press("Shift+Enter")
  await type(href)
  await press("Enter")
  await type("next")
  const [first, second] = await playground.read()
  expect(first!.content).toEqual([link, { type: "hardBreak" }, link])
  expect(second!.content).toEqual([{ type: "text", text: "next" }])
})

test("a line may end with code, whatever list its characters would open", async () => {
  const lines = ["mount it at `/`", "run `ls /text`", "then `a[[0`", "and `f((some`", "in `C #one`"]
  for (const line of lines) {
    await type(line)
    // The search for blocks begins after a pause.
    await pause(400)
    await press("Enter")
  }
  const texts = (await playground.read()).map(({ content }) =>
    content.map(node => (node.type === "text" ? node.text : "?")).join(""),
  )
  // Without their backticks all lines are as typed. The empty string is the line that the last
  // Enter opened, and the old second block comes after it.
  expect(texts).toEqual([...lines.map(line => line.replaceAll("`", "")), "", "something else"])
})

test("an undo gives back the words that named a command, and they stay words", async () => {
  await type("im Text /h2")
  // The first Enter takes the command and the undo brings back its words. The second Enter must
  // then only make a new line, though the same words stand before the caret.
  await press("Enter", "Control+z", "Enter")
  await type("more")
  const read = await playground.read()
  expect(read.map(({ kind, content }) => [kind, content])).toEqual([
    [undefined, [{ type: "text", text: "im Text /h2" }]],
    [undefined, [{ type: "text", text: "more" }]],
    [undefined, [{ type: "text", text: "something else" }]],
  ])
})

test("under a picture the slash keeps the picture as it is", async () => {
  const { page, show } = playground
  // A block with a picture can't become text or a heading without losing it, so those commands are
  // missing, while links are still offered.
  await show([{ ...line("a", ""), kind: "video" }], "a")
  await type("/")
  await expect.poll(rows).toContainEqual(expect.stringContaining("Link to a note"))
  expect(await page.locator("[data-suggest]").innerText()).not.toMatch(/Text|Heading|Divider/)
})

test("a day is chosen by keys or by mouse while the caret stays in the text", async () => {
  const { page } = playground
  const selected = () => page.locator("[data-date-pick]").getAttribute("data-date-pick")
  await type("on /date")
  await press("Enter")
  const today = (await selected())!
  // Down and up cancel each other out, and ArrowRight then moves to another day. ArrowLeft below
  // returns to today, which is the day that gets linked.
  await press("ArrowDown", "ArrowUp", "ArrowRight")
  expect(await selected()).not.toBe(today)
  await press("ArrowLeft", "Enter")
  expect(await written()).toBe(`on <${today}>`)

  await type(" /date")
  await press("Enter")
  await page.locator("[data-date-pick] td button").getByText("15", { exact: true }).click()
  await type(".")
  // The first eight characters are the year and the month with both hyphens, so "2026-05-03" and
  // the pressed day give "2026-05-15". The full stop behind it shows that the press left the caret
  // in the text.
  expect(await written()).toBe(`on <${today}> <${today.slice(0, 8)}15>.`)

  // A key that isn't for the calendar is typed as text.
  await type(" /date")
  await press("Enter")
  // The letter closes the calendar and goes into the text. No trace of the command is left before
  // it.
  await type("x")
  expect(await page.locator("[data-date-pick]").count()).toBe(0)
  expect(await written()).toMatch(/\. x$/)
})

test("a new page gets its title in a field of its own and is linked where the caret was", async () => {
  await edit("before  after")
  // Six presses pass "after" and one of the two blanks, so the command is typed between the blanks
  // and has one on each side.
  await press(...Array.from("after ", () => "ArrowLeft"))
  await type("/subpage")
  await press("Enter")
  await type("Foo")
  expect(await playground.page.locator("[role=dialog] p").innerText()).toContain("exists")
  // Another device writes in the line meanwhile.
  const { content } = line("a", "Now before  after")
  // Four more characters now come before the caret's old place. The link must still end up between
  // "before" and "after", so the place has to move along while the title is being typed.
  await playground.dispatch({ type: "setContent", id: "a", content })
  await press("Tab", "Enter")
  await type("!")
  expect(await written()).toBe("Now before <Foo>! after")
})

test("tags are read as typed: a text with blanks is no tag until one chooses it", async () => {
  await type("#one two")
  expect(await highlighted()).toEqual([])
  await press("Enter")
  expect(await written()).toBe("#one two")
  // The new block shows that Enter made a line. Up to here nothing was chosen, so "#one two" is
  // still text.
  expect(await playground.read()).toHaveLength(3)
  await type(" #one")
  await press("ArrowDown", "Enter")
  await type(" #on")
  // Once a tag "one" exists, its beginning is enough to highlight it.
  expect(await highlighted()).toEqual(["one"])
  // Right behind a letter the sign belongs to the word, and no list opens.
  await type(" C#")
  expect(await rows()).toEqual([])
  await edit("")
  await type("#10km")
  await press("ArrowDown", "Enter")
  // A number is treated differently: "10" is a whole text in itself, so the tag "10km" isn't
  // highlighted and Enter leaves "#10" as it is.
  await type(" #10")
  expect(await highlighted()).toEqual([])
  await press("Enter")
  expect(await written()).toBe("<10km> #10")
})

test("a sad face begins no search for blocks", async () => {
  // The other block has the word "again" in it, so a search for what follows the parentheses would
  // find something and Enter could choose it.
  await edit("", "seen again today")
  await type("not again :(( again")
  // The search for blocks begins after a pause.
  await pause(400)
  await press("Enter")
  await type("sad :((")
  await press("Enter")
  await type("next")
  await press("Enter")
  await type("last")
  const lines = (await playground.read()).map(({ content: [node] }) => node)
  const texts = ["not again :(( again", "sad :((", "next", "last", "seen again today"]
  expect(lines).toMatchObject(texts.map(text => ({ text })))
})

test("a tag that was mistyped is found once it is corrected, even after Tab", async () => {
  await type("#on")
  await press("ArrowDown", "Enter")
  await type(" #no")
  // Tab takes no tag here, and the two presses remove just "no". The letters typed next belong to
  // the same "#" and must find the tag again.
  await press("Tab", "Backspace", "Backspace")
  await type("on")
  expect(await highlighted()).toEqual(["on"])
})

test("a block with the typed text comes before newer ones that have only its words", async () => {
  const { page, show } = playground
  // With the search on the server failing, only the blocks of this page are left to be ordered.
  await page.route("**/api/read/search", route => route.abort())
  // These eleven have all the words, but not in the typed order. The one with the very text comes
  // last in the note, so it can be first in the list only because it fits better.
  const others = Array.from({ length: 11 }, (_, at) => line(`b${at}`, `${at}: 3 of the points`))
  await show([line("a", ""), ...others, line("c", "Point 3 of the lecture")], "a")
  await type("((point 3 of")
  await expect.poll(async () => (await rows())[0]).toBe("Point 3 of the lecture\nA note")
  await page.unroute("**/api/read/search")
})

test("blocks are searched for 250 ms after the last key, and late answers are dropped", async () => {
  const { page } = playground
  // Notes down what is really asked for, which shows both the wait after a key and the letters
  // that cause no request.
  const asked: string[] = []
  let isOnline = true
  await page.route("**/api/read/search", async route => {
    const { query } = route.request().postDataJSON()
    asked.push(query)
    if (!isOnline) return route.abort()
    // The earlier answer arrives last.
    await pause(query === "so" ? 600 : 0)
    const content = [{ type: "text", text: `${query} far away` }]
    // Two rows come back for each query, one from "foo" and one from "note". Only the first is
    // expected in the list; the blocks of the open note are found in the page itself.
    const row = { id: "far", object_id: "foo", part: "notes", text: "", content, title: "Foo" }
    await route
      .fulfill({ json: { rows: [row, { ...row, id: "x", object_id: "note" }] } })
      .catch(() => {})
  })
  await edit("some text ")
  await type("((s")
  await page.waitForTimeout(400)
  // A single letter asks for nothing, even long after the wait of 250 ms is over.
  expect(asked).toEqual([])
  await type("o")
  await expect.poll(() => asked).toEqual(["so"])
  await type("m")
  // The two letters follow each other faster than the wait, so "some" is asked for and "som" never
  // is.
  await type("e")
  await expect.poll(rows).toEqual(["something else\nA note", "some far away\nFoo"])
  expect(asked).toEqual(["so", "some"])
  // By now the held-back answer to "so" has arrived as well, and the list must not have changed.
  await page.waitForTimeout(600)
  expect(await rows()).toHaveLength(2)

  isOnline = false
  await type("t")
  await expect.poll(() => asked.length).toBe(3)
  // Without the server the block of the open note remains, and Enter can still take it.
  await expect.poll(rows).toEqual(["something else\nA note"])
  await press("Enter")
  expect(await written()).toBe("some text ((b))")
  await page.unroute("**/api/read/search")
})

test("a press that ends a composition changes nothing in the line that it leads to", async () => {
  const { devtools, page } = playground
  await edit("", "see *this*")
  const { x, y, width, height } = (await page.getByText("see *this*").boundingBox())!
  // Two pixels from the right edge, so the caret goes to the end of the line, where the last
  // asterisk is.
  const at = { x: x + width - 2, y: y + height / 2, button: "left", clickCount: 1 } as const
  await devtools.send("Input.imeSetComposition", { text: "한", selectionStart: 1, selectionEnd: 1 })
  // All three are sent without waiting in between, so that the press arrives while the end of the
  // composition is still being dealt with. Sent one by one they would miss that moment.
  await Promise.all([
    devtools.send("Input.insertText", { text: "한" }),
    devtools.send("Input.dispatchMouseEvent", { type: "mousePressed", ...at }),
    devtools.send("Input.dispatchMouseEvent", { type: "mouseReleased", ...at }),
  ])
  await type("!")
  const lines = (await playground.read()).map(({ content }) => content)
  // The composed sign stays in its line, and the asterisks in the other one don't turn into
  // formatting.
  expect(lines).toEqual([[{ type: "text", text: "한" }], [{ type: "text", text: "see *this*!" }]])
})

test("while an input method composes no list opens; what it leaves behind may open one", async () => {
  const { devtools } = playground
  const compose = (text: string) =>
    devtools.send("Input.imeSetComposition", {
      text,
      selectionStart: text.length,
      selectionEnd: text.length,
    })
  await type("[[")
  // The brackets alone open the list. It has to be there first, or its absence during the
  // composition would prove nothing.
  expect(await rows()).not.toEqual([])
  await compose("jian")
  await compose("jian'ge")
  expect(await rows()).toEqual([])
  await devtools.send("Input.insertText", { text: "间隔" })
  await expect.poll(async () => (await rows())[0]).toBe("New Concept “间隔”")
  await press("Enter")
  expect(await written()).toBe("<间隔>")

  // With this input method the slash key types an ideographic comma.
  await type(" ")
  await devtools.send("Input.insertText", { text: "、" })
  await compose("bt")
  await devtools.send("Input.insertText", { text: "标题" })
  // Polled, since the list is worked out only after the composition has ended.
  await expect.poll(rows).toHaveLength(3)
  await press("Enter")
  expect(await written()).toBe("<间隔> ")
  // A whole link entered at once, with the wide brackets of such a keyboard in place of "[[" and
  // "]]". The part behind the bar becomes its label.
  await devtools.send("Input.insertText", { text: "【【间隔|那个】】" })
  expect(await written()).toBe("<间隔> <间隔|那个>")
})

test("the key behind a composed word finds what the word asks for, however soon it comes", async () => {
  const { devtools, page } = playground
  /** Keys that are pressed while the page is busy arrive all at once. */
  const composeAndPress = async (text: string, key: string) => {
    const range = { selectionStart: 2, selectionEnd: 2 }
    await devtools.send("Input.imeSetComposition", { text: "ji", ...range })
    // Keeps the page from doing anything else for 200 ms. It isn't awaited here, so the composed
    // text and the key are sent meanwhile and wait in line together.
    const busy = page.evaluate("for (const end = Date.now() + 200; Date.now() < end; );")
    const composed = devtools.send("Input.insertText", { text })
    await Promise.all([busy, composed, ...pressKey(devtools, key)])
  }
  await type("[[")
  // Three things have to be ready in time for the key: the list from which Enter chooses, the link
  // that the closing brackets complete, and the address, whose link must end before the wide
  // comma.
  await composeAndPress("间隔", "Enter")
  await composeAndPress("【【间隔】】", " ")
  await composeAndPress("example.com，", "x")
  expect(await written()).toBe("<间隔><间隔> example.com，x")
  expect(await page.locator("[data-block-editor] a").innerText()).toBe("example.com")
})

test("a Korean word is found while its last syllable is composed, and Enter takes only what was shown", async () => {
  const { devtools, page } = playground
  // Composes the word syllable by syllable and leaves it open, as each message replaces the one
  // before. Only endBy enters it for good.
  const write = async (trigger: string, text: string) => {
    await edit("")
    await type(trigger)
    for (let end = 1; end <= text.length; end++) {
      const range = { selectionStart: end, selectionEnd: end }
      await devtools.send("Input.imeSetComposition", { text: text.slice(0, end), ...range })
    }
  }
  // Tells the two outcomes of Enter apart. If a row was taken, "next" follows the link in the
  // first block; if the line was split, it is the text of the second.
  const lines = async () => {
    await type("next")
    const [, second] = await playground.read()
    return [await written(), second!.content[0]]
  }
  const endBy = (text: string, key: string) =>
    Promise.all([devtools.send("Input.insertText", { text }), ...pressKey(devtools, key)])
  // Makes both names known first, so that the lists below have something to find.
  await type("[[김민수]] #운동화")
  await press("ArrowDown", "Enter")

  await write("[[", "김민")
  expect(await highlighted()).toEqual(["김민수"])
  await endBy("김민", "Enter")
  expect(await lines()).toEqual(["<김민수>next", { type: "text", text: "something else" }])

  for (const [trigger, text] of [
    ["#", "새"],
    ["[[", "김민"],
  ] as const) {
    await edit("")
    await type(trigger)
    // The page is busy from before the syllables arrive until after Enter, so no list can have
    // been seen. Although both words fit something, Enter must then leave the text alone and begin
    // a new line.
    const busy = page.evaluate("for (const end = Date.now() + 200; Date.now() < end; );")
    const range = { selectionStart: text.length, selectionEnd: text.length }
    const composed = devtools.send("Input.imeSetComposition", { text, ...range })
    await Promise.all([busy, composed, endBy(text, "Enter")])
    expect(await lines()).toEqual([`${trigger}${text}`, { type: "text", text: "next" }])
  }
})

test("where a keyboard composes every word, the lists follow its letters", async () => {
  const { devtools, page } = playground
  // Kept so that it can be set back: the page isn't reloaded here, and the tests share it.
  const own = await page.evaluate(() => navigator.userAgent)
  const setUserAgent = (userAgent: string) =>
    devtools.send("Emulation.setUserAgentOverride", { userAgent })
  const compose = async (text: string) => {
    for (let end = 1; end <= text.length; end++) {
      const range = { selectionStart: end, selectionEnd: end }
      await devtools.send("Input.imeSetComposition", { text: text.slice(0, end), ...range })
    }
  }
  // Finds a row by a part of its name, so "Kyoto" also finds "Places/Kyoto". The press comes while
  // the letters are still being composed.
  const choose = (name: string) => page.getByRole("option", { name }).click()
  await setUserAgent("Mozilla/5.0 (Linux; Android 14) Chrome/130.0 Mobile Safari/537.36")
  try {
    await type("[[")
    await compose("Kyo")
    await choose("Kyoto")
    await type(" /")
    await compose("hea")
    await choose("Heading 3")
    await type("and #")
    await compose("food")
    await choose("food")
    // Directly behind a word the ideographic comma is just a comma, so the letters that follow
    // must open no list of commands.
    await type(" 苹果、")
    await compose("te")
    expect(await rows()).toEqual([])
    // Ends the composition with the words that are meant, and the text must keep the comma before
    // them.
    await devtools.send("Input.insertText", { text: "特产" })
  } finally {
    await setUserAgent(own)
  }
  expect(await written()).toBe("<Places/Kyoto> and <food> 苹果、特产")
  expect((await playground.read())[0]!.kind).toBe("h3")
})
