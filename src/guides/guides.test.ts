/*
 * Checks the rules for guides without a database or a server. Rows as they would be stored go
 * through parseGuides and mergeGuideStates, and the results go to the functions that choose a
 * guide or match events with steps. These take the time as an argument, so a fixed now makes every
 * limit exact.
 */
import { expect, test } from "vitest"
import { mergeGuideStates, parseGuides, type StoredRow } from "#exchange/parseGuides.ts"
import { buildStepIndex, stepsForEvent } from "./guideSteps.ts"
import { fillNickname, pickAutoGuide, pickWhatsNewGuide } from "./guidesStore.ts"

const hour = 3_600_000
const now = Date.parse("2026-05-10T12:00:00.000Z")
/**
 * Negative hours lie in the future: iso(-2) is two hours after now.
 */
const iso = (hoursAgo: number) => new Date(now - hoursAgo * hour).toISOString()

const modal = { title: "Hello", cta: "Go" }

/**
 * By default a guide began 100 hours ago and has no end, so it is active unless a case overrides
 * these columns.
 */
const row = (id: string, entry: object, columns: StoredRow = {}): StoredRow => ({
  id,
  name: id,
  entry: JSON.stringify(entry),
  landing: '{"kind":"none"}',
  steps: null,
  starts_at: iso(100),
  ends_at: null,
  ...columns,
})

// A fault in a required part drops the whole guide, while the landing may be either JSON text or a
// record.
test.each([
  ["nothing wrong", {}, true],
  ["an entry that is no JSON", { entry: "{" }, false],
  ["no trigger", { entry: '{"trigger":""}' }, false],
  ["no start", { starts_at: null }, false],
  ["a start that is no time", { starts_at: "soon" }, false],
  ["an unknown section", { landing: '{"kind":"settings","section":"x"}' }, false],
  ["a route without a path", { landing: '{"kind":"route"}' }, false],
  ["a landing that is a record already", { landing: { kind: "doc" } }, true],
])("a guide with %s", (_, columns, isKept) => {
  expect(parseGuides([row("g", { trigger: "auto" }, columns)])).toHaveLength(isKept ? 1 : 0)
})

test("fields that make no sense count as absent, and guides are sorted", () => {
  // The condition is a list and optional is a number, so both are dropped and step a survives
  // without them. The step without an event and the null are dropped entirely.
  const steps = [{ id: "a", on: "x", where: [1], optional: 1 }, { id: "b" }, null]
  // The throttle is a string and the modal has no cta, so of this entry only the trigger remains.
  const entry = { trigger: "auto", label: "", throttle: "false", modal: { title: "Only" } }
  const [first, second] = parseGuides([
    row("late", entry, { sort: 2, steps: JSON.stringify(steps), name: null }),
    row("early", { trigger: "auto", modal: { ...modal, size: "huge", body: 1 } }, { sort: 1 }),
  ])
  expect(first?.entry.modal).toEqual({ ...modal, size: "default", body: "" })
  expect(second).toMatchObject({ name: "late", entry: { trigger: "auto" }, priority: 0 })
  expect(Object.keys(second!.entry)).toEqual(["trigger"])
  expect(second?.steps).toEqual([{ id: "a", on: "x" }])
})

test("rows of two devices are one way through a guide", () => {
  // The earlier time wins field by field: seen 5 hours ago from the first row, step a 3 hours ago
  // from the second. The id and version come from the row with the higher version, and the
  // unreadable time of step x is dropped.
  const state = mergeGuideStates([
    { id: "1", guide_id: "g", version: 3, seen_at: iso(5), steps: `{"a":"${iso(1)}","x":"?"}` },
    {
      id: "2",
      guide_id: "g",
      version: 5,
      seen_at: "2026-05-10T11:00:00.123456Z",
      started_at: iso(2),
      steps: `{"a":"${iso(3)}","b":"${iso(2)}"}`,
    },
  ]).get("g")
  expect(state).toMatchObject({ id: "2", version: 5, seenAt: now - 5 * hour })
  expect(state?.startedAt).toBe(now - 2 * hour)
  expect([...state!.steps]).toEqual([
    ["a", iso(3)],
    ["b", iso(2)],
  ])
  // Microseconds are cut to milliseconds, from .123456 to .123, also when there is nothing to
  // merge.
  const alone = mergeGuideStates([{ guide_id: "g", seen_at: "2026-05-10T11:00:00.123456Z" }])
  expect(alone.get("g")?.seenAt).toBe(Date.parse("2026-05-10T11:00:00.123Z"))
})

const auto = { trigger: "auto", modal }
/**
 * 23 hours is just within the day in which no second guide comes by itself.
 */
const seenBefore = { guide_id: "other", seen_at: iso(23) }

// Each case differs from an eligible guide in one respect. The guide that is over ends exactly at
// now, as the end itself no longer belongs to the period. The one that has begun has no seen time,
// so the daily limit can't be what excludes it.
test.each<[string, StoredRow[], StoredRow[], string | null]>([
  ["the higher priority", [row("a", auto), row("b", auto, { priority: 1 })], [], "b"],
  ["the later start", [row("a", auto), row("b", auto, { starts_at: iso(1) })], [], "b"],
  ["the lower sort", [row("a", auto, { sort: 2 }), row("b", auto, { sort: 1 })], [], "b"],
  ["none without a modal", [row("a", { trigger: "auto" })], [], null],
  ["none that has begun", [row("a", auto)], [{ guide_id: "a", started_at: iso(90) }], null],
  ["none that is over", [row("a", auto, { ends_at: iso(0) })], [], null],
  ["none a day after another", [row("a", auto)], [seenBefore], null],
  ["one that need not wait", [row("a", { ...auto, throttle: false })], [seenBefore], "a"],
])("comes by itself: %s", (_, guides, progress, id) => {
  const picked = pickAutoGuide(parseGuides(guides), mergeGuideStates(progress), now)
  expect(picked?.id ?? null).toBe(id)
})

test("the sidebar offers what is started until it is done or declined", () => {
  const guides = parseGuides([row("a", { trigger: "whatsNew" }), row("b", { trigger: "menu" })])
  // Gives guide a a single time in the named column. Guide b has another trigger and must not step
  // in when a is ruled out.
  const pick = (column: string) =>
    pickWhatsNewGuide(guides, mergeGuideStates([{ guide_id: "a", [column]: iso(1) }]), now)?.id
  expect(["started_at", "dismissed_at", "completed_at"].map(pick)).toEqual([
    "a",
    undefined,
    undefined,
  ])
})

// A blank name counts as none. In the third case the first placeholder takes its comma along,
// while the second has none and just disappears. The name "$&" would put the placeholder back if
// it were passed as a replacement string and not through a function.
test.each([
  ["欢迎，{nickname}！", "Ada", "欢迎，Ada！"],
  ["欢迎，{nickname}！", " ", "欢迎！"],
  ["Hi, {nickname}. {nickname}?", null, "Hi. ?"],
  ["{nickname}, hi", "$&", "$&, hi"],
])("%s for %s", (text, name, filled) => expect(fillNickname(text, name)).toBe(filled))

test("an event completes the steps that ask for it, while their guide runs", () => {
  // Only page can match: deep wants an object where the payload has a string, done is stored
  // already, and events of guides themselves don't count.
  const steps = [
    { id: "page", on: "template.applied", where: { scope: "page" } },
    { id: "deep", on: "template.applied", where: { scope: { page: true } } },
    { id: "done", on: "template.applied" },
    { id: "own", on: "guide.started" },
  ]
  const times = { starts_at: iso(2), ends_at: iso(-2) }
  const guides = parseGuides([
    row("g", auto, { steps: JSON.stringify(steps), ...times }),
    row("whole", auto, { steps: JSON.stringify(steps) }),
  ])
  const states = mergeGuideStates([
    { guide_id: "g", steps: `{"done":"${iso(1)}"}` },
    { guide_id: "whole", completed_at: iso(1) },
  ])
  const index = buildStepIndex({ guides, states, optimistic: new Map() }, now)
  // Moves the time of the event only; the index stays as built for now.
  const found = (name: string, payload: unknown, hoursAgo = 0) =>
    stepsForEvent(index, name, payload, now - hoursAgo * hour).map(({ stepId }) => stepId)
  expect(found("template.applied", { scope: "page" })).toEqual(["page"])
  expect(found("template.applied", { scope: "block" })).toEqual([])
  expect(found("template.applied", null)).toEqual([])
  expect(found("guide.started", {})).toEqual([])
  // The guide runs from 2 hours before now to 2 hours after. The start itself counts, 3 hours
  // before is too early, 1.9 hours after still counts, and the end itself doesn't.
  expect(
    [2, 3, -1.9, -2].map(at => found("template.applied", { scope: "page" }, at).length),
  ).toEqual([1, 0, 1, 0])
})
