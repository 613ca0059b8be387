/*
 * Checks how a view is fitted around points, which graph shape is shown during a change, and that
 * a handoff can be taken just once.
 */
import { expect, test } from "vitest"
import { fitView, resolveShownShape, takeHandoff } from "./viewHandover.ts"

test("a view holds all notes that have a place", () => {
  expect(fitView([], 800, 600)).toEqual({ cx: 0, cy: 0, scale: 1 })
  expect(fitView([7, 8], 800, 600)).toEqual({ cx: 7, cy: 8, scale: 1 })
  const points = [-1000, 0, 1000, 100, Number.NaN, 0]
  // The NaN point is skipped. The width leaves 1112 - 2 * 56 = 1000 pixels for 2000 units, so the
  // scale is 0.5; the height would allow more.
  expect(fitView(points, 1112, 600)).toEqual({ cx: 0, cy: 50, scale: 0.5 })
  expect(fitView([0, 0, 1e9, 0], 100, 100).scale).toBe(1 / 128)
})

test("one graph follows the other when it is ready", () => {
  const idle = { playing: false, ready3D: true }
  expect(resolveShownShape("3d", "brain", { ...idle, ready3D: false })).toBe("brain")
  expect(resolveShownShape("3d", "brain", idle)).toBe("3d")
  expect(resolveShownShape("classic", "3d", idle)).toBe("3d")
  expect(resolveShownShape("classic", "3d", { ...idle, playing: true })).toBe("classic")
  const slot = {
    current: {
      positions: new Map(),
      view: { cx: 0, cy: 0, scale: 1 },
      selected: null,
      anchor: null,
      seen: [],
    },
  }
  // The first call empties the slot.
  expect([takeHandoff(slot), takeHandoff(slot)]).toEqual([expect.anything(), null])
})
