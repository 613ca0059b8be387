/** Requests with which a single account could overload the server. */
import { randomUUID } from "node:crypto"
import { connect } from "node:net"
import { pause } from "#shared/lib/pause.ts"
import {
  type Account,
  line,
  linkTo,
  many,
  note,
  type Op,
  post,
  type ServerAddress,
  syncToken,
  textNode,
  upload,
  words,
} from "./burdenRequests.ts"
import { hugeBurdens } from "./hugeBurdens.ts"
import { longNoteBurdens } from "./longNoteBurdens.ts"
import { nameBurdens } from "./nameBurdens.ts"
import { readingBurdens } from "./readingBurdens.ts"
import { relatedBurdens } from "./relatedBurdens.ts"
import { strangerBurdens } from "./strangerBurdens.ts"

/**
 * `upload` and `post` throw on an answer that isn't OK, which makes the entry reject. The entries
 * of the other modules are spread in last, so one of them with a name used here would take its
 * place.
 */
export const burdens: Readonly<
  Record<string, (server: ServerAddress, account: Account) => Promise<unknown>>
> = {
  nothing: () => pause(2000),
  "20,000 lines at once": (server, account) =>
    upload(
      server,
      account,
      many(20_000, index => line(account, [textNode(`${words}${index}`)])),
    ),
  "100,000 lines at once": (server, account) =>
    upload(
      server,
      account,
      many(100_000, index => line(account, [textNode(`${words}${index}`)])),
    ),
  "100,000 notes at once": (server, account) =>
    upload(
      server,
      account,
      many(100_000, index => note(account, `Note ${index}`)),
    ),
  "one line of 60 MB": async (server, account) => {
    // `repeat` drops the fraction of its count: 62,914,560 / 54 gives 1,165,084 repeats, 24
    // characters short of the full 60 MB.
    const text = words.repeat((60 * 1024 * 1024) / words.length)
    const own = { ...account, noteId: randomUUID() }
    await upload(server, account, [note(account, "Long", own.noteId)])
    await upload(server, account, [line(own, [textNode(text)])])
  },
  "1 MB with links to 250 merged notes": async (server, account) => {
    // One id for the target and 250 for the notes that are merged into it.
    const ids = many(251, () => randomUUID())
    const [target] = ids
    await upload(
      server,
      account,
      ids.map((id, index) => note(account, `Merged ${index}`, id)),
    )
    // A merged note leaves a redirect under its own id, and its object is deleted. The 250 notes
    // make 500 ops, sent in one upload.
    const redirect = (id: string): Op[] => [
      {
        op: "PUT",
        table: "object_redirects",
        id,
        data: { space_id: account.spaceId, target_id: target },
      },
      { op: "DELETE", table: "objects", id, data: {} },
    ]
    await upload(server, account, ids.slice(1).flatMap(redirect), { atomic: true })
    const own = { ...account, noteId: target! }
    // Text and link alternate, 20,000 nodes in all. The remainder walks through the ids in turn,
    // the target included, so each is linked 39 or 40 times.
    const content = many(10_000, index => [textNode(words), linkTo(ids[index % 251]!)]).flat()
    await upload(server, account, [line(own, content)])
  },
  "unlinked mentions of 500 long names in a line of 2 MB": async (server, account) => {
    const own = { ...account, noteId: randomUUID() }
    await upload(server, account, [note(account, "Mentions", own.noteId)])
    await upload(server, account, [line(own, [textNode(words.repeat(40_000))])])
    // The line repeats the same words, so each name agrees with it for 162 characters and differs
    // only at its number. A comparison has to go that far before it fails.
    const names = many(500, index => `${words.repeat(3)}${index}`)
    await post(server, account, "/api/read/unlinked-mentions", { objectId: "x", names, limit: 50 })
  },
  "related notes of one with 5,000 tags, among 20,000": async (server, account) => {
    for (let part = 0; part < 4; part++) {
      await upload(
        server,
        account,
        many(5000, index => note(account, `Note ${part} ${index}`)),
      )
    }
    const objectId = randomUUID()
    // `note` writes empty properties, so its op is taken apart and gets data with 5,000 tags. They
    // are random ids, which no other note has.
    const { data, ...tagged } = note(account, "Tagged", objectId)
    const properties = JSON.stringify({ tags: many(5000, () => randomUUID()) })
    await upload(server, account, [{ ...tagged, data: { ...(data as object), properties } }])
    await post(server, account, "/api/read/related", { objectId, limit: 20 })
  },
  "60 lines with 1,000 links each": async (server, account) => {
    const ids = many(1000, () => randomUUID())
    await upload(
      server,
      account,
      ids.map((id, index) => note(account, `Linked ${index}`, id)),
    )
    // Each line links to all 1,000 notes, which gives 60,000 links in one upload.
    const links = many(60, () => line(account, ids.map(linkTo)))
    await upload(server, account, links)
  },
  "60 streams of 60 MB that nobody reads": async (server, account) => {
    for (let part = 0; part < 10; part++) {
      // Ten uploads of 300 lines with 20,000 characters each put 60 MB into the account's note,
      // whose body each stream below asks for.
      const lines = many(300, () => line(account, [textNode("w".repeat(20_000))]))
      await upload(server, account, lines)
    }
    const { noteId: object_id } = account
    const { token } = await syncToken(server, account)
    const subscriptions = [{ stream: "object_body", parameters: { object_id } }]
    const body = JSON.stringify({ streams: { subscriptions } })
    const end = new AbortController()
    // `fetch` resolves once the headers have come, so this doesn't wait for the bodies. They stay
    // unread until the abort ends all the streams together.
    await Promise.all(
      many(60, () =>
        fetch(`${server.url}/sync-service/sync/stream`, {
          method: "POST",
          headers: { authorization: `Token ${token}` },
          body,
          signal: end.signal,
        }),
      ),
    )
    await pause(2000)
    end.abort()
  },
  "60 uploads that are never finished": async (server, account) => {
    // The head announces 8,000,000 bytes, but only about 7,900,000 follow, so the request stays
    // open. It is written by hand to a socket, as `fetch` would work out the length itself.
    const head = `POST /api/sync/upload HTTP/1.1\r\nHost: localhost\r\nCookie: ${account.cookie}\r\nContent-Length: 8000000\r\n\r\n`
    const sockets = many(60, () => connect(server.port, "127.0.0.1"))
    for (const socket of sockets) {
      // Without a listener, an error such as a reset connection would end this process.
      socket.on("error", () => {})
      socket.write(head)
      socket.write(`{"operationId":"a:1","ops":[{"x":"${"x".repeat(7_900_000)}`)
    }
    await pause(5000)
    for (const socket of sockets) socket.destroy()
  },
  "a search in 300 MB of text": async (server, account) => {
    for (let part = 0; part < 30; part++) {
      const own = { ...account, noteId: randomUUID() }
      // A line has 190 × 54 = 10,260 characters, so 1,000 lines make about 10 MB and the 30 notes
      // about 300 MB.
      await upload(server, account, [
        note(account, `Text ${part}`, own.noteId),
        ...many(1000, () => line(own, [textNode(words.repeat(190))])),
      ])
    }
    // The query occurs in none of these lines, so they can't fill the limit and end the search
    // early.
    await post(server, account, "/api/read/search", { query: "not there", limit: 24 })
  },
  ...longNoteBurdens,
  ...nameBurdens,
  ...relatedBurdens,
  ...strangerBurdens,
  ...hugeBurdens,
  ...readingBurdens,
}
