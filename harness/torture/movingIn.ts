/** Imports a whole library from another server while the user writes. */
import { createHash, randomBytes, randomUUID } from "node:crypto"
import { serverStopped } from "#exchange/serverTerms.ts"
import { textToContent } from "#model/content/contentText.ts"
import { todayString } from "#model/dates/timeZone.ts"
import { classIds } from "#model/objects/builtinClasses.ts"
import { type ImportFile, uploadPackage } from "../importPackages.ts"
import { createAccount, type TestAccount } from "../testClient.ts"
import { startTestServer, type TestServer } from "../testServer.ts"
import { waitUntil } from "../waitUntil.ts"
import { importAuthor } from "./fileActions.ts"
import type { WordLives } from "./wordLives.ts"

/**
 * A library with a home note, today's note, another one, and files that make the import take a
 * while.
 */
const packLibrary = async (lives: WordLives, megabytes: number): Promise<ImportFile> => {
  // The library is built on a server of its own, which lives only until the package has been
  // downloaded.
  const server = await startTestServer()
  try {
    const { cookie } = await createAccount(server, "Ada", "en")
    // Any answer outside the 200s throws, so a refused step ends the packing instead of leaving a
    // library that lacks something.
    const ask = async (method: string, path: string, body?: string | Uint8Array<ArrayBuffer>) => {
      const answer = await fetch(server.url + path, { method, headers: { cookie }, body })
      if (!answer.ok) throw new Error(`${path} answered ${answer.status}`)
      return answer
    }
    const { space } = (await (await ask("GET", "/api/auth/me")).json()) as {
      space: { id: string; homeObjectId: string }
    }
    const put = (table: string, id: string, data: object) => ({
      op: "PUT",
      table,
      id,
      data: { space_id: space.id, ...data },
    })
    // `values` comes last, so a caller can replace the defaults. Blocks that keep the same sort
    // key get no order from it.
    const block = (objectId: string, values: object) =>
      put("blocks", randomUUID(), { object_id: objectId, sort_key: "a1", part: "notes", ...values })
    const line = (objectId: string, text: string) =>
      block(objectId, { kind: "text", content: JSON.stringify(textToContent(text)) })
    // Gives two operations, the object first and then the line that refers to its id.
    const note = (title: string, classId: string, text: string, properties = {}) => {
      const id = randomUUID()
      const values = { title, class_id: classId, properties: JSON.stringify(properties) }
      return [put("objects", id, values), line(id, text)]
    }
    const files: object[] = []
    // Each round adds one file of 1,000,000 bytes, so the length of the list counts the megabytes:
    // 3 gives three files, 2.5 also three, and 0 none. Random bytes give each file its own hash
    // and hardly shrink when they are packed.
    while (files.length < megabytes) {
      const bytes = new Uint8Array(randomBytes(1_000_000))
      // The hash identifies the file in all three requests and in the block's `assetId`, so it
      // must be taken from exactly the bytes that are sent.
      const sha256 = createHash("sha256").update(bytes).digest("hex")
      const info = JSON.stringify({ sha256, size: bytes.length, mime: "application/zip" })
      await ask("POST", "/api/assets/presign", info)
      await ask("PUT", `/api/assets/${sha256}/content`, bytes)
      await ask("POST", "/api/assets/complete", info)
      const props = JSON.stringify({ assetId: sha256, name: "old.zip", mime: "application/zip" })
      files.push(block(space.homeObjectId, { kind: "file", content: "[]", props }))
    }
    // The words are entered in the caller's `lives`, although they are first written on the other
    // server. With `importAuthor` they count as imported words, which are let go if no import with
    // them is finished.
    const words = [1, 2, 3].map(() => lives.create(importAuthor))
    const [home, day, plan] = words
    const date = todayString()
    const ops = [
      line(space.homeObjectId, `the old home ${home}`),
      ...files,
      ...note(date, classIds.dailyNote, `the old day ${day}`, { date }),
      ...note("Plan", classIds.concept, `the old plan ${plan}`),
    ]
    await ask("POST", "/api/sync/upload", JSON.stringify({ operationId: "ada:1", ops }))
    await ask("POST", "/api/exports")
    // The query needs no job id, since this new server has had just one export requested. It finds
    // nothing until that export is done, which keeps the wait below going.
    const job = server.store!.db.prepare("SELECT id FROM export_jobs WHERE status = 'done'").pluck()
    const id = await waitUntil(() => job.get(), "the exported library", 60_000)
    // The whole package is in memory before `finally` closes the server that it came from.
    const content = Buffer.from(
      await (await ask("GET", `/api/exports/${id}/package`)).arrayBuffer(),
    )
    return { source: "plenk-os", fileName: `${words.join(" ")}.zip`, content }
  } finally {
    await server.close()
  }
}

export const moveIn = async (
  server: TestServer,
  { cookie }: TestAccount,
  lives: WordLives,
  megabytes: number,
): Promise<void> => {
  // Stands outside the `try`, so a failure to build the library reaches the caller, while failures
  // of the import itself are ignored.
  const file = await packLibrary(lives, megabytes)
  // The cookie comes last and replaces one in `init`. Spreading works for headers given as a plain
  // object, but would copy nothing from a `Headers` instance.
  const send = (path: string, init: RequestInit) =>
    fetch(server.url + path, { ...init, headers: { ...init.headers, cookie } })
  try {
    const id = await uploadPackage(send, file)
    // Sent again until the server accepts it, so an answer that isn't ok only means another try.
    const confirm = () => send(`/api/imports/${id}/confirm`, { method: "POST", body: "{}" })
    await waitUntil(async () => (await confirm()).ok, "the look into the package")
  } catch {
    // The server has failed, or another device has continued the import.
  }
}

/** Lets an import go on that was running when the server crashed twice. */
export const continueImport = async (
  { url, store }: TestServer,
  { cookie }: TestAccount,
): Promise<void> => {
  // Selects only imports that failed because the server stopped. Those that failed for another
  // reason stay as they are.
  const stopped = store!.db.prepare<[string], string>(
    "SELECT id FROM import_jobs WHERE status = 'failed' AND error = ?",
  )
  // `all` reads the ids before the first request, so jobs that change their status meanwhile don't
  // alter the list.
  for (const id of stopped.pluck().all(serverStopped)) {
    await fetch(`${url}/api/imports/${id}/continue`, { method: "POST", headers: { cookie } })
  }
}
