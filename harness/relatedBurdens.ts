/** Requests with many small rows that have to do with one another, such as links to one note or versions of one line. */
import { randomUUID } from "node:crypto"
import {
  type Account,
  edit,
  line,
  linkTo,
  many,
  note,
  type Op,
  openNote,
  type ServerAddress,
  textNode,
  upload,
  uploadElsewhere,
} from "./burdenRequests.ts"

const remove = (table: string, id: string): Op => ({ op: "DELETE", table, id, data: {} })

/**
 * The content of a line is a JSON text in its row, so edits must state old and new content in this
 * form.
 */
const textOf = (text: string) => ({ content: JSON.stringify([textNode(text)]) })

export const relatedBurdens: Readonly<
  Record<string, (server: ServerAddress, account: Account) => Promise<unknown>>
> = {
  "100,000 changes that are all refused": (server, account) =>
    upload(
      server,
      account,
      many(100_000, index => ({ op: "PUT", table: "blocks", id: `x${index}`, data: {} })),
    ),
  "30,000 links to a note that is merged, and comes back": async (server, account) => {
    const { spaceId: space_id } = account
    // The ids also serve as the titles of the two notes.
    const [from, to] = [randomUUID(), randomUUID()]
    const notes = [from, to].map(id => note(account, id, id))
    await upload(server, account, notes)
    const own = await openNote(server, account)
    // Every link points to the note that is about to be merged away, so the merge concerns all
    // 30,000 lines.
    await upload(
      server,
      own,
      many(30_000, () => line(own, [linkTo(from)])),
    )
    // The redirect takes over the id of the merged note. It goes up together with the deletion,
    // all or none, so that the id is not left with neither.
    const data = { space_id, target_id: to }
    const redirect = { op: "PUT", table: "object_redirects", id: from, data }
    await upload(server, account, [redirect, remove("objects", from)], { atomic: true })
    // The reverse in one step: the note is put back under its old id and the redirect that held
    // this id is removed.
    const back = [notes[0]!, remove("object_redirects", from)]
    await upload(server, account, back, { atomic: true })
  },
  "20,000 notes that were merged one into the next, deleted": async (server, account) => {
    const { spaceId: space_id } = account
    const ids = many(20_000, () => randomUUID())
    // The last note is merged into nothing, so 19,999 redirects form one chain: the first leads to
    // the second, the second to the third, and on to the last.
    const merged = ids.slice(0, -1)
    const redirects = merged.map((id, index) => {
      const data = { space_id, target_id: ids[index + 1] }
      return { op: "PUT", table: "object_redirects", id, data }
    })
    const notes = ids.map(id => note(account, id, id))
    await upload(server, account, notes)
    await upload(server, account, redirects)
    // Sent after the redirects, in an upload of its own. The note at the end of the chain stays.
    const deletions = merged.map(id => remove("objects", id))
    await upload(server, account, deletions)
  },
  "a line with 60,000 links to it, moved ten times": async (server, account) => {
    const notes = [await openNote(server, account), await openNote(server, account)]
    const id = randomUUID()
    await upload(server, account, [line(notes[0]!, [textNode("target")], id)])
    const link = [{ type: "blockRef", attrs: { id } }]
    await upload(
      server,
      account,
      many(60_000, () => line(account, link)),
    )
    // The line goes back and forth: time 0 moves it from the first note to the second, time 1 back
    // again. Each edit must name the note where the line is now, and after ten moves it is in the
    // first note again.
    for (let time = 0; time < 10; time++) {
      const [from, to] = [notes[time % 2]!, notes[(time + 1) % 2]!]
      const move = edit("blocks", id, { object_id: from.noteId }, { object_id: to.noteId })
      await upload(server, account, [move])
    }
  },
  "250 lines with 200 links each, that are written all or none": (server, account) =>
    upload(
      server,
      account,
      many(250, () =>
        line(
          account,
          many(200, () => linkTo(randomUUID())),
        ),
      ),
      { atomic: true },
    ),
  "a thousand gaps in a line, beside 3 MB of new text": async (server, account) => {
    const own = await openNote(server, account)
    const id = randomUUID()
    // A thousand pairs of eight characters. `old` joins all 2000 pieces to 16,000 characters,
    // while `next` keeps the first of each pair, which leaves 8000 characters and a gap after
    // every eighth.
    const words = many(1000, () => [randomUUID().slice(0, 8), randomUUID().slice(0, 8)])
    const [old, next] = [words.flat(), words.map(([word]) => word)].map(each => each.join(""))
    await upload(server, own, [line(own, [textNode("begun")], id)])
    // The long text comes in as an edit of its own, so that the next upload can state it as the
    // old text.
    await upload(server, own, [edit("blocks", id, textOf("begun"), textOf(old!))])
    // Three new lines of a million characters travel in the same upload as the edit with the gaps.
    const long = many(3, () => line(own, [textNode("y".repeat(1_000_000))]))
    await upload(server, own, [edit("blocks", id, textOf(old!), textOf(next!)), ...long])
  },
  "20,000 conflicts of one note, listed 20 times": async (server, account) => {
    const own = await openNote(server, account)
    const ids = many(5000, () => randomUUID())
    await upload(
      server,
      own,
      ids.map(id => line(own, [textNode("old")], id)),
    )
    // Each round changes all 5000 lines and claims to start from `old`. That holds for the first
    // round only, so the other four leave 4 × 5000 = 20,000 conflicts.
    for (const word of ["one", "two", "three", "four", "five"]) {
      const edits = ids.map(id => edit("blocks", id, textOf("old"), textOf(word)))
      await uploadElsewhere(server, own, edits)
    }
    const address = `${server.url}/api/objects/${own.noteId}/conflicts`
    const list = async () =>
      (await fetch(address, { headers: { cookie: own.cookie } })).arrayBuffer()
    // The twenty lists are requested at once, and each answer is read to its end.
    await Promise.all(many(20, list))
  },
  "the progress of 20,000 devices in one guide": async (server, account) => {
    // The rows share this one object and differ only in their ids.
    const data = { guide_id: "related-notes", steps: "{}", started_at: new Date().toISOString() }
    await upload(
      server,
      account,
      many(20_000, () => ({ op: "PUT", table: "user_guides", id: randomUUID(), data })),
    )
    const { cookie } = account
    // One request after another, unlike the lists of conflicts above: the next starts when the
    // last answer has been read.
    for (let time = 0; time < 20; time++) {
      await (await fetch(`${server.url}/api/auth/me`, { headers: { cookie } })).arrayBuffer()
    }
  },
}
