/**
 * A server can also lose files, when its disk was damaged or an older copy was restored. After each start of
 * the server, devices ask which of their files it lacks, including files that they have only viewed.
 */
import type { CrudEntry } from "@powersync/common"
import { isRecord } from "#shared/lib/isRecord.ts"
import { apiFetch } from "../api/apiClient.ts"
import { storedText } from "../prefs/localValues.ts"
import { keepTrying } from "../sync/browserOnline.ts"
import { localAssetIds, readLocalAsset } from "./assetFiles.ts"
import { queueAssetUploads } from "./assetUploads.ts"

/** The last start of the server after which it had all files of this device. */
const settledStart = storedText("plenk-os:files-known-to")

/** For a device that may have lost its list of files to send. The next connection asks for them. */
export const forgetKnownFiles = settledStart.remove

const idsAtOnce = 1000

const askForMissing = async (ids: readonly string[]): Promise<string[]> => {
  const answer = await apiFetch("/api/assets/missing", {
    method: "POST",
    credentials: "same-origin",
    headers: { "content-type": "application/json" },
    body: JSON.stringify({ ids }),
  })
  const body: unknown = answer.ok ? await answer.json() : null
  if (!isRecord(body) || !Array.isArray(body.missing)) throw new Error(`missing ${answer.status}`)
  return body.missing.filter(id => ids.includes(id))
}

/**
 * The files that the server lacks. Fails if the server can't be reached, even when `ids` is empty.
 */
export const filesMissingThere = async (ids: readonly string[]): Promise<string[]> => {
  const missing: string[] = []
  let at = 0
  do {
    missing.push(...(await askForMissing(ids.slice(at, at + idsAtOnce))))
    at += idsAtOnce
  } while (at < ids.length)
  return missing
}

/** Queues all files of this device that the server lacks, including those that it once refused. */
export const queueLackingFiles = async (): Promise<void> =>
  queueAssetUploads(await filesMissingThere(await localAssetIds()))

const assetIds = /\b[0-9a-f]{64}\b/g

const isHere = (id: string): Promise<boolean> =>
  readLocalAsset(id).then(
    ({ size }) => size > 0,
    () => false,
  )

/**
 * Queues the files that uploaded changes name and the server lacks. The list of files may not have them: a
 * page can be closed while the database has no room for the list.
 */
export const queueNamedFiles = async (changes: readonly CrudEntry[]): Promise<void> => {
  const named = changes.flatMap(({ opData }) => String(opData?.props ?? "").match(assetIds) ?? [])
  const here: string[] = []
  for (const id of new Set(named)) if (await isHere(id)) here.push(id)
  if (here.length) await queueAssetUploads(await filesMissingThere(here).catch(() => here))
}

let stop = () => {}
let askedStart: string | null = null

/** Behind the starts stands how far the server has counted, which each upload changes. */
const countedVersion = /-\d+-[\da-f]{32}(?=\.|$)/

/** `serverStart` names the server's last starts, as it tells them to devices. */
export const returnLostFiles = (serverStart: unknown): void => {
  if (typeof serverStart !== "string") return
  const start = serverStart.replace(countedVersion, "")
  if (start === askedStart || start === settledStart.read()) return
  askedStart = start
  stop()
  stop = keepTrying(async () => {
    await queueLackingFiles()
    settledStart.write(start)
  })
}
