/** Questions for much more than anybody reads at once. */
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
  openWriter,
  post,
  type ServerAddress,
  textNode,
  upload,
  uploadElsewhere,
} from "./burdenRequests.ts"

/** In characters, a little less than the longest value of a row. */
const longest = 3_900_000

/** Each kind of question about the notes of an account. */
const questions = (objectId: string): Readonly<Record<string, object>> => ({
  search: { query: "not there", limit: 24 },
  "search-groups": { query: "not there" },
  "search-in": { objectIds: [objectId], query: "not there", perNote: 5 },
  "unlinked-mentions": { objectId, names: ["not there"], limit: 50 },
  previews: { objectIds: [objectId], max: 5 },
  "calendar-content": { objectIds: [objectId] },
  related: { objectId, limit: 20 },
  "notes-with-content": {},
})

/**
 * All eight requests are sent before any is awaited, so they overlap on the server. The promise
 * rejects as soon as one of them does.
 */
const askAll = (server: ServerAddress, account: Account) =>
  Promise.all(
    Object.entries(questions(account.noteId)).map(([name, question]) =>
      post(server, account, `/api/read/${name}`, question),
    ),
  )

/**
 * Each call makes a new id, so two calls with equal data give two rows, not one row written twice.
 */
const row = (table: string, data: object): Op => ({ op: "PUT", table, id: randomUUID(), data })

/**
 * Each of these opens a writer of its own under a random name and ignores the account it is
 * offered, so that its rows do not pile up there.
 */
export const readingBurdens: Readonly<
  Record<string, (server: ServerAddress, account: Account) => Promise<unknown>>
> = {
  "66,000 titles of 9.9 KB, with eight questions at once and an export": async server => {
    const account = await openWriter(server, `Reader ${randomUUID()}`)
    const text = "t".repeat(9900)
    // Twelve uploads of 5500 notes make the 66,000. One upload carries about 54 MB of titles, and
    // the two numbers in front keep every title different.
    for (let part = 0; part < 12; part++) {
      const titles = many(5500, index => note(account, `${part} ${index} ${text}`))
      await upload(server, account, titles)
    }
    await askAll(server, account)
    await post(server, account, "/api/exports", {})
  },
  "lines full of links to a note whose title has 4 MB": async server => {
    const account = await openWriter(server, `Linker ${randomUUID()}`)
    const id = randomUUID()
    await upload(server, account, [note(account, "t".repeat(longest), id)])
    // Five lines with 40,000 links each are 200,000 links to the one long title. Each line starts
    // with the words that the questions search for, so the searches have something to find here.
    for (let count = 0; count < 5; count++) {
      const links = many(40_000, () => linkTo(id))
      await upload(server, account, [line(account, [textNode("not there"), ...links])])
    }
    await askAll(server, account)
  },
  "a guide with 100 rows of 4 MB": async server => {
    const account = await openWriter(server, `Guided ${randomUUID()}`)
    // The text becomes the key of a step, so it is the key that is long, while its value is only a
    // time. All rows are about the same guide but have ids of their own.
    const progress = (text: string) => {
      const [seen_at, started_at] = many(2, () => new Date().toISOString())
      return row("user_guides", {
        ...{ guide_id: "onboarding", seen_at, started_at, dismissed_at: null },
        steps: JSON.stringify({ [text]: seen_at }),
      })
    }
    // The count at the end makes each key different, from `…s0` to `…s99`.
    for (let count = 0; count < 100; count++) {
      await upload(server, account, [progress("s".repeat(longest) + count)])
    }
    // A tiny change for the same guide, sent when the hundred large rows have already been
    // uploaded.
    await upload(server, account, [progress("s")])
  },
  "90 types of 4 MB that all got one name": async server => {
    const account = await openWriter(server, `Typist ${randomUUID()}`)
    const { spaceId: space_id } = account
    // Each type is first uploaded under its own name, then renamed to `one` by a second upload
    // that states the old name. A definition is sent alone, since it is already close to the
    // longest value.
    for (let count = 0; count < 90; count++) {
      const definition = JSON.stringify({ name: "t".repeat(longest) })
      const type = row("object_classes", { space_id, class_id: `type${count}`, definition })
      await upload(server, account, [type])
      const old = { class_id: `type${count}` }
      await upload(server, account, [
        edit("object_classes", String(type.id), old, { class_id: "one" }),
      ])
    }
    // Takes the operation apart so that a type and properties can be added to its data before it
    // is sent.
    const { data, ...object } = note(account, "Typed")
    const state = (text: string) => ({ properties: JSON.stringify({ p: text }) })
    await upload(server, account, [
      { ...object, data: { ...(data as object), class_id: "one", ...state("old") } },
    ])
    // Both changes state `old` as the value they started from, though the first has replaced it by
    // the time the second is sent.
    for (const text of ["one", "two"]) {
      const change = edit("objects", String(object.id), state("old"), state(text))
      await uploadElsewhere(server, account, [change])
    }
  },
  "an export of a note of 300 MB": async server => {
    const account = await openWriter(server, `Writer ${randomUUID()}`)
    const own = await openNote(server, account)
    // Repeating two characters `longest / 2` times gives 3,900,000 characters, and 80 such lines
    // come to about 312 MB.
    for (let count = 0; count < 80; count++) {
      await upload(server, account, [line(own, [textNode("w ".repeat(longest / 2))])])
    }
    await post(server, account, "/api/exports", {})
  },
}
