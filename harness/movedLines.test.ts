/*
 * Checks with two devices that a line moved within a note or to another note keeps everything
 * under it, even when the other device deletes its old place, and that restoring older versions
 * agrees with such a move. Small helpers make one change each, so the first test can combine them
 * as table rows and replay every row in both orders of arrival. The second test cuts and pastes a
 * line between notes, then restores versions found by their lines.
 */
import { expect, test } from "vitest"
import { specsFromTree } from "#model/blocks/blockSpecs.ts"
import { childrenOf } from "#model/blocks/treeReading.ts"
import { contentPlainText } from "#model/content/contentText.ts"
import type { TreeOp } from "#model/ops/treeOp.ts"
import {
  createNote,
  line,
  linesOf,
  openOn,
  settle,
  shows,
  stateOf,
  topBlocks,
} from "./openNotes.ts"
import type { TestClient } from "./testClient.ts"
import { testDevices } from "./testDevices.ts"

const { openDevices } = testDevices()

interface Week {
  readonly week: string
  readonly archive: string
  readonly monday: string
  readonly tuesday: string
  readonly tom: string
}

const toTuesday = ({ data }: TestClient, { week, tom, tuesday }: Week) =>
  data.dispatch({ type: "moveBlocks", ids: [tom], targetId: tuesday, place: "child" }, undefined, {
    objectId: week,
  })

/**
 * A move between notes is a deletion in one and an insertion in the other. The line and its
 * children must be read first, since the deletion takes them out of the tree.
 */
const toArchive = (client: TestClient, { week, archive, tom }: Week) => {
  const blocks = specsFromTree(stateOf(client).trees.get(week)!, [tom], true)
  const afterId = topBlocks(client, archive)[0]!
  client.data.dispatch({ type: "delete", ids: [tom] }, undefined, { objectId: week })
  client.data.dispatch({ type: "insertAfter", afterId, blocks }, undefined, { objectId: archive })
}

const deleteMonday = ({ data }: TestClient, { week, monday }: Week) =>
  data.dispatch({ type: "delete", ids: [monday] }, undefined, { objectId: week })

const deleteWeek = ({ data }: TestClient, { week }: Week) =>
  data.dataStore.deleteObjectForever({ id: week })

const tomLines = ["call Tom", "-his number", "--at work"]

test.for([
  { name: "to another day, whose old day is deleted", move: toTuesday, remove: deleteMonday },
  { name: "to another note, from a deleted branch", move: toArchive, remove: deleteMonday },
  { name: "to another note, from a deleted note", move: toArchive, remove: deleteWeek },
])(
  "a line stays where it was moved to with all that is under it: $name",
  async ({ move, remove }) => {
    // Each order starts with new devices and notes, so the second round doesn't see the first
    // one's changes.
    for (const firstIs of ["the move", "the deletion"]) {
      const [a, b] = await openDevices()
      const archive = await createNote(a, "Archive", line("old"))
      const week = await createNote(
        a,
        "Week",
        line("Monday", line("call Tom", line("his number", line("at work"))), line("shopping")),
        line("Tuesday"),
      )
      // Both devices must hold both notes before they go offline, as `b` deletes by ids that were
      // read on `a`.
      for (const note of [week, archive]) await openOn([a, b], note)
      await settle(a)
      const [monday, tuesday] = topBlocks(a, week) as [string, string]
      const [tom] = childrenOf(stateOf(a).trees.get(week)!, monday) as [string]
      const ids = { week, archive, monday, tuesday, tom }
      a.goOffline()
      b.goOffline()
      move(a, ids)
      await remove(b, ids)
      // Both changes are saved while neither device knows of the other's. The loop below then
      // settles one device before the other connects, which decides whose change arrives first.
      await Promise.all([a.data.flushSaves(), b.data.flushSaves()])
      for (const client of firstIs === "the move" ? [a, b] : [b, a]) {
        await client.goOnline()
        await settle(client)
      }
      for (const client of [a, b]) {
        if (move === toTuesday) {
          // Under Tuesday each line is one level deeper, so "-his number" becomes "--his number".
          // `shows` compares the whole note, so Monday and "shopping" must be gone too.
          await shows(client, week, "Tuesday", ...tomLines.map(text => `-${text}`))
        } else await shows(client, archive, "old", ...tomLines)
        if (remove === deleteMonday && move === toArchive) await shows(client, week, "Tuesday")
        // A note without a tree gives no lines, so this also holds when the whole note has
        // vanished.
        if (remove === deleteWeek) expect(linesOf(client, week), firstIs).not.toContain("-call Tom")
      }
    }
  },
)

/** Restores the newest earlier version of the note that has exactly these lines. */
const restore = async ({ data }: TestClient, note: string, ...lines: readonly string[]) => {
  const [, ...earlier] = await data.loadHistoryPoints(note)
  for (const { at } of earlier) {
    const { blocks } = await data.loadHistorySnapshot(note, at)
    const texts = blocks.map(({ content }) => contentPlainText(content))
    // Both sides are sorted, so the order of the lines doesn't matter, nor does their depth.
    if (texts.toSorted().join() === lines.toSorted().join()) {
      return data.restoreHistoryPoint(note, at)
    }
  }
  throw new Error(`no version says ${lines.join(" | ")}`)
}

test.for(["at once", "some time after the cut"])(
  "a line that went to another note %s is in the history of both when that one is restored elsewhere",
  async way => {
    const [laptop, phone] = await openDevices()
    const monday = await createNote(phone, "Monday", line("shopping"))
    const tuesday = await createNote(phone, "Tuesday", line("old"))
    for (const note of [monday, tuesday]) await openOn([laptop, phone], note)
    await settle(phone)

    const edit = (objectId: string, op: TreeOp) => laptop.data.dispatch(op, undefined, { objectId })
    const [shopping, old] = [topBlocks(laptop, monday)[0]!, topBlocks(laptop, tuesday)[0]!]
    edit(monday, { type: "insertAfter", afterId: shopping, blocks: [line("call Tom")] })
    await settle(laptop)
    const tom = topBlocks(laptop, monday)[1]!
    const blocks = specsFromTree(stateOf(laptop).trees.get(monday)!, [tom], true)
    edit(monday, { type: "delete", ids: [tom] })
    // Settling here uploads the cut before the line exists in the other note. Otherwise both edits
    // follow each other without a wait.
    if (way !== "at once") await settle(laptop)
    edit(tuesday, { type: "insertAfter", afterId: old, blocks })
    await settle(laptop)
    await shows(phone, tuesday, "old", "call Tom")

    const bothShow = async (note: string, ...lines: string[]) => {
      for (const device of [laptop, phone]) await shows(device, note, ...lines)
    }
    await restore(phone, tuesday, "old")
    await bothShow(tuesday, "old")
    await restore(phone, monday, "shopping", "call Tom")
    await bothShow(monday, "shopping", "call Tom")
    // Tuesday has lost the line and Monday has it back by now. Taking it into Tuesday again must
    // not remove it from Monday, which the last check shows.
    await restore(laptop, tuesday, "old", "call Tom")
    await bothShow(tuesday, "old", "call Tom")
    await bothShow(monday, "shopping", "call Tom")
  },
)
