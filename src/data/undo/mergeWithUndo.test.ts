/*
 * Merges pairs of notes on one or two test devices and compares outlines, redirects, favorites and
 * open tabs after the merge, its undo and its redo. The usual path is to create the notes, load a
 * snapshot as the plan and hand it to `mergeWithUndo`. `merged` does this with a fresh snapshot,
 * while tests that need edits between plan and merge load it themselves. `step` then undoes or
 * redoes the merge and waits for the end. The tabs live in fake screens, which the merge reaches
 * through its hooks.
 */
import { expect, test } from "vitest"
import { classIds } from "#model/objects/builtinClasses.ts"
import { defaultMergeChoices } from "#model/snapshots/mergePlan.ts"
import {
  createNote,
  line,
  linesOf,
  openOn,
  settle,
  shows,
  stateOf,
  topBlocks,
  write,
} from "../../../harness/openNotes.ts"
import type { TestClient } from "../../../harness/testClient.ts"
import { testDevices } from "../../../harness/testDevices.ts"
import { waitUntil } from "../../../harness/waitUntil.ts"
import type { MergeHooks } from "./mergeHooks.ts"

const { openDevice, openDevices } = testDevices()

/** Replaces the screens. The workspace is just the list of open notes. */
const openScreens = (...tabs: string[]) => {
  // The hooks put a new array here and don't change the old one in place. `captureWorkspace` hands
  // out the array itself and the step of undo keeps it, so a change in place would also alter the
  // tabs to be restored.
  const shown = { tabs, keptTags: [] as readonly string[] }
  const screens: MergeHooks<readonly string[]> = {
    captureWorkspace: () => shown.tabs,
    remapWorkspace: (source, target) => {
      shown.tabs = shown.tabs.map(id => (id === source ? target : id))
    },
    restoreWorkspace: tabsThen => {
      shown.tabs = [...tabsThen]
    },
    tagChildrenLeft: titles => {
      shown.keptTags = titles
    },
  }
  return { shown, screens }
}

/**
 * Loads the snapshot right before merging, so earlier edits belong to the plan. The hooks have to
 * be set first, because `mergeWithUndo` looks them up when its work starts.
 */
const merged =
  (client: TestClient, source: string, target: string, { screens } = openScreens()) =>
  async () => {
    const { data } = client
    const before = await data.loadMergeSnapshot(source, target)
    data.setMergeHooks(screens)
    await data.mergeWithUndo(before, source, target, defaultMergeChoices)
  }

/**
 * True doesn't mean that the step went through, as a refusal can still follow. The database is
 * written after the call has returned, and `mergeBusy` is cleared in a `finally`, so the wait also
 * ends after a failure.
 */
const step = async (client: TestClient, direction: "undo" | "redo") => {
  expect(client.data[direction]()).toBe(true)
  await waitUntil(() => !stateOf(client).mergeBusy, "the swap")
}

test("a merge takes in what was just typed, and is undone and done again as one step", async () => {
  const client = await openDevice()
  const { data } = client
  const source = await createNote(client, "Draft", line("one"))
  const target = await createNote(client, "Plan", line("two"))
  await openOn([client], target)
  await openOn([client], source)
  await settle(client)
  await data.setFavoritesList([source])
  const screens = openScreens(source)

  // There is no `settle` after this write: loading the snapshot flushes the saves, which has to
  // bring the line into the merge.
  write(client, source, topBlocks(client, source)[0]!, "typed")
  await merged(client, source, target, screens)()
  const result = linesOf(client, target)
  expect(result.join()).toContain("typed")
  expect(stateOf(client).objects.has(source)).toBe(false)
  expect(stateOf(client).redirects.get(source)).toBe(target)
  expect(stateOf(client).favorites).toEqual([target])
  expect(screens.shown.tabs).toEqual([target])
  await settle(client)

  await step(client, "undo")
  expect(linesOf(client, source)).toEqual(["typed"])
  expect(linesOf(client, target)).toEqual(["two"])
  expect(stateOf(client).redirects.size).toBe(0)
  expect(stateOf(client).favorites).toEqual([source])
  expect(screens.shown.tabs).toEqual([source])
  await settle(client)

  await step(client, "redo")
  expect(linesOf(client, target)).toEqual(result)
  // Redo doesn't remap the tabs again but restores the list captured after the merge. No titles
  // were kept, since these notes aren't tags.
  expect(screens.shown).toEqual({ tabs: [target], keptTags: [] })
})

test("a merge is refused when a note has changed since, and neither side loses anything", async () => {
  const [a, b] = await openDevices()
  const source = await createNote(a, "Draft", line("one"))
  const target = await createNote(a, "Plan", line("two"))
  await openOn([a, b], source)
  await openOn([a, b], target)
  // Loaded before B writes and used as it is. `merged` would load a fresh snapshot, and the
  // refusal would not occur.
  const before = await a.data.loadMergeSnapshot(source, target)
  write(b, source, topBlocks(b, source)[0]!, "changed by B")
  await shows(a, source, "changed by B")
  const merge = () => a.data.mergeWithUndo(before, source, target, defaultMergeChoices)
  await expect(merge()).rejects.toMatchObject({ issue: { code: "merge.changed" } })
  expect(stateOf(a).mergeBusy).toBe(false)
  expect(await a.data.pendingChangeCount()).toBe(0)
  expect(linesOf(a, source)).toEqual(["changed by B"])

  await merged(a, source, target)()
  await waitUntil(
    () => stateOf(b).redirects.get(source) === target,
    "the merge on the other device",
  )
  await shows(b, target, ...linesOf(a, target))
  // The other device no longer has the outline of the merged note, where nothing could be written.
  expect(stateOf(b).trees.has(source)).toBe(false)

  // Undo has to take out what came from the source but leave this later line, so A must end with
  // "two, by B" and not "two".
  write(b, target, topBlocks(b, target)[0]!, "two, by B")
  await waitUntil(() => linesOf(a, target)[0] === "two, by B", "the other's line")
  await step(a, "undo")
  expect(stateOf(a).objects.has(source)).toBe(true)
  expect(linesOf(a, target)).toEqual(["two, by B"])
})

test("undo after a merge keeps what the merge brought in from others", async () => {
  const [a, b] = await openDevices()
  const source = await createNote(a, "Draft", line("one"))
  const target = await createNote(a, "Plan", line("two"))
  await settle(a)
  await openOn([b], target)
  for (const note of [source, target]) await a.data.openNote(note)
  const [two] = topBlocks(a, target)
  // Leaves a step on A that leads from "two, by A" back to "two". It must not run once the line
  // also holds B's words.
  write(a, target, two!, "two, by A")
  await settle(a)
  await shows(b, target, "two, by A")
  write(b, target, two!, "two, by A and B")
  await b.data.flushSaves()
  // The line is in the database of the device, but not on the screen yet.
  await waitUntil(async () => {
    const { rows } = await a.data.dataStore.readBlocks({ objectId: target })
    return rows[0]?.content.includes("and B")
  })
  // The snapshot comes from the database and has B's words, which the outline on the screen lacks.
  // `dropHistoryOfUnseen` finds this difference and drops the older steps of the target before the
  // new state is loaded.
  await merged(a, source, target)()
  await step(a, "undo")
  // If the older step were still there, this second undo would write "two" over B's text.
  a.data.undo()
  expect(linesOf(a, target)).toEqual(["two, by A and B"])
})

test("undo of a merge keeps what others did between its plan and the merge", async () => {
  const [a, b] = await openDevices()
  const source = await createNote(a, "Draft", line("one"))
  const target = await createNote(a, "Plan", line("two"), line("three"))
  const other = await createNote(a, "Other")
  await openOn([a, b], target)
  const before = await a.data.loadMergeSnapshot(source, target)
  write(b, target, topBlocks(b, target)[0]!, "two, by B")
  await b.data.updateObjectFields(other, { title: "Renamed" })
  await shows(a, target, "two, by B", "three")
  await waitUntil(() => stateOf(a).objects.get(other)?.title === "Renamed", "the new title")

  // The plan is accepted although the target has changed since. Undo is built from the change that
  // `mergeObjects` returns and not from `before`, which still has "two" and "Other" and would take
  // back both of B's edits.
  await a.data.mergeWithUndo(before, source, target, defaultMergeChoices)
  await step(a, "undo")
  expect(stateOf(a).objects.has(source)).toBe(true)
  expect(linesOf(a, target)).toEqual(["two, by B", "three"])
  expect(stateOf(a).objects.get(other)?.title).toBe("Renamed")
})

test("a merge is undone under properties that were changed since, and says when it can't be", async () => {
  const [client, other] = await openDevices()
  const { data } = client
  const source = await createNote(client, "Draft", line("one"))
  const target = await createNote(client, "Plan", line("two"))
  await openOn([client, other], target)
  await settle(client)
  await merged(client, source, target)()
  await shows(other, target, ...linesOf(client, target))
  const changed = { description: "later", tags: ["new"] }
  await other.data.updateObjectFields(target, { properties: changed })
  await waitUntil(() => stateOf(client).objects.get(target)!.properties.description, "its change")
  const said: string[] = []
  // A string means that the step was refused for good, and the object's id is noted. Otherwise
  // `notNow` holds the error, whose text is noted.
  data.setHistoryFailureHandler(({ objectId, why }) => {
    said.push(typeof why === "string" ? objectId : String(why.notNow))
  })
  client.goOffline()
  await waitUntil(() => !data.syncDatabase.currentStatus.connected, "no connection")
  // The result is checked without waiting, because `move` calls `requireOnline` before anything
  // asynchronous. The step has to stay on the stack, as the undo after reconnecting uses it.
  data.undo()
  expect(said).toEqual(["AppError: errors.needOnline"])
  await client.goOnline()
  await waitUntil(() => data.syncDatabase.currentStatus.connected, "the connection")
  await step(client, "undo")
  expect(linesOf(client, target)).toEqual(["two"])
  const { properties } = stateOf(client).objects.get(target)!
  expect(properties).toMatchObject(changed)
  await step(client, "redo")
  expect(stateOf(client).objects.has(source)).toBe(false)

  const [first] = topBlocks(client, target)
  data.dispatch({ type: "delete", ids: topBlocks(client, target).slice(1) }, undefined, {
    objectId: target,
  })
  // Removes the step of the deletion, so that the next undo reaches the merge although the lines
  // it brought in are gone.
  data.outlineStore.setState(({ undoStack }) => ({ undoStack: undoStack.slice(0, -1) }))
  await step(client, "undo")
  expect(said.slice(1)).toEqual([target])
  // A step that no longer fits is discarded, unlike one that only lacked a connection.
  expect([topBlocks(client, target), stateOf(client).undoStack]).toEqual([[first], []])
})

test("nothing is merged while something else runs or is not saved", async () => {
  const client = await openDevice()
  const { data } = client
  const source = await createNote(client, "Draft", line("one"))
  const target = await createNote(client, "Plan", line("two"))
  await openOn([client], source)
  await openOn([client], target)
  await settle(client)
  const options = { notice: "", busy: "merge.busy", writing: "merge.saveFirst" } as const
  const refuse = (work: Promise<unknown>, code: string) =>
    expect(work).rejects.toMatchObject({ issue: { code } })

  // Not awaited, so it is still running at the next call. `mergeBusy` is set before the first
  // await, and the second call fails instead of queuing up.
  const running = data.runGuardedMerge(options, () => new Promise(done => setTimeout(done, 50)))
  await refuse(
    data.runGuardedMerge(options, async () => {}),
    "merge.busy",
  )
  const typed = write(client, source, topBlocks(client, source)[0]!, "ignored")
  expect(typed.changed).toBe(false)
  await running

  const { apply } = data.dataStore
  // With saves failing, the next line gets onto the screen but not into the database, which the
  // flush before the merge has to notice.
  data.dataStore.apply = () => Promise.reject(new Error("disk full"))
  write(client, source, topBlocks(client, source)[0]!, "not saved")
  await refuse(merged(client, source, target)(), "merge.saveFirst")
  data.dataStore.apply = apply
  await merged(client, source, target)()
  expect(linesOf(client, target).join()).toContain("not saved")
})

test("a tag below the merged one that has to keep its title is named", async () => {
  const client = await openDevice()
  const { data } = client
  // Merging "work" into "life" would rename "work/home" to "life/home", which is taken. The tag
  // keeps its title, and as that differs from the planned one, `mergeWithUndo` reports it through
  // `tagChildrenLeft`.
  const tags = ["work", "work/home", "life", "life/home"].map(title =>
    data.newObjectRecord(title, classIds.tag),
  )
  for (const tag of tags) await data.persistNewObject(tag, [])
  await settle(client)
  const screens = openScreens()
  await merged(client, tags[0]!.id, tags[2]!.id, screens)()
  expect(screens.shown.keptTags).toEqual(["work/home"])
})
