/*
 * Checks the order in which `nextTurn` lets waiting works go on. All works of a test enter the
 * line synchronously, before the first `setImmediate` fires, so `done` shows the order of the
 * turns alone.
 */
import { expect, test } from "vitest"
import { nextTurn } from "./turns.ts"

const orderOf = async (...owners: string[]): Promise<string[]> => {
  const done: string[] = []
  const work = async (owner: string) => {
    await nextTurn(owner)
    done.push(owner)
  }
  await Promise.all(owners.map(work))
  return done
}

test("whoever waits for a turn is behind one work of each other account, not behind all", async () => {
  const done = await orderOf("greedy", "greedy", "greedy", "greedy", "modest")
  expect(done).toEqual(["greedy", "modest", "greedy", "greedy", "greedy"])
})

test("many accounts at one site have as many turns as one, and share them", async () => {
  // What follows the space is the site, here one for three owners.
  const strangers = ["1 away", "2 away", "3 away"]
  expect(await orderOf(...strangers, "Ann home", "Ann home", "Ben home")).toEqual([
    "1 away",
    "Ann home",
    "2 away",
    "Ben home",
    "3 away",
    "Ann home",
  ])
})
