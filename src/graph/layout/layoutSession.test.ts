/*
 * Drives a layout session with a hand-run clock and checks the replies it posts. Messages go in
 * through `tell`, which then runs the waiting ticks one after another until none waits or the
 * limit is reached. Many cases start from three settled nodes. A `data` message with alpha 0 then
 * serves as a probe, because a session at rest answers it at once with the current positions.
 */
import { expect, test } from "vitest"
import type { LayoutWorkerMessage, LayoutWorkerReply } from "./layoutMessages.ts"
import { createLayoutSession } from "./layoutSession.ts"

/** A session with a clock that runs only when the test says so. */
const openSession = () => {
  const replies: LayoutWorkerReply[] = []
  // Holds the one tick that may be due. A second request while one waits fails the test in
  // `later`.
  let waiting: (() => void) | null = null
  const receive = createLayoutSession({
    post: reply => replies.push(reply),
    later: run => {
      expect(waiting).toBeNull()
      waiting = run
      return () => {
        waiting = null
      }
    },
  })
  /** Sends messages, and returns the answers to them and to at most so many ticks. */
  const tell = (messages: readonly LayoutWorkerMessage[], ticks = 1000) => {
    replies.length = 0
    for (const message of messages) receive(message)
    for (let tick = 0; tick < ticks && waiting; tick++) {
      const run = waiting as () => void
      // Emptied before the tick runs, because the tick asks for its successor first and `later`
      // expects nothing to be waiting.
      waiting = null
      run()
    }
    // A copy, since the next call empties `replies`.
    return [...replies]
  }
  return { tell, isIdle: () => waiting === null }
}

const data = (
  keep: readonly number[],
  positions: readonly number[],
  change: Partial<Extract<LayoutWorkerMessage, { type: "data" }>> = {},
): LayoutWorkerMessage => ({
  type: "data",
  run: 1,
  keep: Int32Array.from(keep),
  positions: Float32Array.from(positions),
  links: new Int32Array(0),
  alpha: 0,
  ...change,
})

const settled = () => {
  const session = openSession()
  session.tell([data([-1, -1, -1], [0, 0, 300, 0, 0, 300])])
  return session
}

test("a new layout cools from full heat to rest, and rest costs nothing", () => {
  const session = openSession()
  const replies = session.tell([data([-1, -1], [0, 0, 50, 0])])
  expect(replies).toHaveLength(300)
  expect(replies.filter(({ done }) => done)).toEqual([replies.at(-1)])
  expect(session.isIdle()).toBe(true)
  // Alpha 0 heats nothing, so a change of shape alone gets no answer. An empty list stops the
  // clock instead of heating, even with alpha 1.
  expect(session.tell([{ type: "shape", layout: "classic", alpha: 0 }])).toEqual([])
  expect(session.tell([data([], [], { alpha: 1 })])).toEqual([])
})

test("nodes keep their places when others come and go", () => {
  const session = settled()
  const [before] = session.tell([data([0, 1, 2], [])])
  // Old node 2 moves to index 1. The nines are ignored, because kept nodes take nothing from
  // `positions`; only the new node reads its pair, 7 and 8.
  const [after, ...more] = session.tell([data([0, 2, -1], [9, 9, 9, 9, 7, 8], { run: 5 })])
  const [ax, ay, , , cx, cy] = before!.positions
  expect(after).toMatchObject({ run: 5, done: true })
  expect([...after!.positions]).toEqual([ax, ay, cx, cy, 7, 8])
  expect(more).toEqual([])
  const added = session.tell(
    [
      {
        type: "add",
        run: 6,
        positions: Float32Array.of(400, 400),
        links: Int32Array.of(0, 3),
        alpha: 0.3,
      },
    ],
    1,
  )
  expect([added[0]!.run, added[0]!.positions.length]).toEqual([6, 8])
})

test("the layout stays warm until the last node is let go", () => {
  const session = settled()
  const drag = (index: number): LayoutWorkerMessage => ({ type: "drag", index, x: 500, y: 5 })
  // Index 99 is out of range and does not count as held. 400 ticks are more than the 300 that
  // cooling takes, so only the held nodes can keep the layout warm.
  expect(session.tell([drag(0), drag(1), drag(99)], 400).some(({ done }) => done)).toBe(false)
  expect(session.tell([{ type: "release", index: 0 }], 400).some(({ done }) => done)).toBe(false)
  const last = session.tell([{ type: "release", index: 1 }])
  expect(last.at(-1)).toMatchObject({ done: true })
})

test("a pinned node stays pinned, through drags and new data", () => {
  const session = settled()
  const pin: LayoutWorkerMessage = { type: "pin", index: 1, x: 0, y: 0 }
  const place = ({ positions }: LayoutWorkerReply) => [...positions.slice(2, 4)]
  const pinned = session.tell([pin])
  // A pin at rest runs a single tick, which already reports `done`.
  expect([pinned.length, pinned[0]!.done, place(pinned[0]!)]).toEqual([1, true, [0, 0]])
  const dragged = session.tell(
    [
      { type: "drag", index: 1, x: 90, y: 0 },
      { type: "release", index: 1 },
    ],
    5,
  )
  expect(place(dragged.at(-1)!)).toEqual([90, 0])
  expect(session.tell([pin]).at(-1)).toMatchObject({ done: true })
  // The two nodes swap places in the list, so the pin has to follow from index 1 to 0.
  const moved = session.tell([data([1, 0], [], { alpha: 1 })])
  expect([...moved.at(-1)!.positions.slice(0, 2)]).toEqual([0, 0])
})

test("a layout gains and loses its depth", () => {
  const session = settled()
  const [flat] = session.tell([data([0, 1, 2], [])])
  const [deep] = session.tell([{ type: "shape", layout: "3d", alpha: 0 }, data([0, 1, 2], [])])
  expect([...deep!.positions]).toEqual(
    [0, 1, 2].flatMap(i => [...flat!.positions.slice(2 * i, 2 * i + 2), 0]),
  )
  const [again] = session.tell([
    { type: "shape", layout: "classic", alpha: 0 },
    data([0, 1, 2], []),
  ])
  expect(again!.positions).toEqual(flat!.positions)
})
