/*
 * Runs isWord over short typed strings, which keysOf turns into key presses with a few made-up
 * commands.
 */
import { expect, test } from "vitest"
import { isWord } from "./letters.ts"

/**
 * The time stays 0, as isWord doesn't read it. In "gj" the j ends a sequence, so only the g is
 * left to judge, and one letter is no word.
 */
const keysOf = (typed: string) =>
  [...typed].map((key, index) => ({
    key,
    time: 0,
    endsSequence: typed[index - 1] === "g" && "ajrt".includes(key),
    does: "jk".includes(key)
      ? ("steps" as const)
      : "dthf".includes(key)
        ? ("changesLines" as const)
        : undefined,
  }))

test.each([
  [
    "two different keys are a word",
    "just|ok|km|tja|gre|gas|1. a|- b|jk r|oops|xx, n|a dog|j s",
    true,
  ],
  ["a letter alone is a command", "d|j|o|g", false],
  ["so is the same one again", "ddd|oo", false],
  ["so are two that belong together", "gj|gt", false],
  ["and steps, with the keys between and behind them", "jjkd|jjo|tjtj|jt", false],
])("%s", (_, typed, expected) => {
  for (const keys of typed.split("|"))
    expect([keys, isWord(keysOf(keys))]).toEqual([keys, expected])
})
