/*
 * Plays made-up keys, presses and popups through `handAfter` and checks what the hand makes of the
 * next key or of a closing popup. Each test carries its own hand from event to event and leaves
 * alone the one that the module keeps. The tables replay short phrases with pauses below or above
 * `wordPace`, while the two long tests mix events at random and compare the hand with a simpler
 * model. Their seeds are fixed, so a failing run can be repeated.
 */
import { expect, test } from "vitest"
import { createRandom } from "../../../harness/random.ts"
import {
  type BeforePopup,
  freeHand,
  type Hand,
  type HandKey,
  handAfter,
  isStray,
  wordOverLines,
} from "./hand.ts"

/**
 * Only j and k on selected lines count as steps here.
 */
const keyOn = (on: HandKey["on"], key: string, time = 0): HandKey => ({
  type: "key",
  key,
  time,
  on,
  isCombination: false,
  endsSequence: false,
  isStep: on === "lines" && "jk".includes(key),
})

/** The keys that act as commands when they are typed outside of any text, `pause` apart. */
const commandsOf = (keys: string, pause: number, start: Hand = freeHand): string => {
  let hand = start
  let done = ""
  for (const [index, key] of [...keys].entries()) {
    const event = keyOn("nothing", key, index * pause)
    // `isStray` judges a key by those before it, so it is asked before `handAfter` records the
    // key. In "dad" at a pause of 80 the first d has nothing before it and counts, the a follows a
    // different letter within 250 and is stray, and whatever follows a stray key that quickly is
    // stray too.
    if (!isStray(hand, event)) done += key
    hand = handAfter(hand, event)
  }
  return done
}

const wrote = handAfter(freeHand, keyOn("text", "a"))
/**
 * Closing the popup turns "writing" into "done" only because `isInDialog` is set. The next letter
 * is then judged by its pace alone.
 */
const doneInDialog = handAfter({ ...wrote, isInDialog: true }, { type: "popupGone", before: null })
const passed = handAfter(freeHand, keyOn("text", "Tab"))

test.each([
  ["a word gives one command at the most", "dad had a map", 80, freeHand, "d"],
  ["single keys act at once", "ast", 300, freeHand, "ast"],
  ["the same key again counts", ",,,", 60, freeHand, ",,,"],
  ["who has written gives none", "a b", 900, wrote, ""],
  ["who has only come through a field by Tab gives them", "as", 300, passed, "as"],
  ["who is done in a dialog gives them", "as", 300, doneInDialog, "as"],
  ["a word behind that gives one at the most", "dad had a map", 80, doneInDialog, "d"],
])("%s", (_, keys, pause, hand, commands) => {
  expect(commandsOf(keys, pause, hand)).toBe(commands)
})

/**
 * The text that replaces selected lines when keys are typed over them, or the
 * commands that the keys give.
 */
const typedOver = (keys: string, pause: number, first: HandKey["on"] = "lines"): string => {
  let hand = freeHand
  let done = ""
  for (const [index, key] of [...keys].entries()) {
    // Once the lines are deleted, the caret is in the line above them.
    const event = keyOn(index ? first : "lines", key, index * pause)
    const word = wordOverLines(hand, event)
    // `word` holds only the letters before this key, so the rest is added from `index` on, and the
    // commands in `done` are dropped. In "oops" the second o could still be a repeated command; at
    // the p, `word` is "oo" and "ps" completes it.
    if (word) return word + keys.slice(index)
    done += `<${key}>`
    hand = handAfter(hand, event)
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

test("no letter of who writes becomes a command, and none of who has left the writing vanishes", () => {
  const random = createRandom(1)
  for (let round = 0; round < 2000; round++) {
    let hand = freeHand
    // What the next letter should be. With "either" the test claims nothing, as after a press on a
    // text, where letters are commands on selected lines but stray elsewhere.
    let does: "write" | "command" | "either" = "command"
    let time = 0
    for (let step = 0; step < 30; step++) {
      const pause = random.pick([60, 400])
      time += pause
      const on = random.pick(["text", "cell", "popup", "control"] as const)
      const event = random.pick([
        keyOn("text", random.pick([..."ab "]), time),
        keyOn(random.pick(["nothing", "control", "lines"]), random.pick([..."sadx "]), time),
        keyOn("nothing", "Escape", time),
        { type: "press", on, pressed: null } as const,
        { type: "screen" } as const,
        { type: "field", field: null, isInDialog: false } as const,
      ])
      if (event.type === "key" && event.on === "text") {
        expect(isStray(hand, event)).toBe(false)
        does = "write"
      } else if (event.type === "key" && event.key.trim().length === 1) {
        if (does === "write") expect(isStray(hand, event)).toBe(true)
        // After a pause of 60 the letter could belong to a word, so only 400, which is above
        // `wordPace`, makes it a command for certain.
        if (does === "command" && pause === 400) expect(isStray(hand, event)).toBe(false)
      } else if (event.type === "screen" || (event.type === "key" && event.key === "Escape")) {
        does = "command"
      } else if (event.type === "press" && event.on !== "popup") {
        does = event.on === "control" ? "command" : "either"
      }
      hand = handAfter(hand, event)
    }
  }
})

/** The line where the user goes on writing when the popup closes. */
const lineUnder = (before: BeforePopup | null): string | undefined =>
  before?.caret?.editing?.id ?? (before ? lineUnder(before.under) : undefined)

test("whoever opens dialogs and menus in the middle of writing goes on in the line when all are closed", () => {
  const random = createRandom(2)
  const element = () => ({}) as Element
  for (let round = 0; round < 2000; round++) {
    let hand = freeHand
    let line = ""
    /** The text has the caret only while nothing lies over it. */
    let isInText = false
    let open: readonly BeforePopup[] = []
    const caret = () =>
      isInText ? { editing: { pane: "main", id: line, caret: "end" as const } } : null
    const write = () => {
      line = random.pick(["a", "b", "c"])
      isInText = true
      hand = handAfter(hand, { type: "press", on: "text", pressed: null })
      hand = handAfter(hand, keyOn("text", "x"))
    }
    const press = () => {
      const button = element()
      const on = random.pick(["popup", "control"] as const)
      // The caret is read before `isInText` is cleared. `show` then finds none, so the hand has to
      // take the line from `pressed`.
      hand = handAfter(hand, { type: "press", on, pressed: { button, caret: caret() } })
      isInText = false
      return button
    }
    const show = (from: "nothing" | "menu" | "dialog" | "page", focused: Element | null) => {
      const before = { element: focused, findNext: () => [], caret: caret(), address: "" }
      hand = handAfter(hand, { type: "popup", from, ...before })
      isInText = false
      // This must be the very object in the hand, as `popupGone` finds the popup to remove by
      // identity.
      open = [...open, hand.popups.at(-1)!]
    }
    const close = (before: BeforePopup) => {
      open = open.filter(other => other !== before)
      hand = handAfter(hand, keyOn("own", "Escape"))
      hand = handAfter(hand, { type: "popupGone", before })
      // The line is checked only when the last popup closes. `lineUnder` may then have to go down
      // through `under`, as when a dialog has closed before the one opened from it.
      if (open.length) return
      expect(lineUnder(before)).toBe(line)
      isInText = true
    }
    write()
    for (let step = 0; step < 20; step++) {
      const top = open.at(-1)
      if (top) {
        random.pick([
          () => close(top),
          () => show("dialog", press()),
          // The popup closes because the next one opens.
          () => {
            // The new popup is announced while the old one is still in the hand, so it can take
            // over the old one's way back to the line.
            show(random.pick(["menu", "nothing"]), element())
            close(top)
          },
          () => {
            show("dialog", press())
            close(top)
          },
        ])()
      } else {
        random.pick([
          write,
          () => show("page", element()),
          () => show("page", press()),
          // Some browsers don't give the focus to a pressed button.
          () => {
            press()
            show("nothing", null)
          },
        ])()
      }
    }
  }
})
