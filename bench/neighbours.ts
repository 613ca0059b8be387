// What others notice while one account asks for as much as it can.
import { randomUUID } from "node:crypto"
import { readFile } from "node:fs/promises"
import { connect } from "node:net"
import { pause } from "#shared/lib/pause.ts"
import { createAccount, type TestAccount } from "../harness/testClient.ts"
import { startTestServer, type TestServer } from "../harness/testServer.ts"
import { elapsed, type Figure } from "./figure.ts"

interface Account extends TestAccount {
  readonly spaceId: string
  readonly noteId: string
}

type Op = Readonly<Record<string, unknown>>

const openAccount = async (server: TestServer, name: string): Promise<Account> => {
  const account = await createAccount(server, name, "en")
  const { cookie } = account
  const me = await fetch(`${server.url}/api/auth/me`, { headers: { cookie } })
  const { space } = (await me.json()) as { space: { id: string; homeObjectId: string } }
  return { ...account, spaceId: space.id, noteId: space.homeObjectId }
}

const post = async (server: TestServer, { cookie }: Account, path: string, body: object) => {
  const answer = await fetch(server.url + path, {
    method: "POST",
    headers: { cookie, "content-type": "application/json" },
    body: JSON.stringify(body),
  })
  const text = await answer.text()
  if (!answer.ok) throw new Error(`${path} ${answer.status} ${text.slice(0, 200)}`)
  return JSON.parse(text)
}

const clientId = randomUUID()
let uploads = 0
const upload = (server: TestServer, account: Account, ops: readonly Op[], marks: object = {}) =>
  post(server, account, "/api/sync/upload", {
    operationId: `${clientId}:${++uploads}`,
    ops,
    ...marks,
  })

const textNode = (text: string) => ({ type: "text", text })
const linkTo = (id: string) => ({ type: "wikiLink", attrs: { id, label: null } })

const line = ({ spaceId, noteId }: Account, content: readonly object[], id = randomUUID()): Op => ({
  op: "PUT",
  table: "blocks",
  id,
  data: {
    space_id: spaceId,
    object_id: noteId,
    sort_key: `a${uploads}${id}`,
    part: "notes",
    kind: "text",
    content: JSON.stringify(content),
  },
})

const note = ({ spaceId }: Account, title: string, id = randomUUID()): Op => ({
  op: "PUT",
  table: "objects",
  id,
  data: { space_id: spaceId, title, class_id: "RootPage", properties: "{}" },
})

const many = <T>(count: number, make: (index: number) => T): T[] =>
  Array.from({ length: count }, (_, index) => make(index))

const words = "a line of ordinary length about nothing in particular "

/** Each is what one account does, by itself. */
const burdens: Readonly<
  Record<string, (server: TestServer, account: Account) => Promise<unknown>>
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
  "all of them deleted": async (server, account) => {
    const { noteId: id } = account
    await upload(server, account, [{ op: "DELETE", table: "objects", id, data: {} }])
  },
  "100,000 notes at once": (server, account) =>
    upload(
      server,
      account,
      many(100_000, index => note(account, `Note ${index}`)),
    ),
  "one line of 60 MB": async (server, account) => {
    const text = words.repeat((60 * 1024 * 1024) / words.length)
    const own = { ...account, noteId: randomUUID() }
    await upload(server, account, [note(account, "Long", own.noteId)])
    await upload(server, account, [line(own, [textNode(text)])])
  },
  "1 MB with links to 250 merged notes": async (server, account) => {
    const ids = many(251, () => randomUUID())
    const [target] = ids
    await upload(
      server,
      account,
      ids.map((id, index) => note(account, `Merged ${index}`, id)),
    )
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
    const content = many(10_000, index => [textNode(words), linkTo(ids[index % 251]!)]).flat()
    await upload(server, account, [line(own, content)])
  },
  "unlinked mentions of 500 long names in a line of 2 MB": async (server, account) => {
    const own = { ...account, noteId: randomUUID() }
    await upload(server, account, [note(account, "Mentions", own.noteId)])
    await upload(server, account, [line(own, [textNode(words.repeat(40_000))])])
    const names = many(500, index => `${words.repeat(3)}${index}`)
    await post(server, account, "/api/read/unlinked-mentions", { objectId: "x", names, limit: 50 })
  },
  "60 uploads that are never finished": async (server, account) => {
    const head = `POST /api/sync/upload HTTP/1.1\r\nHost: localhost\r\nCookie: ${account.cookie}\r\nContent-Length: 8000000\r\n\r\n`
    const sockets = many(60, () => connect(server.port, "127.0.0.1"))
    for (const socket of sockets) {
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
      await upload(server, account, [
        note(account, `Text ${part}`, own.noteId),
        ...many(1000, () => line(own, [textNode(words.repeat(190))])),
      ])
    }
    await post(server, account, "/api/read/search", { query: "not there", limit: 24 })
  },
}

const memoryOf = async ({ pid }: TestServer): Promise<number> =>
  Number(/VmRSS:\s+(\d+)/.exec(await readFile(`/proc/${pid}/status`, "utf8"))?.[1]) / 1024

/** Somebody else writes, looks for it, and asks for what the sync client asks for. */
const watchNeighbour = (server: TestServer, account: Account) => {
  const { cookie } = account
  let longest = 0
  let memory = 0
  let goesOn = true
  const repeat = async (work: () => Promise<unknown>) => {
    while (goesOn) {
      // The server ends idle connections, perhaps in the moment in which one is used again.
      longest = Math.max(longest, await elapsed(() => work().catch(work)))
      memory = Math.max(memory, await memoryOf(server))
      await pause(50)
    }
  }
  const ended = Promise.all([
    repeat(() => upload(server, account, [line(account, [textNode("my own line")])])),
    repeat(() => post(server, account, "/api/read/search", { query: "own line", limit: 24 })),
    repeat(async () => {
      const token = await fetch(`${server.url}/api/auth/powersync/token`, { headers: { cookie } })
      await token.arrayBuffer()
    }),
  ])
  return async () => {
    goesOn = false
    await ended
    return { longest, memory }
  }
}

export const run = async (): Promise<Figure[]> => {
  const figures: Figure[] = []
  const server = await startTestServer({ place: "own process" })
  try {
    const neighbour = await openAccount(server, "Neighbour")
    const account = await openAccount(server, "Burden")
    for (const [name, burden] of Object.entries(burdens)) {
      const stop = watchNeighbour(server, neighbour)
      const ms = await elapsed(() =>
        burden(server, account).catch(error => console.log(`  ${name}: ${error}`)),
      )
      const { longest, memory } = await stop()
      figures.push(
        { name, value: ms, unit: "ms" },
        { name: "  others wait at most", value: longest, unit: "ms", limit: 250 },
        { name: "  memory of the server", value: memory, unit: "MB", limit: 1000 },
      )
    }
  } finally {
    await server.close()
  }
  return figures
}
