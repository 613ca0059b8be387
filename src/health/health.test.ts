/*
 * Checks the health report, the grades, the stored history and the curve with small sets of notes
 * written out by hand. The helpers build objects, reports and snapshots, so a test states only
 * what matters to it. Links are written as "a>b", and today is fixed to keep the journal window
 * the same on each run.
 */
import { expect, test } from "vitest"
import { classIds } from "#model/objects/builtinClasses.ts"
import type { ObjectProperties, ObjectRecord } from "#model/objects/objectRecord.ts"
import { curvePoints } from "./HealthCurve.tsx"
import { computeHealthReport } from "./healthReport.ts"
import {
  type HealthSnapshot,
  healthGrade,
  healthItemNames,
  healthVersion,
  parseHealthHistory,
  snapshotDelta,
} from "./healthScores.ts"

const object = (id: string, objectClassId: string, properties: ObjectProperties = {}) =>
  [id, { id, title: id, objectClassId, properties, createdAt: 0, lastUpdated: 0 }] as const

const report = (
  objects: readonly (readonly [string, ObjectRecord])[],
  links: readonly string[] = [],
  empty: readonly string[] = [],
) =>
  computeHealthReport({
    objects: new Map(objects),
    connections: links.map(pair => {
      const [source = "", target = ""] = pair.split(">")
      return { source, target }
    }),
    // Notes have content unless a test names them in the third argument.
    hasContent: id => !empty.includes(id),
    customClassIds: [],
    today: "2026-05-30",
  })

const { concept, dailyNote, tag, task } = classIds

test("nothing yet scores nothing, and the first step is to write two days", () => {
  // Twenty days earn 15 points, so one point takes 1.33 days, rounded up to 2, which earn 1.5. The
  // share items have no notes or links to rate and so offer no step.
  const { total, grade, nextSteps } = report([])
  expect({ total, grade, nextSteps }).toEqual({
    total: 0,
    grade: 1,
    nextSteps: { journal: { count: 2, gain: 1.5 } },
  })
})

test("each note is in the lists that say what it lacks", () => {
  const { lists, indegrees } = report(
    [
      object("a", concept, { tags: ["t"] }),
      object("b", concept),
      object("c", concept),
      object("seed", concept),
      object("alone", concept),
      object("blank", concept),
      object("day", dailyNote, { date: "2026-05-29" }),
      object("t", tag),
      object("job", task, { tags: ["once"] }),
      object("once", tag),
    ],
    ["a>b", "b>a", "a>c", "day>seed", "a>blank"],
    ["blank"],
  )
  // Two links between a and b make one neighbour, so b has a single link. The blank note is linked
  // but appears only among the empty ones, and a task counts as a user of its tag.
  expect(lists).toEqual({
    isolated: ["alone"],
    journalSeeds: ["seed"],
    singleLink: ["b", "c"],
    deadEnds: ["c"],
    untagged: ["b", "c", "seed", "alone"],
    tagsUsedOnce: ["t", "once"],
    hubs: ["a", "b", "c", "alone", "seed"],
    empty: ["blank"],
  })
  expect(indegrees.get("b")).toBe(1)
})

test("the step to take earns what it promises", () => {
  const notes = Array.from({ length: 40 }, (_, n) => object(`n${n}`, concept))
  const links = Array.from({ length: 10 }, (_, n) => `n${n}>n${n + 1}`)
  const before = report(notes, links)
  // With ten one-way links the count is 1: two of eleven links are then mutual, and 2 / 11 / 0.2
  // of 5 points is about 4.55.
  const { count, gain } = before.nextSteps.reciprocal!
  const back = Array.from({ length: count }, (_, n) => `n${n + 1}>n${n}`)
  const after = report(notes, [...links, ...back])
  expect(after.items.reciprocal - before.items.reciprocal).toBeCloseTo(gain)
  // Grades go by the rounded score, so 29.5 already reaches 30.
  expect([29.4, 29.5, 85].map(healthGrade)).toEqual([1, 2, 5])
})

const snapshot = (date: string, total: number, version = healthVersion): HealthSnapshot => ({
  date,
  total,
  version,
  items: Object.fromEntries(healthItemNames.map(name => [name, 1])) as HealthSnapshot["items"],
})

test("the history keeps one sound score for each day, and the curve is drawn from it", () => {
  // An impossible date, a total over 100 and an entry without items are dropped, and the later of
  // two scores for one day wins.
  const text = JSON.stringify([
    snapshot("2026-05-29", 41.2),
    snapshot("2026-02-30", 50),
    snapshot("2026-05-28", 100.5),
    { date: "2026-05-27" },
    snapshot("2026-05-29", 42),
  ])
  const history = parseHealthHistory(text)
  expect(history).toEqual([snapshot("2026-05-29", 42)])
  // The axis spans six days at least, so yesterday lies at 5 / 6.
  expect(curvePoints(history, "2026-05-30", healthVersion, 41.2)).toMatchObject({
    low: 39,
    high: 43,
    points: [{ x: 5 / 6 }, { x: 1 }],
  })
  expect(curvePoints([], "2026-05-30", healthVersion, 41.2)).toBeNull()
  expect(snapshotDelta(snapshot("2026-05-30", 50), snapshot("2026-05-29", 40, 1))).toBeUndefined()
})
