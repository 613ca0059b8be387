/** Small requests by which the server has to change or read all lines of a long note. */
import { randomUUID } from "node:crypto"
import { pause } from "#shared/lib/pause.ts"
import {
  type Account,
  edit,
  line,
  many,
  note,
  type Op,
  openNote,
  post,
  type ServerAddress,
  textNode,
  upload,
  uploadElsewhere,
  words,
} from "./burdenRequests.ts"
import { folderOf } from "./importPackages.ts"
import { confirmImport, importPackage } from "./strangerBurdens.ts"

/**
 * Sends all lines in one upload and returns the server's results, whose ids serve to delete lines
 * later. What is given as place overrides fields of each line, such as parent_id to put them below
 * another line. The index at the end makes every text different.
 */
const writeLines = (
  server: ServerAddress,
  own: Account,
  count: number,
  place: object = {},
): Promise<{ readonly results: readonly { readonly id: string }[] }> =>
  upload(
    server,
    own,
    many(count, index => {
      const { data, ...op } = line(own, [textNode(`${words}${index}`)])
      return { ...op, data: { ...(data as object), ...place } }
    }),
  )

/**
 * Writes at most 100,000 lines per upload: 300,000 take three, and 250,000 would take two full
 * ones and one of 50,000.
 */
const openLongNote = async (server: ServerAddress, account: Account, count: number) => {
  const own = await openNote(server, account)
  for (let left = count; left > 0; left -= 100_000) {
    await writeLines(server, own, Math.min(left, 100_000))
  }
  return own
}

const remove = (table: string, id: string): Op => ({ op: "DELETE", table, id, data: {} })

export const longNoteBurdens: Readonly<
  Record<string, (server: ServerAddress, account: Account) => Promise<unknown>>
> = {
  "a note with 300,000 lines, deleted": async (server, account) => {
    const { noteId } = await openLongNote(server, account, 300_000)
    // One small request, after which the server has 300,000 lines to deal with.
    await upload(server, account, [remove("objects", noteId)])
  },
  "a deleted note with 100,000 lines, edited by another device": async (server, account) => {
    const own = await openLongNote(server, account, 100_000)
    // This line gets a known id, so that it can still be edited after its note has been deleted.
    const id = randomUUID()
    await upload(server, own, [line(own, [textNode("old")], id)])
    await upload(server, own, [remove("objects", own.noteId)])
    const [old, next] = ["old", "new"].map(text => ({ content: JSON.stringify([textNode(text)]) }))
    // The edit gives the old content as its starting point, like a device that hasn't heard of the
    // deletion.
    await uploadElsewhere(server, own, [edit("blocks", id, old!, next!)])
  },
  "lines below deleted ones, in a note with 100,000": async (server, account) => {
    const own = await openLongNote(server, account, 100_000)
    for (let time = 0; time < 10; time++) {
      const id = randomUUID()
      await upload(server, own, [line(own, [textNode("above")], id)])
      // The upper line is gone before the lower one arrives, so each round brings a line whose
      // parent is already deleted.
      await upload(server, own, [remove("blocks", id)])
      const { data, ...below } = line(own, [textNode("below")])
      const op = { ...below, data: { ...(data as object), parent_id: id } }
      await uploadElsewhere(server, own, [op])
    }
  },
  "a line with 50,000 below it, moved to another note": async (server, account) => {
    const own = await openNote(server, account)
    const id = randomUUID()
    await upload(server, own, [line(own, [textNode("above")], id)])
    await writeLines(server, own, 50_000, { parent_id: id })
    const { noteId } = await openNote(server, account)
    // The edit names only the upper line. The 50,000 below it still carry the old note's id when
    // the request comes.
    await upload(server, own, [
      edit("blocks", id, { object_id: own.noteId }, { object_id: noteId }),
    ])
  },
  "two notes of one day with 20,000 lines each": async (server, account) => {
    for (const title of ["One", "Two"]) {
      const id = randomUUID()
      const { data, ...op } = note(account, title, id)
      // Both notes get the same class and the same date, which makes them two notes of one day.
      const day = { class_id: "RootDailyNote", properties: '{"date":"2020-01-01"}' }
      await upload(server, account, [{ ...op, data: { ...(data as object), ...day } }])
      // The account is copied with the new note's id, as lines go to the note that stands there.
      await writeLines(server, { ...account, noteId: id }, 20_000)
    }
    // They are merged after a while without edits.
    await pause(10_000)
  },
  "a note with 80,000 lines, restored four times": async (server, account) => {
    const own = await openNote(server, account)
    const { results } = await writeLines(server, own, 80_000)
    // At this time all 80,000 lines are there. It has to be taken before half of them are deleted.
    const whole = new Date().toISOString()
    const half = results.slice(0, 40_000).map(({ id }) => remove("blocks", id))
    await uploadElsewhere(server, own, half)
    const path = `/api/objects/${own.noteId}/history/restore`
    // The whole list is made before the first restore, so both later times mean the note with
    // 40,000 lines. The four restores thus go to 80,000, 40,000, 80,000 and 40,000 lines, and each
    // has to change half of the note.
    for (const at of [whole, new Date().toISOString(), whole, new Date().toISOString()]) {
      await post(server, account, path, { at })
    }
  },
  "10,000 lines that are written all or none": (server, account) =>
    upload(
      server,
      account,
      many(9999, index => line(account, [textNode(`${words}${index}`)])),
      { atomic: true },
    ),
  "a note with 50,000 lines that is imported twice": async (server, account) => {
    for (const word of ["first", "second"]) {
      const lines = many(50_000, index => `${index % 2 ? word : ""} line ${index}`)
      const content = await folderOf("obsidian", { "Long.md": lines.join("\n") })
      const id = await importPackage(server, account, "obsidian", content)
      await confirmImport(server, account, id)
    }
  },
}
