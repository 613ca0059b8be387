import { expect, test } from "vitest"
import { createRandom } from "../../../harness/random.ts"
import { isInWord, type Letters, lettersAfter, noLetters, type PressedKey } from "./letters.ts"

const keyOn = (on: PressedKey["on"], key: string, time = 0): PressedKey => ({
  key,
  time,
  on,
  isCombination: false,
  endsSequence: false,
  does: "jk".includes(key) ? "steps" : "dthf".includes(key) ? "changesLines" : undefined,
})

const endsSequence = (keys: string, index: number): boolean =>
  keys[index - 1] === "g" && "ajrt".includes(keys[index]!)

/** The keys that act as commands when they are typed outside of any text, `pause` apart. */
const commandsOf = (keys: string, pause: number, start: Letters = noLetters): string => {
  let letters = start
  let done = ""
  for (const [index, key] of [...keys].entries()) {
    const pressed = {
      ...keyOn("nothing", key, index * pause),
      endsSequence: endsSequence(keys, index),
    }
    if (!isInWord(letters, pressed)) done += key
    letters = lettersAfter(letters, pressed)
  }
  return done
}

const wrote = lettersAfter(noLetters, keyOn("text", "a"))

test.each([
  ["a word gives one command at the most", "dad had a map", 80, "d"],
  ["single keys act at once", "ast", 400, "ast"],
  ["a word goes on behind its signs", "don't, no", 80, "d"],
  ["the same key again counts", ",,,", 60, ",,,"],
  ["signs are no letters", "k[],,.", 60, "k[],,."],
  ["yesterday is one key from the journal", "gagj,", 60, "gagj,"],
])("%s", (_, keys, pause, commands) => {
  expect(commandsOf(keys, pause)).toBe(commands)
  expect(commandsOf(keys, pause, wrote)).toBe(commands)
})

test("the first letter waits only behind a text", () => {
  const after = (...keys: PressedKey[]) => keys.reduce(lettersAfter, noLetters).isWriting
  expect(after(keyOn("text", "a"))).toBe(true)
  expect(after(keyOn("text", "a"), keyOn("nothing", "t", 900))).toBe(false)
  expect(after(keyOn("text", "a"), keyOn("text", "Escape"))).toBe(false)
  expect(after(keyOn("text", "Tab"))).toBe(false)
})

/** The text that replaces selected lines when keys are typed over them, or the commands that the keys give. */
const typedOver = (keys: string, pause: number): string => {
  let letters = noLetters
  let done = ""
  for (const [index, key] of [...keys].entries()) {
    const pressed = {
      ...keyOn("lines", key, index * pause),
      endsSequence: endsSequence(keys, index),
    }
    if (isInWord(letters, pressed)) return keys
    done += `<${key}>`
    letters = lettersAfter(letters, pressed)
  }
  return done
}

test.each([
  [
    "a word takes their place",
    "just|ok|km|tja|great|gas|1. a|- b|jk rowling|oops|xx, no|a dog|j so",
    true,
  ],
  ["the same letter again is a command", "ddd|oo", false],
  ["so is one of two keys", "gj|gt", false],
  ["and steps are, with the keys between and behind them", "jjkd|jjo|tjtj|jt", false],
])("over selected lines %s", (_, typed, isWord) => {
  for (const keys of typed.split("|")) {
    const commands = [...keys].map(key => `<${key}>`).join("")
    expect(typedOver(keys, 399)).toBe(isWord ? keys : commands)
    expect(typedOver(keys, 400)).toBe(commands)
  }
})

test("whoever writes deletes no line that has been selected by itself", () => {
  const random = createRandom(1)
  for (let round = 0; round < 1000; round++) {
    let letters = noLetters
    let isWriting = false
    let time = 0
    for (let step = 0; step < 30; step++) {
      time += random.pick([60, 500])
      const on = random.pick(["text", "nothing", "control", "lines"] as const)
      const pressed = keyOn(on, random.pick([..."sadx ", "Escape"]), time)
      const isMeant = on === "lines" && isWriting && pressed.key.length === 1
      if (isMeant) expect(isInWord(letters, pressed)).toBe(true)
      if (pressed.key === "Escape") isWriting = false
      else if (on !== "lines") isWriting = on === "text"
      letters = lettersAfter(letters, pressed)
    }
  }
})
