/** What an account can ask of a server, for the measured burdens. */
import { randomUUID } from "node:crypto"
import { createAccount, type TestAccount } from "./testClient.ts"
import type { TestServer } from "./testServer.ts"

export interface Account extends TestAccount {
  readonly spaceId: string
  readonly noteId: string
  /** The address from which its requests seem to come. By default that is this machine. */
  readonly address?: string
}

export type Op = Readonly<Record<string, unknown>>

/** What a client knows about a server. */
export type ServerAddress = Pick<TestServer, "url" | "port">

export const openAccount = async (server: ServerAddress, name: string): Promise<Account> => {
  const account = await createAccount(server, name, "en")
  const { cookie } = account
  const me = await fetch(`${server.url}/api/auth/me`, { headers: { cookie } })
  const { space } = (await me.json()) as { space: { id: string; homeObjectId: string } }
  return { ...account, spaceId: space.id, noteId: space.homeObjectId }
}

export const post = async (
  server: ServerAddress,
  { cookie, address }: Account,
  path: string,
  body: object,
) => {
  const answer = await fetch(server.url + path, {
    method: "POST",
    headers: {
      cookie,
      "content-type": "application/json",
      ...(address && { "x-forwarded-for": address }),
    },
    body: JSON.stringify(body),
  })
  const text = await answer.text()
  if (!answer.ok) throw new Error(`${path} ${answer.status} ${text.slice(0, 200)}`)
  return JSON.parse(text)
}

const clientId = randomUUID()
let uploads = 0
export const upload = (
  server: ServerAddress,
  account: Account,
  ops: readonly Op[],
  marks: object = {},
) =>
  post(server, account, "/api/sync/upload", {
    operationId: `${clientId}:${++uploads}`,
    ops,
    ...marks,
  })

/** Uploads as another device of the account, which knows nothing of the others' edits. */
export const uploadElsewhere = (server: ServerAddress, account: Account, ops: readonly Op[]) =>
  upload(server, account, ops, { operationId: `${randomUUID()}:1` })

export const edit = (table: string, id: string, before: object, after: object): Op => ({
  op: "PATCH",
  table,
  id,
  data: { ...after, base_version: 0, __before: before },
})

export const words = "a line of ordinary length about nothing in particular "

export const textNode = (text: string) => ({ type: "text", text })
export const linkTo = (id: string) => ({ type: "wikiLink", attrs: { id, label: null } })

export const line = (
  { spaceId, noteId }: Account,
  content: readonly object[],
  id = randomUUID(),
): Op => ({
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

export const note = ({ spaceId }: Account, title: string, id = randomUUID()): Op => ({
  op: "PUT",
  table: "objects",
  id,
  data: { space_id: spaceId, title, class_id: "RootPage", properties: "{}" },
})

export const many = <T>(count: number, make: (index: number) => T): T[] =>
  Array.from({ length: count }, (_, index) => make(index))

/** An account with a note. Those without any count as one, as they all come from this machine. */
export const openWriter = async (server: ServerAddress, name: string): Promise<Account> => {
  const account = await openAccount(server, name)
  await upload(server, account, [note(account, "Mine")])
  return account
}

/** The account with a new note, in which its next lines come. */
export const openNote = async (server: ServerAddress, account: Account): Promise<Account> => {
  const own = { ...account, noteId: randomUUID() }
  await upload(server, account, [note(account, `Note ${own.noteId}`, own.noteId)])
  return own
}

export const syncToken = async (
  server: ServerAddress,
  { cookie }: Account,
): Promise<{ readonly token: string }> => {
  const answer = await fetch(`${server.url}/api/auth/powersync/token`, { headers: { cookie } })
  return (await answer.json()) as { token: string }
}
