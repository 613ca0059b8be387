import { afterAll, expect, test } from "vitest"
import { createRandom } from "../harness/random.ts"
import { openForAllTests } from "./beginAnew.ts"
import { typeRandomly } from "./fastHand.ts"
import { drawSpecs, OutlineModel } from "./outlineModel.ts"
import { openPlayground, type Playground } from "./playground.ts"

let playground: Playground

openForAllTests(async () => {
  playground = await openPlayground()
  // Wide, so that no line wraps: the End key would stop at the wrap.
  await playground.page.setViewportSize({ width: 2400, height: 800 })
  return playground.page.context()
})

afterAll(() => playground?.close())

const lines = ["one", "two", "three"]
const specs = lines.map((text, index) => ({
  id: `b${index}`,
  content: [{ type: "text" as const, text }],
}))

test.each([1, 2])("keys pressed without a pause all arrive, in their order (%i)", async seed => {
  const random = createRandom(seed)
  const { devtools, show, read } = playground
  await show(specs, "b0")
  const model = new OutlineModel(lines)
  model.endOfLine(0)
  for (let count = 0; count < 2000; count += 50) {
    const pressed = await typeRandomly(devtools, model, random, 50)
    expect(drawSpecs(await read()), pressed.join(" ")).toEqual(model.draw())
  }
})

test("so they do with a keyboard on Android", async () => {
  const { page, devtools, show, read } = playground
  const own = await page.evaluate("navigator.userAgent")
  const openAs = async (userAgent: string) => {
    await devtools.send("Emulation.setUserAgentOverride", { userAgent })
    await page.reload()
    await page.waitForSelector("[data-block-id]")
  }
  await openAs("Mozilla/5.0 (Linux; Android 14) AppleWebKit/537.36 Chrome/131.0.0.0 Mobile")
  const random = createRandom(1)
  await show(specs, "b0")
  const model = new OutlineModel(lines)
  model.endOfLine(0)
  for (let count = 0; count < 1000; count += 50) {
    // For 50 ms after a Backspace the editor waits for the keyboard to make the change itself.
    const pressed = await typeRandomly(devtools, model, random, 50, 60)
    expect(drawSpecs(await read()), pressed.join(" ")).toEqual(model.draw())
  }
  await openAs(String(own))
})

const text = (value: string) => [{ type: "text" as const, text: value }]

test("an input method writes into any text, and rules wait until it is done", async () => {
  const { page, show, read, compose } = playground
  const link = { type: "wikiLink" as const, attrs: { id: "foo" } }
  await show(
    [
      { id: "a", content: [] },
      { id: "b", content: [link] },
    ],
    "a",
  )
  await compose("zhe", "这")
  await page.keyboard.type("**")
  await compose("zhong'dian", "重点")
  await page.keyboard.type("**")
  await compose("hou", "后")
  await page.keyboard.press("ArrowDown")
  await page.keyboard.press("End")
  await compose("hou", "后")
  await page.keyboard.press("Home")
  await compose("qian", "前")
  const [first, second] = await read()
  expect(first!.content).toEqual([
    ...text("这"),
    { type: "text", text: "重点", marks: [{ type: "bold" }] },
    ...text("后"),
  ])
  expect(second!.content).toEqual([...text("前"), link, ...text("后")])
})

test("one undo takes back a word that was chosen slowly", async () => {
  const { page, devtools, show, read } = playground
  await show([{ id: "a", content: text("今天") }], "a", 2)
  await devtools.send("Input.imeSetComposition", {
    text: "ni",
    selectionStart: 2,
    selectionEnd: 2,
  })
  await page.waitForTimeout(1100)
  await devtools.send("Input.insertText", { text: "你" })
  expect((await read())[0]!.content).toEqual(text("今天你"))
  await page.waitForTimeout(50)
  await page.keyboard.press("Control+z")
  expect((await read())[0]!.content).toEqual(text("今天"))
})

test("tools that load in the middle of a word let one write on", async () => {
  const { page, devtools, show, read } = playground
  await show([{ id: "a", content: text("今天") }], "a", 2)
  const write = (keys: string) => {
    const caret = { selectionStart: keys.length, selectionEnd: keys.length }
    return devtools.send("Input.imeSetComposition", { text: keys, ...caret })
  }
  await write("n")
  await page.evaluate("playground.changeEditorPlugins(plugins => [...plugins])")
  await write("ni")
  await devtools.send("Input.insertText", { text: "你" })
  expect((await read())[0]!.content).toEqual(text("今天你"))
})

test("the next key finds what a menu or another device did to the block", async () => {
  const { page, show, read, dispatch } = playground
  await show([{ id: "a", content: text("one") }], "a")
  await page.keyboard.type("!")
  await dispatch({ type: "setContent", id: "a", content: text("one, two") })
  await page.keyboard.type("?")
  expect((await read())[0]!.content).toEqual(text("one, two?"))
  await dispatch({ type: "setKind", ids: ["a"], kind: "code", lang: "typescript" })
  await page.keyboard.type("*x*")
  expect(await read()).toMatchObject([{ kind: "code", content: text("one, two?*x*") }])
  expect(await page.locator("[data-block-editor] pre").count()).toBe(1)
})

test.each([
  ["Dinner with Ada", 15, "Late dinner with Ada", "Late dinner with Ada!"],
  ["Dinner with Ada", 15, "Dinner with Ada, Bob", "Dinner with Ada, Bob!"],
  ["Dinner with Ada", 6, "Dinner at home with Ada", "Dinner! at home with Ada"],
  ["Dinner with Ada", 15, "Dinner", "Dinner!"],
  ["Dinner with Ada", 2, "Dinner with Ada, Bob", "Di!nner with Ada, Bob"],
  ["baa", 3, "baaa", "baaa!"],
])("the caret in %j at %i stays where one writes when it becomes %j", async (old, at, now, end) => {
  const { page, show, read, dispatch } = playground
  await show([{ id: "a", content: text(old) }], "a", at)
  await dispatch({ type: "setContent", id: "a", content: text(now) })
  await page.keyboard.type("!")
  expect((await read())[0]!.content).toEqual(text(end))
})

test("what another device writes stays when a word was left half composed", async () => {
  const { page, devtools, show, read, dispatch } = playground
  await show([{ id: "a", content: text("今天") }], "a")
  const range = { selectionStart: 2, selectionEnd: 2 }
  await devtools.send("Input.imeSetComposition", { text: "ni", ...range })
  await dispatch({ type: "setContent", id: "a", content: text("今天ni，明天") })
  await devtools.send("Input.insertText", { text: "你" })
  await page.keyboard.type("!")
  expect((await read())[0]!.content).toEqual(text("今天你!，明天"))
})

test("whoever writes in a line goes on there when it is moved meanwhile", async () => {
  const { page, show, read, dispatch } = playground
  await show(
    [{ id: "a", content: text("a"), children: [{ id: "b", content: text("end") }] }],
    "b",
    0,
  )
  await page.keyboard.type("one ")
  await dispatch({ type: "outdent", ids: ["b"] })
  await page.keyboard.type("two ")
  expect((await read())[1]!.content).toEqual(text("one two end"))
})

test("a line that has come from another note says what it says in the one that is shown", async () => {
  const { page, show, read, dispatch } = playground
  await show(
    [
      { id: "a", content: text("old") },
      { id: "b", content: [] },
    ],
    "b",
  )
  await page.evaluate(`playground.store.setState(({ trees }) => ({
    trees: new Map([["left", trees.values().next().value], ...trees]),
  }))`)
  await dispatch({ type: "setContent", id: "a", content: text("new") })
  await page.keyboard.press("ArrowUp")
  await page.keyboard.press("End")
  await page.keyboard.type("!")
  expect((await read())[0]!.content).toEqual(text("new!"))
})

test("whoever makes code of a line with a link goes on at its end", async () => {
  const { page, show, read, dispatch } = playground
  const link = { type: "wikiLink", attrs: { id: "x" } } as const
  await show([{ id: "a", content: [...text("see "), link, ...text(" now")] }], "a")
  await dispatch({ type: "setKind", ids: ["a"], kind: "code", titles: { x: "Plan" } })
  await page.keyboard.type("!")
  expect((await read())[0]!.content).toEqual(text("see [[Plan]] now!"))
})

test("a text of a newer version is selected and never written over", async () => {
  const { page, show, read } = playground
  const content = [...text("see "), { type: "diagramLink", attrs: { id: "x" } }] as never
  await show(
    [
      { id: "a", content },
      { id: "b", content: text("b") },
    ],
    "a",
  )
  await page.keyboard.type("abc")
  expect((await read())[0]!.content).toEqual(content)
})

test("typing changes no other row of the page", async () => {
  const { page, show } = playground
  const many = Array.from({ length: 100 }, (_, index) => ({ id: `m${index}`, content: text("m") }))
  await show(many, "m50")
  await page.evaluate(`{
    globalThis.changedRows = new Set()
    new MutationObserver(changes => {
      for (const { target } of changes) {
        const element = target instanceof Element ? target : target.parentElement
        changedRows.add(element.closest("[data-block-id]")?.dataset.blockId)
      }
    }).observe(document.querySelector("#root"), {
      subtree: true, childList: true, characterData: true, attributes: true,
    })
  }`)
  await page.keyboard.type("hello")
  expect(await page.evaluate("[...changedRows]")).toEqual(["m50"])
})
