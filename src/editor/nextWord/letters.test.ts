import { expect, test } from "vitest"
import { createRandom } from "../../../harness/random.ts"
import {
  isStray,
  type Letters,
  lettersAfter,
  noLetters,
  type PressedKey,
  wordOverLines,
} from "./letters.ts"

const keyOn = (on: PressedKey["on"], key: string, time = 0): PressedKey => ({
  key,
  time,
  on,
  isCombination: false,
  endsSequence: false,
  isStep: on === "lines" && "jk".includes(key),
})

/** The keys that act as commands when they are typed outside of any text, `pause` apart. */
const commandsOf = (keys: string, pause: number, start: Letters = noLetters): string => {
  let letters = start
  let done = ""
  for (const [index, key] of [...keys].entries()) {
    const pressed = keyOn("nothing", key, index * pause)
    if (!isStray(letters, pressed)) done += key
    letters = lettersAfter(letters, pressed)
  }
  return done
}

const wrote = lettersAfter(noLetters, keyOn("text", "a"))

test.each([
  ["a word gives one command at the most", "dad had a map", 80, "d"],
  ["single keys act at once", "ast", 300, "ast"],
  ["the same key again counts", ",,,", 60, ",,,"],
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

/**
 * The text that replaces selected lines when keys are typed over them, or the
 * commands that the keys give.
 */
const typedOver = (keys: string, pause: number, first: PressedKey["on"] = "lines"): string => {
  let letters = noLetters
  let done = ""
  for (const [index, key] of [...keys].entries()) {
    // Once the lines are deleted, the caret is in the line above them.
    const pressed = keyOn(index ? first : "lines", key, index * pause)
    const word = wordOverLines(letters, pressed)
    if (word) return word + keys.slice(index)
    done += `<${key}>`
    letters = lettersAfter(letters, pressed)
  }
  return done
}

test.each([
  ["a word takes their place", "dawn broke", 80, "lines", "dawn broke"],
  ["so does one whose first letter has deleted them", "dawn", 80, "text", "dawn"],
  ["or that begins with the same letter twice", "oops", 80, "lines", "oops"],
  ["or with a step", "just", 80, "lines", "just"],
  ["or is one letter long", "a dog", 80, "lines", "a dog"],
  ["single keys are commands", "dth", 300, "lines", "<d><t><h>"],
  ["steps are taken in a row, and then something is done", "jjkd", 80, "lines", "<j><j><k><d>"],
] as const)("over selected lines %s", (_, keys, pause, on, result) => {
  expect(typedOver(keys, pause, on)).toBe(result)
})

test("whoever writes deletes no line that has been selected by itself", () => {
  const random = createRandom(1)
  for (let round = 0; round < 1000; round++) {
    let letters = noLetters
    let isWriting = false
    let time = 0
    for (let step = 0; step < 30; step++) {
      time += random.pick([60, 400])
      const on = random.pick(["text", "nothing", "control", "lines"] as const)
      const pressed = keyOn(on, random.pick([..."sadx ", "Escape"]), time)
      if (on === "lines" && pressed.key.length === 1) {
        expect(isStray(letters, pressed)).toBe(isWriting)
      }
      if (pressed.key === "Escape") isWriting = false
      else if (on !== "lines") isWriting = on === "text"
      letters = lettersAfter(letters, pressed)
    }
  }
})
