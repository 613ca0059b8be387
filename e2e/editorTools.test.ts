/*
 * Drives the editor page in a browser with key presses, clicks, pastes and input method text, and
 * checks what the note holds afterwards. One playground is opened for all tests, and each test
 * starts by putting its own lines there with `edit`. It then acts through `press`, `type` or the
 * toolbar and compares the strings from `written`, or the raw blocks when the second line matters
 * too. Because the page is shared, a test that skipped `edit` would begin with the text and caret
 * of the one before it.
 */
import { afterAll, expect, test } from "vitest"
import type { InlineContent, TextNode } from "../src/model/content/inlineContent.ts"
import { openForAllTests } from "./beginAnew.ts"
import { openPlayground, type Playground } from "./playground.ts"

let playground: Playground

openForAllTests(async () => {
  playground = await openPlayground("editor.html?tools")
  const record = { hexcode: "1", emoji: "😂", label: "joy", tags: ["laugh"], group: 0, version: 1 }
  // With this single record as the answer, `:jo` can only find “joy”. The route is set after the
  // page has opened, so it covers only requests made from then on.
  await playground.page.route("**/app/emojibase/**", route => route.fulfill({ json: [record] }))
  return playground.page.context()
})

// The `?.` matters when opening failed: `playground` is then still undefined, and closing it would
// hide the first error behind a second.
afterAll(() => playground?.close())

/** Opens a note with two lines and the caret at the end of the first one. */
const edit = (content: InlineContent): Promise<void> =>
  playground.show(
    [
      { id: "a", content },
      { id: "b", content: [] },
    ],
    "a",
  )

/**
 * Without an `href` the spread adds nothing, so the node has no `marks` key at all.
 */
const text = (value: string, href?: string): TextNode => ({
  type: "text",
  text: value,
  ...(href && { marks: [{ type: "link", attrs: { href } }] }),
})

/**
 * Each key is awaited before the next, so in a row like "@", "Enter" the later key meets what the
 * earlier one has brought up.
 */
const press = async (...keys: readonly string[]) => {
  for (const key of keys) await playground.page.keyboard.press(key)
}

const type = (value: string) => playground.page.keyboard.type(value)

const toolbar = () => playground.page.getByRole("toolbar")

/** The pieces of the first line with their formatting, and links by their labels. */
const written = async (): Promise<string[]> => {
  // Reads only the first block. Tests that care where the next line went must call
  // `playground.read` themselves.
  const [block] = await playground.read()
  return block!.content.map(node => {
    const marks = (node.marks ?? []).map(mark =>
      mark.type === "link" ? mark.attrs.href : mark.type,
    )
    const shown = node.type === "wikiLink" ? `<${node.attrs.label ?? node.attrs.id}>` : ""
    return [node.type === "text" ? node.text : shown, ...marks].join()
  })
}

test("the toolbar changes the selected text, each time as one step to undo", async () => {
  await edit([text("some words")])
  // The caret stands at the end of the line, so this selects the last word, "words".
  await press("Control+Shift+ArrowLeft")
  await toolbar().getByRole("button", { name: "Bold" }).click()
  expect(await written()).toEqual(["some ", "words,bold"])
  await toolbar().getByRole("button", { name: "Color" }).click()
  // Escape must lead back from the colors to the buttons with the word still selected, since the
  // link below is put on that same word.
  await press("Escape")
  await toolbar().getByRole("button", { name: "Bold" }).waitFor()
  await press("Control+k")
  await type("javascript:alert(1)")
  await press("Enter")
  expect(await written()).toEqual(["some ", "words,bold"])
  // The refused address leaves its field open, so this selects what is in the field, not the
  // note's text.
  await press("Control+a")
  await type("example.com")
  await press("Enter")
  expect(await written()).toEqual(["some ", "words,http://example.com,bold"])
  // Takes back the link alone; bold was an earlier step and has to stay.
  await press("Control+z")
  expect(await written()).toEqual(["some ", "words,bold"])
  await press("End")
  await toolbar().waitFor({ state: "detached" })
  await type("!")
  expect(await written()).toEqual(["some ", "words!,bold"])
})

test("the keyboard reaches the toolbar and leads back to the text", async () => {
  await edit([text("some words")])
  // Alt+F10 moves the focus to the toolbar and the arrow goes on to Italic. After Enter the keys
  // belong to the text again, so the next ArrowRight only ends the selection.
  await press("Control+Shift+ArrowLeft", "Alt+F10", "ArrowRight", "Enter")
  expect(await written()).toEqual(["some ", "words,italic"])
  await press("ArrowRight")
  await type("!")
  expect(await written()).toEqual(["some ", "words!,italic"])
})

test("selected words and a typed at sign become links to notes", async () => {
  await edit([text("about foo")])
  // The at sign doesn't replace the selected word but looks for a note by it; the word remains as
  // the link's label.
  await press("Control+Shift+ArrowLeft", "@", "Enter")
  await type(" and @Kyo")
  await press("Enter")
  await type(" @")
  await press("Escape")
  await type("home")
  expect(await written()).toEqual(["about ", "<foo>", " and ", "<kyoto>", " @home"])
})

test("a line may end with somebody's name, with or without a full stop", async () => {
  await edit([])
  await type("ask @Places/Kyoto")
  // What is typed after this Enter decides about the line: "Next" lands on a new one, while pieces
  // such as "'s" or " is" in the test below stay behind the link.
  await press("Enter")
  await type("Next @Places Kyoto.")
  await press("Enter")
  await type("Last")
  // The empty block "b" from `edit` comes after the typed lines, so only the first three are
  // compared.
  const lines = (await playground.read()).map(({ content }) => content)
  expect(lines.slice(0, 3)).toEqual([
    [text("ask "), { type: "wikiLink", attrs: { id: "kyoto" } }],
    [text("Next @Places Kyoto.")],
    [text("Last")],
  ])
})

test.each(["'s", "-led", " is", ", too"])(
  "behind a name that Enter has linked, “%s” goes on",
  async more => {
    await edit([])
    await type("@Places/Kyoto")
    await press("Enter")
    await type(more)
    expect(await written()).toEqual(["<kyoto>", more])
  },
)

test("an undo turns the link of an at sign back into what was typed", async () => {
  await edit([])
  await type("ask @Kyo")
  await press("Enter", "Control+z")
  await type("to")
  expect(await written()).toEqual(["ask @Kyoto"])
})

test("an at sign in an address takes no letter away", async () => {
  await edit([])
  await type("ask bob@example.com or @ann")
  await press("Escape")
  await type(" now")
  expect(await written()).toEqual([
    "ask ",
    "bob@example.com,mailto:bob@example.com",
    " or @ann now",
  ])
  await type(" @eve")
  await playground.page.locator("[data-block-id=b]").click()
  expect((await written()).at(-1)).toBe(" or @ann now @eve")
  await edit([])
  await type("(bob@example.com), at home or bob@example.org")
  await press("Enter")
  await type("Next")
  expect(await written()).toEqual([
    "(bob@example.com), at home or ",
    "bob@example.org,mailto:bob@example.org",
  ])
})

test("an at sign behind a Latin letter or a digit is text", async () => {
  await edit([])
  // `insertText` sends no key events, only the input. The address that follows must be linked
  // without these characters, though no blank parts them.
  await playground.page.keyboard.insertText("发邮件给")
  await type("lin@example.com")
  await playground.compose(",", "，")
  await type("react@19 and root@Kyoto")
  await press("Enter")
  await type("Next")
  const link = "lin@example.com,mailto:lin@example.com"
  expect(await written()).toEqual(["发邮件给", link, "，react@19 and root@Kyoto"])
})

test("an at sign can be taken back", async () => {
  await edit([])
  await type("to @")
  await press("Backspace")
  await type("be")
  expect(await written()).toEqual(["to be"])
})

test("what stands behind an at sign stays text unless a note is called so, or is made by hand", async () => {
  await edit([])
  await type("ask @bob tomorrow")
  await press("Enter")
  await type("Next")
  expect(await written()).toEqual(["ask @bob tomorrow"])
  await edit([])
  await type("run `npm i @types/node` and @New idea")
  // ArrowDown goes past plain Enter's choice to the entry that makes a note. The new link has no
  // label, so its 36-character id is what shows.
  await press("ArrowDown", "Enter")
  const note = expect.stringMatching(/^<[\w-]{36}>$/)
  expect(await written()).toEqual(["run ", "npm i @types/node,code", " and ", note])
})

test("an at sign with a blank behind it is only a sign", async () => {
  await edit([])
  await type("meet @ 5pm")
  await press("Enter")
  expect(await written()).toEqual(["meet @ 5pm"])
})

test("the card of a link edits all of it while one writes elsewhere", async () => {
  await edit([text("see "), text("the docs", "https://a.org"), text(" now")])
  await playground.page.locator("a[data-external-link]").hover()
  await playground.page.getByRole("button", { name: "Edit link" }).click()
  await press("Control+a")
  await type("this")
  await press("Enter")
  // The caret has stayed at the end of the line while the card was used, so the sign follows "
  // now".
  await type("!")
  expect(await written()).toEqual(["see ", "this,https://a.org", " now!"])
})

test("emoji complete behind a colon", async () => {
  await edit([])
  await type("so :jo")
  // The records come by a request, so Enter has to wait until the option is there.
  await playground.page.getByRole("option", { name: "joy" }).waitFor()
  await press("Enter")
  await type("!")
  expect(await written()).toEqual(["so 😂!"])
})

test("Enter behind a pasted address keeps the link and makes the next line, also for an input method", async () => {
  await edit([])
  await playground.page.evaluate(() => {
    const clipboardData = new DataTransfer()
    clipboardData.setData("text/plain", "https://example.com/recipe")
    // A dispatched paste inserts nothing by itself; the editor's handler must do it. The event has
    // to bubble to reach handlers further up, and be cancelable for `preventDefault` to count.
    const event = new ClipboardEvent("paste", { clipboardData, bubbles: true, cancelable: true })
    document.activeElement!.dispatchEvent(event)
  })
  await playground.page.getByRole("option", { name: "Keep as link" }).waitFor()
  await press("Enter")
  await playground.compose("niunai", "牛奶")
  const lines = (await playground.read()).slice(0, 2).map(({ content }) => content[0])
  expect(lines).toMatchObject([{ text: "https://example.com/recipe" }, { text: "牛奶" }])
})

test("behind a tag that was typed to its end, a word right behind Enter begins the next line", async () => {
  await edit([])
  await type("Salt #shop")
  await press("ArrowDown", "Enter")
  for (const [typed, next] of [
    [" Buy #sho", "!"],
    [" Milk #shop", "Eggs"],
  ] as const) {
    // `#sho` is only a beginning, so "!" stays on the line; `#shop` is complete, so "Eggs" starts
    // the next one.
    await type(typed)
    await press("Enter")
    await type(next)
  }
  const [first, second] = await playground.read()
  expect(first!.content.filter(({ type }) => type === "wikiLink")).toHaveLength(3)
  expect(second!.content).toEqual([text("Eggs")])
})

test("a backquote that is a dead key makes the selected text code, and a letter with it takes its place", async () => {
  await edit([text("see the word")])
  await press("Control+Shift+ArrowLeft")
  await playground.compose("`", "`")
  // Polls because the change may come a moment after the composition has ended.
  await expect.poll(written).toEqual(["see the ", "word,code"])
  await press("Control+z")
  expect(await written()).toEqual(["see the word"])
  await edit([text("see the word")])
  await press("Control+Shift+ArrowLeft")
  await playground.compose("`", "à")
  await expect.poll(written).toEqual(["see the à"])
})
