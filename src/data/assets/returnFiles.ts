/**
 * A server can lose files: its disk was damaged, or it was restored from an older copy. After each of its
 * starts the devices ask which of theirs it lacks, also of those that they have only looked at.
 */
import { isRecord } from "#shared/lib/isRecord.ts"
import { apiFetch } from "../api/apiClient.ts"
import { storedText } from "../prefs/localValues.ts"
import { localAssetIds } from "./assetFiles.ts"
import { queueAssetUploads } from "./assetUploads.ts"
import { keepTrying } from "./keepTrying.ts"

/** The start of the server that knows all files of this device. */
const settledStart = storedText("plenk-os:files-known-to")

const idsAtOnce = 1000

const missingOf = async (ids: readonly string[]): Promise<string[]> => {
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

let stop = () => {}
let askedStart: string | null = null

/** `start` names the start of the server. */
export const returnLostFiles = (start: unknown): void => {
  if (typeof start !== "string" || start === askedStart || start === settledStart.read()) return
  askedStart = start
  stop()
  stop = keepTrying(async () => {
    const ids = await localAssetIds()
    for (let at = 0; at < ids.length; at += idsAtOnce) {
      queueAssetUploads(await missingOf(ids.slice(at, at + idsAtOnce)))
    }
    settledStart.write(start)
  })
}
