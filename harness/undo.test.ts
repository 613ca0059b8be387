/*
 * Does fourteen randomly picked deeds on notes that two devices have open, then presses undo until
 * the first device's stack is empty. Presses have to lead somewhere: either the notes look
 * different or a message appears. The deeds work on one scene, which carries the devices, the
 * notes and a seeded generator. The presses compare `look` strings from before and after, so a
 * change counts only where a user could see it, and words that came from the other device have to
 * survive.
 */
import { expect, test } from "vitest"
import { documentOrder } from "#model/blocks/treeReading.ts"
import { contentPlainText } from "#model/content/contentText.ts"
import { classIds } from "#model/objects/builtinClasses.ts"
import { taskDateProperty, taskStatusProperty } from "#model/objects/builtinProperties.ts"
import { isLive } from "#model/objects/objectRecord.ts"
import { pause } from "#shared/lib/pause.ts"
import {
  createNote,
  line,
  linesOf,
  mergeNotes,
  openOn,
  settle,
  stateOf,
  topBlocks,
  write,
} from "./openNotes.ts"
import { createRandom, type Random } from "./random.ts"
import type { TestClient } from "./testClient.ts"
import { testDevices } from "./testDevices.ts"
import { waitUntil } from "./waitUntil.ts"

const { openDevices } = testDevices()

/**
 * Everything that a user sees of the notes: texts, places, titles, properties, and which are in the
 * trash.
 */
const look = (client: TestClient): string => {
  const { trees, objects } = stateOf(client)
  const texts = [...trees].map(([key, tree]) => {
    const lines = documentOrder(tree).map(id => {
      const { parentId, kind, content } = tree.blocks.get(id)!
      return [id, parentId, kind, contentPlainText(content), JSON.stringify(content)]
    })
    return [key, lines]
  })
  const records = [...objects.values()].map(({ id, title, properties, deletedAt }) => {
    // Only being in the trash counts, not since when, so a different deletion time alone is no
    // visible change.
    return [id, title, properties, deletedAt !== undefined]
  })
  // Rows sort by their string form, which begins with the key or id, so the order in which the
  // maps were filled makes no difference.
  return JSON.stringify([texts.sort(), records.sort()])
}

interface Scene {
  readonly here: TestClient
  readonly there: TestClient
  readonly random: Random
  /** Notes that are open on both devices. */
  readonly notes: readonly string[]
  readonly task: string
  count: number
}

const pickLine = ({ here, notes, random }: Scene) => {
  const note = random.pick(notes)
  // Sorting the ids keeps the pick independent of the order in which blocks entered the map.
  return { note, id: random.pick([...stateOf(here).trees.get(note)!.blocks.keys()].sort()) }
}

/** A busy machine may lose the connection to its server for a moment. */
const isOnline = ({ syncDatabase }: TestClient["data"]) =>
  waitUntil(() => syncDatabase.currentStatus.connected, "the server")

const convert = async ({ here: { data }, ...scene }: Scene, note: string, id: string) => {
  await isOnline(data)
  const snapshot = await data.conversionSnapshot(note)
  const text = contentPlainText(snapshot.trees.get(note)!.blocks.get(id)!.content)
  const title = `${text || "empty"} ${++scene.count} ${crypto.randomUUID()}`
  const items = [{ blockId: id, targetId: crypto.randomUUID(), title }]
  // One snapshot feeds both the computed result and the write below, so the two start from the
  // same state.
  const after = data.convertBlocksToTasks(snapshot, note, items, Date.now(), "2026-01-02T10:00")
  const guard = { notice: "", busy: "convert.busy", writing: "convert.busy" } as const
  await data.runGuardedMerge(guard, () => data.writeConversion(snapshot, after, note))
}

const merge = async ({ here, random }: Scene, into: string) => {
  const { data } = here
  const source = await createNote(here, `Draft ${crypto.randomUUID()}`, line("from a draft"))
  await settle(here)
  await isOnline(data)
  await mergeNotes(here, source, into)
  if (random.next() < 0.5)
    await data.updateObjectFields(into, { title: `Plan ${crypto.randomUUID()}` })
}

type Deed = (scene: Scene) => Promise<unknown>

const deeds: Readonly<Record<string, Deed>> = {
  writes: async scene => {
    const { note, id } = pickLine(scene)
    scene.here.data.breakHistoryGroup()
    write(scene.here, note, id, `text ${++scene.count}`)
  },
  deletes: async scene => {
    const { note, id } = pickLine(scene)
    // The size counts nested blocks too. A note with one or two blocks is left as it is, which
    // helps to keep lines for later picks.
    if (stateOf(scene.here).trees.get(note)!.blocks.size < 3) return
    scene.here.data.dispatch({ type: "delete", ids: [id] }, undefined, { objectId: note })
  },
  adds: async scene => {
    const { note, id } = pickLine(scene)
    const blocks = [line(`new ${++scene.count}`, line("below"))]
    const op = { type: "insertAfter", afterId: id, blocks } as const
    scene.here.data.dispatch(op, undefined, { objectId: note })
  },
  indents: async scene => {
    const { note, id } = pickLine(scene)
    scene.here.data.dispatch({ type: "indent", ids: [id] }, undefined, { objectId: note })
  },
  ticks: async ({ here: { data }, task }) => {
    const record = data.outlineStore.getState().objects.get(task)!
    if (isLive(record)) await data.toggleTasks([record])
  },
  "sets a property": async ({ here: { data }, random, ...scene }) => {
    const live = [...data.outlineStore.getState().objects.values()].filter(isLive)
    const { id } = random.pick(live.sort((a, b) => (a.id < b.id ? -1 : 1)))
    // The day stays between 10 and 29, so it has two digits and exists in January: 20 gives
    // 2026-01-10, 21 gives 2026-01-11.
    const day = `2026-01-${10 + (++scene.count % 20)}`
    await data.updateObjectFields(id, { properties: { [taskDateProperty.id]: day } })
  },
  "throws away": async ({ here }) => {
    const note = await createNote(here, `Waste ${crypto.randomUUID()}`)
    await here.data.trashWithUndo([note])
  },
  converts: async scene => {
    const { note, id } = pickLine(scene)
    const { kind } = stateOf(scene.here).trees.get(note)!.blocks.get(id)!
    if (!kind) await convert(scene, note, id)
  },
  merges: scene => merge(scene, scene.random.pick(scene.notes)),
  "is disturbed": async scene => {
    const { here, there, random, notes } = scene
    const note = random.pick(notes)
    await settle(here)
    // Used twice. First it makes sure that the other device starts from the same lines; after the
    // write there, the two differ until the new words have reached this device, so the second wait
    // ends on their arrival.
    const same = () => linesOf(there, note).join() === linesOf(here, note).join()
    await waitUntil(same, "both devices show the same")
    write(there, note, random.pick(topBlocks(there, note)), `elsewhere ${++scene.count}`)
    await settle(there)
    await waitUntil(same, "the other device's line")
  },
}

const wordsOfOthers = /elsewhere \d+/g

/**
 * `SEEDS=7,8` runs those two seeds in place of the usual four.
 */
const seeds = (process.env.SEEDS ?? "1,2,3,4").split(",").map(Number)

test.each(seeds)("every press leads on, whatever was done (seed %i)", async seed => {
  const [here, there] = await openDevices()
  const random = createRandom(seed)
  const { data } = here
  const router = { state: { location: { pathname: "/journal", query: "" } }, navigate: () => {} }
  data.setRouter(router as never)
  const notes = [
    await createNote(here, "Plan", line("one"), line("two", line("below")), line("three")),
    await createNote(here, "Letter", line("Dear"), line("Tom")),
  ]
  for (const note of notes) await openOn([here, there], note)
  const { made } = await data.createTitled("Call", classIds.task, { [taskStatusProperty.id]: [] })
  const scene: Scene = { here, there, random, notes, task: made!.id, count: 0 }
  const done: string[] = []
  for (let count = 0; count < 14; count++) {
    const name = random.pick(Object.keys(deeds))
    done.push(name)
    await deeds[name]!(scene)
  }
  await settle(here)

  let said: string[] = []
  data.watchHistoryFailures()
  // Set after the deeds, so that only messages from the presses are collected. Loading messages
  // are left out, since they don't yet answer a press. The closure reads `said` at each call, so a
  // new array before a press is enough to start afresh.
  data.setToaster({
    show: ({ kind, text }) => kind !== "loading" && said.push(text),
    dismiss: () => {},
  })
  data.setPane("main", { objectId: random.pick(notes), scope: null })
  const steps = () => stateOf(here).undoStack
  const count = steps().length
  let [before, last] = [look(here), ""]
  let waits = 0
  const account = () => `${done.join(", ")}; then ${count - steps().length} steps of ${count}`
  for (let presses = 0; steps().length > 0; presses++) {
    // Presses that left the stack alone are taken off. With 5 steps, five effective presses are
    // allowed, and steps that remain after them fail the test instead of looping forever.
    expect(presses - waits, account()).toBeLessThan(count)
    said = []
    // The second press, the fifth and so on happen offline. The wait below lets the reported
    // status catch up with the switch before undo is pressed.
    const isOffline = presses % 3 === 1
    if (isOffline) here.goOffline()
    await waitUntil(() => data.syncDatabase.currentStatus.connected !== isOffline, "the server")
    const stack = steps()
    data.undo()
    const isAnswered = () => look(here) !== before || said.length > 0
    await waitUntil(() => isAnswered() && !stateOf(here).mergeBusy, account())
    // The step moves to the other stack a little later.
    await pause(50)
    // Compares the array itself, not its length: the same array after the pause means that the
    // press took no step off.
    if (steps() === stack) waits++
    const now = look(here)
    // A press that changed nothing visible is judged by its messages, so the same message twice in
    // a row fails while steps remain.
    const effect = now === before ? said.join() : now
    // Only the last step may have the same effect as the one before.
    if (steps().length) expect(effect, account()).not.toBe(last)
    // If `elsewhere 7` stood in the notes before the press, it must stand there afterwards: undo
    // may take back only what this device did.
    for (const words of before.match(wordsOfOthers) ?? []) expect(now, account()).toContain(words)
    ;[before, last] = [now, effect]
    if (isOffline) await here.goOnline()
  }
  expect(data.undo()).toBe(false)
})
