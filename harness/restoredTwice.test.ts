/*
 * Checks that text survives on the server when the server was restored while the device that has
 * it was away. The backup is made before the note exists, and the laptop, which knows only the
 * older second line, is the first to bring the note back. A case may then act on the laptop and
 * restore the same backup once more, before both devices connect in a given order.
 */
import { expect, test } from "vitest"
import { topBlocks, write } from "./openNotes.ts"
import {
  deleteForGood,
  hasAllBack,
  openBoth,
  type SharedNote,
  server,
  sharePlan,
} from "./restoredDevices.ts"

test.each<{
  what: string
  /** What the user does on the laptop after the first restore. */
  go?: (shared: SharedNote) => unknown
  /** The device that connects first after the second restore. */
  first?: "laptop" | "phone"
}>([
  { what: "when the server is restored twice", first: "laptop" },
  { what: "when it is the first to come after a second restore", first: "phone" },
  {
    what: "when their line was deleted between two restores",
    go: async ({ laptop, note, second }) => {
      laptop.data.dispatch({ type: "delete", ids: [second] }, undefined, { objectId: note })
      await hasAllBack(laptop)
    },
    first: "phone",
  },
  {
    what: "when their line was changed after the first restore, which the second one has yet to hear of",
    // The change is saved on the laptop alone, as it is offline until after the second restore.
    go: async ({ laptop, note, second }) => {
      laptop.goOffline()
      write(laptop, note, second, "two or four")
      await laptop.data.flushSaves()
    },
    first: "phone",
  },
  {
    what: "when their note was deleted for good after the restore, and come back with all of it",
    // Without `first` there is no second restore, and the phone connects to the server from which
    // the note was just deleted.
    go: ({ laptop, note }) => deleteForGood(laptop, note),
  },
])(
  "words that only a device has that was away are kept $what",
  async ({ go, first }) => {
    const { laptop, phone } = await openBoth()
    const restore = await server.backUp()
    const note = await sharePlan(laptop, phone, "one", "two")
    await hasAllBack(laptop)
    laptop.goOffline()
    const [, second = ""] = topBlocks(phone, note)
    write(phone, note, second, "two or three")
    await hasAllBack(phone)
    phone.goOffline()

    await restore()
    await laptop.goOnline()
    await hasAllBack(laptop)
    await go?.({ laptop, note, second })
    if (first) {
      laptop.goOffline()
      await restore()
    }
    for (const client of first === "laptop" ? [laptop, phone] : [phone, laptop]) {
      await client.goOnline()
      await hasAllBack(client)
    }
    // Text counts as kept in any of three places: a live block of a note that isn't purged, a
    // change set aside as a conflict, or the history.
    const texts = server.store!.db.prepare<[], string>(
      `SELECT content FROM blocks JOIN objects ON objects.id = object_id
      WHERE blocks.deleted_at IS NULL AND purged_at IS NULL
      UNION SELECT changes FROM conflicts UNION SELECT before FROM history_rows`,
    )
    const all = texts.pluck().all().join()
    // Filtering leaves the missing texts, so a failure names them. A bare "two" would prove
    // nothing here, as "two or three" contains it.
    expect(["one", "two or three"].filter(text => !all.includes(text))).toEqual([])
  },
  60_000,
)
