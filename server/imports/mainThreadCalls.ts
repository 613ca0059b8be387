/**
 * The functions of the server's main thread that an import's thread calls, since only the main thread
 * writes to the database.
 */
import { Readable } from "node:stream"
import type { ImportProgress } from "#exchange/importSources.ts"
import { assetsOf } from "../assets/assetStore.ts"
import { commitInSteps, commitTogether, type Steps } from "../fairness/groupCommit.ts"
import type { Store } from "../store/openStore.ts"
import { changeJob, type StoredJob } from "./importJobs.ts"
import type { LibraryChange, LibraryLine, LibraryObject, UnsentChange } from "./planLibrary.ts"
import {
  writeLibraryLines,
  writeLibraryObjects,
  writePlainRows,
  writeUnsent,
} from "./writeLibrary.ts"
import { type ImportBatch, writeNotesInSteps } from "./writeNotes.ts"

const pieceBytes = 1024 * 1024

/** Splits the bytes of a file. Other requests are answered between two pieces. */
function* inPieces(bytes: Uint8Array): Generator<Uint8Array> {
  for (let at = 0; at < bytes.length; at += pieceBytes) yield bytes.subarray(at, at + pieceBytes)
}

export interface ImportedAsset {
  /** The SHA-256 of the bytes. */
  readonly id: string
  readonly mime: string
  readonly bytes: Uint8Array
}

export const createMainThreadCalls = (store: Store, job: StoredJob, spaceId: string) => {
  const { id: jobId, userId } = job
  const target = { store, userId, jobId, spaceId }
  const assets = assetsOf(store)
  const write = <T>(steps: Steps<T>): Promise<T> => commitInSteps(store, userId, steps)
  const storeAsset = async ({ id, mime, bytes }: ImportedAsset): Promise<void> => {
    assets.expect(userId, id, { size: bytes.length, mime })
    await assets.receive(userId, id, Readable.from(inPieces(bytes)))
    if (!(await assets.complete(userId, id))) throw new Error("A file was not stored")
  }
  return {
    tell: (progress: ImportProgress) => changeJob(store, jobId, { progress }),
    hasAsset: (id: string) => assets.has(userId, id),
    storeAssets: async (files: readonly ImportedAsset[]) => {
      await Promise.all(files.map(storeAsset))
    },
    writeNotes: (batch: Omit<ImportBatch, "jobId" | "spaceId">) =>
      write(writeNotesInSteps(store, userId, { jobId, spaceId, ...batch })),
    writeLibraryObjects: (batch: readonly LibraryObject[]) =>
      write(writeLibraryObjects(target, batch)),
    writeLibraryLines: (batch: readonly LibraryLine[]) => write(writeLibraryLines(target, batch)),
    writeUnsent: (batch: readonly UnsentChange[]) => write(writeUnsent(target, batch)),
    writePlainRows: (batch: readonly LibraryChange[]) =>
      commitTogether(store, userId, () => writePlainRows(target, batch)),
  }
}

export type MainThreadCalls = ReturnType<typeof createMainThreadCalls>

/** Calls one of these functions from the import's thread. Only one call may run at a time. */
export type Ask = <Name extends keyof MainThreadCalls>(
  name: Name,
  value: Parameters<MainThreadCalls[Name]>[0],
) => Promise<Awaited<ReturnType<MainThreadCalls[Name]>>>
