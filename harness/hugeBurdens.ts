/** Requests with values that nobody writes: as long as books, or with the wanted words everywhere. */
import { randomUUID } from "node:crypto"
import {
  type Account,
  edit,
  line,
  many,
  note,
  openNote,
  openWriter,
  post,
  type ServerAddress,
  textNode,
  upload,
} from "./burdenRequests.ts"

/** In characters, a little less than the longest value of a row. */
const longest = 3_900_000

/**
 * Each call opens a note of its own for its one line, so 300 calls leave 300 notes.
 */
const writeLine = async (server: ServerAddress, account: Account, text: string) =>
  upload(server, account, [line(await openNote(server, account), [textNode(text)])])

/**
 * Each burden stands under a name that says what it sends. It gets a server and an account, and
 * ends when its requests have been answered.
 */
export const hugeBurdens: Readonly<
  Record<string, (server: ServerAddress, account: Account) => Promise<unknown>>
> = {
  "100 notes with titles of 4 MB": async (server, account) => {
    // Ten uploads with ten notes each keep a single request at about 39 million characters,
    // instead of 390 million at once.
    for (let part = 0; part < 10; part++) {
      // The part in front and the index at the end make the titles differ: the first is "0 tt…t0",
      // the last "9 tt…t9".
      const title = `${part} ${"t".repeat(longest)}`
      await upload(
        server,
        account,
        many(10, index => note(account, title + index)),
      )
    }
    // No title has these words, so the search can't end early with 24 hits.
    await post(server, account, "/api/read/search", { query: "not there", limit: 24 })
  },
  "a line in which a longer name stands everywhere": async (server, account) => {
    // Eight characters, 400,000 times, make 3.2 million. Each "bo" belongs to an "anna bo", so the
    // shorter name never stands alone.
    await writeLine(server, account, "anna bo ".repeat(400_000))
    const names = { names: ["bo"], longerNames: ["anna bo"] }
    const question = { objectId: "x", limit: 50, ...names }
    await post(server, account, "/api/read/unlinked-mentions", question)
  },
  "a search for words that stand everywhere within others": async (server, account) => {
    // The words are "a", "aa" and so on up to eighteen letters, each contained in all that follow.
    const words = many(18, index => "a".repeat(index + 1))
    // After the long run only the eighteen letters stand as a word of their own. The shorter words
    // occur at almost every place, but always inside another word. The "q" in the query occurs
    // nowhere.
    await writeLine(server, account, `b${"a".repeat(longest)} ${words.at(-1)}`)
    await post(server, account, "/api/read/search", { query: `${words.join(" ")} q`, limit: 24 })
  },
  "a setting with 11,000 values that two devices change": async (server, account) => {
    const id = randomUUID()
    // Keys k0 to k10999 all get the same text, so going from one text to another changes every
    // value.
    const own = (text: string) => ({
      value: JSON.stringify(Object.fromEntries(many(11_000, index => [`k${index}`, text]))),
    })
    const data = { space_id: account.spaceId, key: id, item: "", ...own("a") }
    await upload(server, account, [{ op: "PUT", table: "space_settings", id, data }])
    for (const text of ["b", "c", "d"]) {
      // All three changes claim to start from "a", even when "b" or "c" has been sent before. They
      // look like edits of devices that haven't heard of each other.
      const change = { ...own(text), base_version: 0, __before: own("a") }
      await upload(server, account, [{ op: "PATCH", table: "space_settings", id, data: change }], {
        operationId: `${randomUUID()}:1`,
      })
    }
  },
  "ten accounts that each delete a line with 57 MB below it": async server => {
    const accounts = many(10, () => openWriter(server, `Deleter ${randomUUID()}`))
    const deletions: (() => Promise<unknown>)[] = []
    for (const account of await Promise.all(accounts)) {
      const own = await openNote(server, account)
      const id = randomUUID()
      await upload(server, own, [line(own, [textNode("above")], id)])
      // Fifteen lines of 3.8 million characters make the 57 MB below the one line.
      for (let count = 0; count < 15; count++) {
        const { data, ...op } = line(own, [textNode("t".repeat(3_800_000))])
        await upload(server, own, [{ ...op, data: { ...(data as object), parent_id: id } }])
      }
      // Functions are collected here, not running requests, so that the ten deletions start
      // together once every account has its lines.
      deletions.push(() => upload(server, own, [{ op: "DELETE", table: "blocks", id, data: {} }]))
    }
    // Most of them hear that the server is busy.
    await Promise.allSettled(deletions.map(remove => remove()))
  },
  "a search in 300 lines of 1 MB": async (server, account) => {
    const text = "w ".repeat(495_000)
    for (let count = 0; count < 300; count++) await writeLine(server, account, text)
    await post(server, account, "/api/read/search", { query: "not there", limit: 24 })
  },
  "90 Chinese lines of 4 MB, each shortened": async (server, account) => {
    for (let count = 0; count < 90; count++) {
      const own = await openNote(server, account)
      const id = randomUUID()
      // The character takes three bytes in UTF-8, so 1.3 million of them fill 3.9 million bytes.
      await upload(server, own, [line(own, [textNode("字".repeat(longest / 3))], id)])
      const content = JSON.stringify([textNode("short")])
      await upload(server, own, [edit("blocks", id, {}, { content })])
    }
  },
  "50 pages that each open in another language": async (server, { cookie }) => {
    const until = Date.now() + 4000
    const open = async (language: string) => {
      const headers = { cookie, "accept-language": language }
      // Reading the body to its end makes sure that the whole answer was sent before the next
      // request.
      await (await fetch(`${server.url}/api/auth/me`, { headers })).arrayBuffer()
    }
    await Promise.all(
      many(50, async index => {
        // Fifty loops run side by side, each asking again as soon as it has its answer. Neighbours
        // differ in language: 0 asks in "en", 1 in "zh-CN", 2 in "zh-TW", 3 in "en" again.
        while (Date.now() < until) await open(["en", "zh-CN", "zh-TW"][index % 3]!)
      }),
    )
  },
  "the past of ten accounts' notes of 19 MB": async server => {
    const accounts = many(10, () => openWriter(server, `Historian ${randomUUID()}`))
    const notes: Account[] = []
    for (const account of await Promise.all(accounts)) {
      const own = await openNote(server, account)
      await upload(
        server,
        account,
        many(950, () => line(own, [textNode("w".repeat(19_800))])),
      )
      notes.push(own)
    }
    // This time lies after the last upload, so the snapshot includes all 950 lines, 18.8 million
    // characters per note.
    const at = encodeURIComponent(new Date().toISOString())
    const read = async ({ cookie, noteId }: Account) => {
      const path = `/api/objects/${noteId}/history/snapshot?at=${at}`
      await (await fetch(server.url + path, { headers: { cookie } })).arrayBuffer()
    }
    // Three reads for each of ten notes: 30 large answers are under way at once.
    await Promise.all(notes.flatMap(own => many(3, () => read(own))))
  },
}
