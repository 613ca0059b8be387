/** Sends the device's changes to the server, and takes in what it answers. */
import type {
  CommonPowerSyncDatabase,
  PowerSyncBackendConnector,
  PowerSyncCredentials,
} from "@powersync/common"
import { isSessionExpired, markSessionExpired } from "../account/session.ts"
import { apiFetch } from "../api/apiClient.ts"
import { isClientOutdated } from "../api/clientVersion.ts"
import { returnLostFiles } from "../assets/lostFiles.ts"
import { moveWordsFromTakenLines } from "../store/ownLines.ts"
import { keepLastCopies, lastOpToTell, sendLostRows } from "./restoredServer.ts"
import { chooseTogether, isTaken, sendUploads } from "./sendUploads.ts"
import { syncDatabase } from "./syncDatabase.ts"
import { uploadHeld } from "./uploadBackoff.ts"
import { readWaitingUploads, settleUploads } from "./waitingUploads.ts"

const refuseWhenUseless = () => {
  if (isClientOutdated()) throw new Error("client outdated")
  if (isSessionExpired()) throw new Error("session expired")
}

/**
 * The page may only connect to the origin that it came from, which a proxy may not have told the
 * server.
 */
const fromHere = (endpoint: string): string => {
  const { location } = globalThis
  return location?.origin.startsWith("http")
    ? location.origin + new URL(endpoint, location.origin).pathname
    : endpoint
}

const requestCredentials = async (): Promise<PowerSyncCredentials> => {
  refuseWhenUseless()
  const response = await apiFetch(
    `/api/auth/powersync/token?lastOp=${await lastOpToTell(syncDatabase)}`,
    { credentials: "same-origin" },
    { onUnauthorized: () => markSessionExpired("credentials") },
  )
  if (!response.ok) throw new Error(`auth/powersync/token ${response.status}`)
  const answer = (await response.json()) as PowerSyncCredentials & { serverStart?: unknown }
  await sendLostRows(syncDatabase, answer)
  returnLostFiles(answer.serverStart)
  return { endpoint: fromHere(answer.endpoint), token: answer.token }
}

/** Credentials expire, and the sync client may ask those of another tab first. */
const aheadForMs = 10_000

/** Gives the sync client its credentials, and uploads its queue. */
export class SyncConnector implements PowerSyncBackendConnector {
  private ahead: Promise<PowerSyncCredentials> | null = null

  /**
   * Asks for credentials before the sync client needs them, since the server answers faster than
   * the client gets to that point.
   */
  requestAhead(): void {
    this.ahead = requestCredentials()
    const forget = () => {
      this.ahead = null
    }
    this.ahead.catch(forget)
    setTimeout(forget, aheadForMs)
  }

  fetchCredentials(): Promise<PowerSyncCredentials> {
    const { ahead } = this
    this.ahead = null
    return ahead ?? requestCredentials()
  }

  /** Uploads the queue in order, and stops at the first transaction that fails. */
  async uploadData(database: CommonPowerSyncDatabase): Promise<void> {
    refuseWhenUseless()
    if (uploadHeld()) throw new Error("upload backing off")
    for (;;) {
      const uploads = chooseTogether(await readWaitingUploads(database))
      if (uploads.length === 0) return
      const changes = uploads.flatMap(({ transaction }) => transaction.crud)
      if (await keepLastCopies(database, changes)) continue
      const answers = await sendUploads(database, uploads)
      const applied = answers.filter(answer => !isTaken(answer))
      await settleUploads(database, uploads, applied)
      await moveWordsFromTakenLines(database, answers.at(-1))
    }
  }
}
