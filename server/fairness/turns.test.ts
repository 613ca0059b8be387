import { expect, test } from "vitest"
import { nextTurn } from "./turns.ts"

test("whoever waits for a turn is behind one work of each other account, not behind all", async () => {
  const done: string[] = []
  const work = async (owner: string) => {
    await nextTurn(owner)
    done.push(owner)
  }
  await Promise.all(["greedy", "greedy", "greedy", "greedy", "modest"].map(work))
  expect(done).toEqual(["greedy", "modest", "greedy", "greedy", "greedy"])
})
