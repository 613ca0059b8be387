/** Packages of notes from other applications, and importing them. */
import { buffer } from "node:stream/consumers"
import yauzl from "yauzl"
import { ZipFile } from "yazl"
import type { TestAccount } from "./testClient.ts"
import type { TestServer } from "./testServer.ts"
import { waitUntil } from "./waitUntil.ts"

type Files = Readonly<Record<string, string | Buffer>>

/**
 * The archive's stream ends only after end() has been called, and nothing can be added after that.
 * Text is packed as UTF-8, buffers as they are.
 */
export const zipOf = (files: Files): Promise<Buffer> => {
  const zip = new ZipFile()
  for (const [path, content] of Object.entries(files)) zip.addBuffer(Buffer.from(content), path)
  zip.end()
  return buffer(zip.outputStream)
}

/** The content of each file by its path. */
export const unzip = async (bytes: Buffer): Promise<Map<string, string>> => {
  const files = new Map<string, string>()
  const zip = await yauzl.fromBufferPromise(bytes)
  // Entries are read one after the other, each to its end before the next. The bytes are decoded
  // as UTF-8, so this suits text; other bytes would not survive unchanged.
  for await (const entry of zip.eachEntry()) {
    files.set(entry.fileName, String(await buffer(await zip.openReadStreamPromise(entry))))
  }
  return files
}

/** The folder of another application, packed like by the browser. */
export const folderOf = (source: string, files: Files): Promise<Buffer> =>
  zipOf({
    "plenk-os-folder.json": JSON.stringify({ format: "plenk-os-folder", source, name: "v" }),
    ...files,
  })

export interface ImportFile {
  readonly source: string
  readonly fileName: string
  readonly content: Buffer
}

/** Uploads all parts, so that the server reads the package. Returns the id of the import. */
export const uploadPackage = async (
  request: (path: string, init: RequestInit) => Promise<Response>,
  { source, fileName, content }: ImportFile,
): Promise<string> => {
  // Any answer outside 200 to 299 throws, so a failed part stops the upload before it is declared
  // complete.
  const ask = async (path: string, init: RequestInit): Promise<Response> => {
    const answer = await request(path, init)
    if (!answer.ok) throw new Error(`${path} answered ${answer.status}`)
    return answer
  }
  const post = async <Answer>(path: string, body: object): Promise<Answer> => {
    const headers = { "content-type": "application/json" }
    const init = { method: "POST", headers, body: JSON.stringify(body) }
    return (await (await ask(`/api/imports${path}`, init)).json()) as Answer
  }
  const file = { source, fileName, size: content.length }
  const { id, partSize } = await post<{ id: string; partSize: number }>("", file)
  const parts = []
  // With 25 bytes and a part size of 10, the parts start at 0, 10 and 20 and get the numbers 1, 2
  // and 3; the last has 5 bytes, as subarray stops at the end. Empty content sends no part at all.
  for (let at = 0; at < content.length; at += partSize) {
    const partNumber = at / partSize + 1
    const { urls } = await post<{ urls: Readonly<Record<number, string>> }>(`/${id}/parts`, {
      partNumbers: [partNumber],
    })
    const body = new Uint8Array(content.subarray(at, at + partSize))
    const answer = await ask(urls[partNumber]!, { method: "PUT", body })
    // The tags are handed back with their part numbers when the upload is completed, so they are
    // kept in order.
    parts.push({ partNumber, etag: answer.headers.get("etag") })
  }
  await post(`/${id}/complete`, { parts })
  return id
}

/** Begins an import and waits until the server asks for the user's consent. */
export const startImport = async (server: TestServer, account: TestAccount, file: ImportFile) => {
  // The account's cookie is put in last and wins over one in the given headers. These have to be a
  // plain object, as spreading a Headers object yields nothing. The addresses of the parts pass
  // through here too and so have to be paths on this server.
  const send = (path: string, init: RequestInit) =>
    fetch(server.url + path, { ...init, headers: { ...init.headers, cookie: account.cookie } })
  const id = await uploadPackage(send, file)
  // The status is read straight from the server's database. As long as there is no store or no
  // row, the wait goes on.
  const reach = (status: string) =>
    waitUntil(
      () => server.store?.readRow("import_jobs", id)?.status === status,
      `the import to be ${status}`,
      60_000,
    )
  await reach("ready")
  await send(`/api/imports/${id}/confirm`, { method: "POST", body: "{}" })
  // The import is confirmed but may still be running. The caller decides when to wait for its end
  // with isDone.
  return { isDone: () => reach("done") }
}
