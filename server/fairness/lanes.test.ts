/*
 * Lets several owners compete for places from `createLanes` and checks the order in which their
 * work begins or ends. The first test runs on real time, with shares short enough that work is
 * broken off and starts over. The others have shares of 10 seconds and hold work open on promises
 * that they resolve themselves, so only the choice of the next owner matters.
 */
import { expect, test } from "vitest"
import { pause } from "#shared/lib/pause.ts"
import { createLanes } from "./lanes.ts"

test("small work soon gets the place of a stranger's, which is done later all the same", async () => {
  const inLanes = createLanes(
    { places: 1, shareMs: 30, limitMs: 10_000 },
    { places: 1, shareMs: 60, limitMs: 10_000 },
  )
  const ended: string[] = []
  const work = async (owner: string, ms: number) => {
    await inLanes(owner, async checkTime => {
      // Set anew at each start, so broken-off work needs its full time again. While others wait,
      // 200 ms fit only once the last lane's share has doubled from 60 to 240.
      const end = performance.now() + ms
      while (performance.now() < end) {
        checkTime()
        await pause(5)
      }
    })
    ended.push(`${owner} ${ms}`)
  }
  const greedy = Array.from({ length: 3 }, () => work("greedy", 200))
  await Promise.all([...greedy, work("modest", 1)])
  expect(ended).toEqual(["modest 1", "greedy 200", "greedy 200", "greedy 200"])
})

/** The order in which the work of these owners begins, if each ends before the next one begins. */
const orderOf = async (places: number, ...owners: string[]): Promise<string[]> => {
  const inLanes = createLanes({ places, shareMs: 10_000, limitMs: 10_000 })
  const begun: string[] = []
  const ends: (() => void)[] = []
  const all = owners.map(owner =>
    inLanes(owner, () => {
      begun.push(owner)
      return new Promise<void>(end => ends.push(end))
    }),
  )
  for (let ended = 0; ended < owners.length; ended++) {
    // Lets the next work begin first, as `ends` gets its function only then.
    await pause(0)
    ends[ended]!()
  }
  await Promise.all(all)
  return begun
}

test.each([
  [1, ["1 away", "Ann home", "2 away", "Ben home", "3 away", "4 away"]],
  [2, ["1 away", "2 away", "Ann home", "3 away", "Ben home", "4 away"]],
])(
  "with %i places, whoever waits behind many accounts at another site is next",
  async (places, expected) => {
    const owners = ["1 away", "2 away", "3 away", "4 away", "Ann home", "Ben home"]
    expect(await orderOf(places, ...owners)).toEqual(expected)
  },
)

test("nobody takes all places", async () => {
  const inLanes = createLanes({ places: 2, shareMs: 10_000, limitMs: 10_000 })
  const begun: string[] = []
  const ends = new Map<string, () => void>()
  const work = (owner: string, name: string) =>
    inLanes(owner, () => {
      begun.push(name)
      return new Promise<void>(end => ends.set(name, end))
    })
  // `second` has to wait although a place is free, because its owner is already inside, and `mine`
  // gets that place.
  const all = [work("greedy", "first"), work("greedy", "second"), work("modest", "mine")]
  await pause(0)
  expect(begun).toEqual(["first", "mine"])
  ends.get("first")!()
  await pause(0)
  expect(begun).toEqual(["first", "mine", "second"])
  // This resolves `first` a second time, which does nothing.
  for (const end of ends.values()) end()
  await Promise.all(all)
})
