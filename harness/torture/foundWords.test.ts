/*
 * Checks that `returnedWords` reports a word that came back with an older copy of the server only
 * while nobody has worked on its line or note. Two devices share a list, the copy is made, and the
 * laptop deletes the file's line or the whole note while the phone is offline. After the restore
 * the phone may act first, and the laptop brings its deletion last.
 */
import { expect, test } from "vitest"
import type { BlockSpec } from "#model/blocks/block.ts"
import { createNote, line, mergeNotes, openOn, shows, topBlocks, write } from "../openNotes.ts"
import { hasAllBack, openBoth, server } from "../restoredDevices.ts"
import type { TestClient } from "../testClient.ts"
import { latestVersion, returnedWords } from "./foundWords.ts"

/**
 * The word is in the props alone, as the line's text is "receipt".
 */
const file: BlockSpec = {
  ...line("receipt"),
  kind: "file",
  props: { assetId: "0".repeat(64), name: "‹a.1›.txt", mime: "text/plain", bytes: 1 },
}

interface Case {
  readonly what: string
  readonly isNoteDeleted?: true
  readonly go?: (phone: TestClient, list: string) => unknown
}

test.each<Case>([
  { what: "a fault, when nobody has touched its line" },
  {
    what: "no fault, when somebody has merged its note since",
    go: async (phone, list) => {
      const project = await createNote(phone, "Project", line("old"))
      await openOn([phone], project)
      await mergeNotes(phone, list, project)
    },
  },
  {
    what: "no fault, when somebody has written under its file since",
    go: (phone, list) => write(phone, list, topBlocks(phone, list)[1]!, "paid"),
  },
  {
    what: "no fault, when somebody has renamed the note since, which had been deleted for good",
    isNoteDeleted: true,
    go: ({ data }, list) => data.updateObjectFields(list, { title: "Receipts" }),
  },
])(
  "a deleted word that is there again after a restore is $what",
  async ({ isNoteDeleted, go }) => {
    const { laptop, phone } = await openBoth()
    const list = await createNote(laptop, "List", line("milk"), file)
    await openOn([laptop, phone], list)
    for (const client of [laptop, phone]) await hasAllBack(client)
    const restore = await server.backUp()
    // The phone must miss the deletion, so that it still has the line when it meets the restored
    // server.
    phone.goOffline()
    if (isNoteDeleted) {
      await laptop.data.trashObject(list)
      await laptop.data.deleteForever([list])
    } else {
      // Index 1 is the file's line, since "milk" comes first.
      const ids = [topBlocks(laptop, list)[1]!]
      laptop.data.dispatch({ type: "delete", ids }, undefined, { objectId: list })
    }
    await hasAllBack(laptop)
    // Offline before the restore, or its deletion could reach the server too early.
    laptop.goOffline()

    let restoredAt = 0
    await restore(db => {
      // Read from the copy, so that whatever is written after the restore has a higher version.
      restoredAt = latestVersion(db)
    })
    await phone.goOnline()
    await shows(phone, list, "milk", "receipt")
    await go?.(phone, list)
    await hasAllBack(phone)
    // The 0 means that the word should appear nowhere. One appearance is more than 0, so it counts
    // as returned unless its line or note has a later version than `restoredAt`.
    const returned = () => [
      ...returnedWords(server.store!.db, new Map([["‹a.1›", 0]]), new Set(), restoredAt).keys(),
    ]
    expect(returned()).toEqual(go ? [] : ["‹a.1›"])
    // The laptop brings its deletion, which is older than what the phone has done.
    await laptop.goOnline()
    await hasAllBack(laptop)
    expect(returned()).toEqual([])
  },
  60_000,
)
