import type { CDPSession } from "playwright-core"
import { afterAll, beforeAll, expect, test } from "vitest"
import { createRandom, type Random } from "../harness/random.ts"
import { drawSpecs, OutlineModel } from "./outlineModel.ts"
import { openPlayground, type Playground } from "./playground.ts"

let playground: Playground

beforeAll(async () => {
  playground = await openPlayground()
})

afterAll(() => playground?.close())

const codes: Readonly<Record<string, number>> = {
  Backspace: 8,
  Tab: 9,
  Enter: 13,
  End: 35,
  ArrowLeft: 37,
  ArrowUp: 38,
  ArrowRight: 39,
  ArrowDown: 40,
}
const modifiers = { Control: 2, Shift: 8 }

/** Like a hand that never waits for the page: the next key is on its way before this one is done. */
const press = (devtools: CDPSession, name: string): Promise<unknown>[] => {
  const parts = name.split("+")
  const key = parts.pop() || "+"
  const held = parts.reduce((sum, part) => sum + modifiers[part as keyof typeof modifiers], 0)
  const isCharacter = key.length === 1
  const event = {
    key,
    code: isCharacter ? (key === " " ? "Space" : `Key${key.toUpperCase()}`) : key,
    modifiers: held,
    windowsVirtualKeyCode: codes[key] ?? key.toUpperCase().charCodeAt(0),
  }
  const text = key === "Enter" ? "\r" : isCharacter && !held ? key : undefined
  return [
    devtools.send("Input.dispatchKeyEvent", { type: text ? "keyDown" : "rawKeyDown", ...event, text }),
    devtools.send("Input.dispatchKeyEvent", { type: "keyUp", ...event }),
  ]
}

type Action = readonly [weight: number, keys: readonly string[], change: (model: OutlineModel) => void]

const actions: readonly Action[] = [
  [8, [" "], model => model.type(" ")],
  [5, ["Enter"], model => model.enter()],
  [4, ["Backspace"], model => model.backspace()],
  [3, ["Tab"], model => model.indent()],
  [2, ["Shift+Tab"], model => model.outdent()],
  [3, ["ArrowLeft"], model => model.left()],
  [2, ["ArrowRight"], model => model.right()],
  [2, ["End"], model => model.endOfLine(0)],
  [1, ["ArrowUp", "End"], model => model.endOfLine(-1)],
  [1, ["ArrowDown", "End"], model => model.endOfLine(1)],
  [2, ["Control+z", "Control+Shift+z"], () => {}],
]

const letters = "abcdefghijklmnopqrstuvwxyz"
const lettersWeight = 60

const nextAction = (random: Random): Action => {
  const total = actions.reduce((sum, [weight]) => sum + weight, lettersWeight)
  let at = random.below(total)
  for (const action of actions) {
    at -= action[0]
    if (at < 0) return action
  }
  const letter = random.pick([...letters])
  return [0, [letter], model => model.type(letter)]
}

const lines = ["one", "two", "three"]
const specs = lines.map((text, index) => ({
  id: `b${index}`,
  content: [{ type: "text" as const, text }],
}))

test.each([1, 2, 3])("keys pressed without a pause all arrive, in their order (%i)", async seed => {
  const random = createRandom(seed)
  const { devtools, show, read } = playground
  await show(specs, "b0")
  const model = new OutlineModel(lines)
  model.endOfLine(0)
  model.type("x")
  const sent = press(devtools, "x")
  const pressed = []
  for (let count = 0; count < 2000; count++) {
    const [, keys, change] = nextAction(random)
    change(model)
    pressed.push(...keys)
    sent.push(...keys.flatMap(key => press(devtools, key)))
    if (count % 100 < 99) continue
    await Promise.all(sent.splice(0))
    expect(drawSpecs(await read()), pressed.splice(0).join(" ")).toEqual(model.draw())
  }
})
