/**
 * Starts an export of the whole library. The server exports what it has, so this device first sends
 * its waiting edits and files. If some can't be sent, the user decides whether to go on without
 * them.
 */

import { queueLackingFiles } from "#data/assets/lostFiles.ts"
import { sendFiles } from "#data/assets/sendFiles.ts"
import { pendingAssets } from "#data/assets/uploadList.ts"
import { assetUploadStore } from "#data/assets/uploadState.ts"
import { sendEdits } from "#data/saving/saveNow.ts"
import { queuedSql } from "#data/store/dataStore.ts"
import { AppError } from "#model/errors/appError.ts"
import { createStateStore } from "#model/store/stateStore.ts"
import { startLibraryExport } from "./exportJobs.ts"

/** What an export would lack now, since it can't be sent to the server. */
export interface UnsentParts {
  /** Whether the latest edits would be missing. */
  readonly edits: boolean
  readonly files: number
  /** The notes that contain the missing files. */
  readonly notes: readonly string[]
}

interface ExportStart {
  /** The progress of sending, from 0 to 1; null at other times. */
  readonly sent: number | null
  /** Set while the user is asked whether to go on without these. */
  readonly unsent: UnsentParts | null
}

const idle: ExportStart = { sent: null, unsent: null }

/** A store, since the export goes on when the settings are closed. */
export const exportStartStore = createStateStore<ExportStart>(idle)

const longestEditsMs = 60_000

const filesHere = (): readonly string[] => {
  const { uploads } = assetUploadStore.getState()
  const failed = [...uploads].flatMap(([id, { state }]) => (state === "failed" ? [id] : []))
  return [...new Set([...pendingAssets().map(({ id }) => id), ...failed])]
}

const findUnsent = async (edits: boolean): Promise<UnsentParts> => {
  const rows = await queuedSql.rows<{ note: string; file: string }>(
    `WITH files AS MATERIALIZED (SELECT value AS file FROM json_each(?))
    SELECT object_id AS note, file FROM files JOIN blocks ON instr(props, file)
    UNION SELECT id, file FROM files JOIN objects ON instr(properties, file)`,
    () => [JSON.stringify(filesHere())],
  )
  return {
    edits,
    files: new Set(rows.map(({ file }) => file)).size,
    notes: [...new Set(rows.map(({ note }) => note))],
  }
}

let begun = 0

export const beginExport = async (): Promise<void> => {
  const own = ++begun
  const isWanted = () => own === begun
  exportStartStore.setState({ sent: 0, unsent: null })
  try {
    await queueLackingFiles().catch(error => {
      // `fetch` throws a TypeError when the server can't be reached.
      throw new AppError(error instanceof TypeError ? "exports.offline" : "exports.unavailable")
    })
    const edits = !(await sendEdits(longestEditsMs))
    if (isWanted()) await sendFiles(sent => exportStartStore.setState({ sent }), isWanted)
    if (!isWanted()) return
    const unsent = await findUnsent(edits)
    if (!isWanted()) return
    if (unsent.edits || unsent.files > 0) exportStartStore.setState({ sent: null, unsent })
    else await startLibraryExport()
  } finally {
    if (isWanted() && !exportStartStore.getState().unsent) cancelExport()
  }
}

/** Only possible until the server has begun the export. */
export const cancelExport = (): void => {
  begun++
  exportStartStore.setState(idle)
}

export const exportWithoutUnsent = async (): Promise<void> => {
  cancelExport()
  await startLibraryExport(true)
}
