import { setTimeout } from "node:timers/promises"
import type { CDPSession } from "playwright-core"
import type { Random } from "../harness/random.ts"
import type { OutlineModel } from "./outlineModel.ts"

const codes: Readonly<Record<string, number>> = {
  Backspace: 8,
  Tab: 9,
  Enter: 13,
  End: 35,
  ArrowLeft: 37,
  ArrowUp: 38,
  ArrowRight: 39,
  ArrowDown: 40,
  "#": 51,
}
const modifiers = { Control: 2, Shift: 8 }

/**
 * Presses a key without waiting for the page, so that the next one may be on its way before this
 * one is handled.
 */
export const press = (
  devtools: CDPSession,
  name: string,
  /** In milliseconds; may be in the past, for a key that arrives late. */
  time = Date.now(),
): Promise<unknown>[] => {
  const parts = name.split("+")
  const key = parts.pop() || "+"
  const held = parts.reduce((sum, part) => sum + modifiers[part as keyof typeof modifiers], 0)
  const isCharacter = key.length === 1
  const isCapital = key !== key.toLowerCase()
  const event = {
    key,
    code: isCharacter ? (key === " " ? "Space" : `Key${key.toUpperCase()}`) : key,
    modifiers: held || (isCharacter && isCapital ? modifiers.Shift : 0),
    windowsVirtualKeyCode: codes[key] ?? key.toUpperCase().charCodeAt(0),
    timestamp: time / 1000,
  }
  const text = key === "Enter" ? "\r" : isCharacter && !held ? key : undefined
  return [
    devtools.send("Input.dispatchKeyEvent", {
      type: text ? "keyDown" : "rawKeyDown",
      ...event,
      text,
    }),
    devtools.send("Input.dispatchKeyEvent", { type: "keyUp", ...event }),
  ]
}

/** Types with an exact pause between the keys as the page sees it, even on a slow machine. */
export const typeAtPace = async (
  devtools: CDPSession,
  text: string,
  pause: number,
): Promise<void> => {
  const start = Date.now() - text.length * pause
  const keys = [...text].flatMap((key, index) => press(devtools, key, start + index * pause))
  await Promise.all(keys)
}

/** Types a text with an input method, for which the letters in `keys` are pressed. */
export const compose = async (devtools: CDPSession, keys: string, text: string): Promise<void> => {
  for (let end = 1; end <= keys.length; end++) {
    const range = { selectionStart: end, selectionEnd: end }
    await devtools.send("Input.imeSetComposition", { text: keys.slice(0, end), ...range })
  }
  await devtools.send("Input.insertText", { text })
}

type Action = readonly [
  weight: number,
  keys: readonly string[],
  change: (model: OutlineModel) => void,
]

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

/**
 * Presses random keys at full speed, and sometimes uses an input method, `pause` milliseconds after
 * the last key. Returns the keys.
 */
export const typeRandomly = async (
  devtools: CDPSession,
  model: OutlineModel,
  random: Random,
  count: number,
  pause = 0,
): Promise<string[]> => {
  const pressed: string[] = []
  const sent: Promise<unknown>[] = []
  for (let at = 0; at < count; at++) {
    const [, keys, change] = nextAction(random)
    change(model)
    pressed.push(...keys)
    sent.push(...keys.flatMap(key => press(devtools, key)))
  }
  await Promise.all(sent)
  if (pause) await setTimeout(pause)
  await compose(devtools, "ni'hao", "你好")
  model.type("你好")
  return pressed
}
