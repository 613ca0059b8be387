/**
 * The functions of the server that an import's process calls, since only the server writes to the database.
 */
import type { ImportProgress } from "#exchange/importSources.ts"
import { assetsOf, type WrittenAsset } from "../assets/assetStore.ts"
import { commitTogether, commitWithRoom, type Steps } from "../fairness/groupCommit.ts"
import type { Store } from "../store/openStore.ts"
import { changeJob, type StoredJob } from "./importJobs.ts"
import { keepImages } from "./keptImages.ts"
import type { LibraryChange, LibraryLine, LibraryObject, UnsentChange } from "./planLibrary.ts"
import {
  writeLibraryLines,
  writeLibraryObjects,
  writePlainRows,
  writeUnsent,
} from "./writeLibrary.ts"
import { type ImportBatch, writeNotes } from "./writeNotes.ts"

/**
 * Each function takes at most one value, because `runImport.ts` looks it up by the name in an
 * `ask` message, passes on that message's `value` and sends the awaited result back as the
 * `answer`.
 */
export const createServerCalls = (store: Store, job: StoredJob, spaceId: string) => {
  const { id: jobId, userId } = job
  // These ids come from the server's own job and not from the messages, so a batch of library rows
  // carries only the rows. `writeUnsent` also uses `jobId` as the client id of its upload.
  const target = { store, userId, jobId, spaceId }
  const assets = assetsOf(store)
  // Takes a function, so no step of the generator runs before `commitWithRoom` begins it.
  const write = <T>(begin: () => Steps<T>): Promise<T> => commitWithRoom(store, userId, begin)
  return {
    tell: (progress: ImportProgress) => changeJob(store, jobId, { progress }),
    listAssets: async () => (await assets.list(userId)).map(({ id }) => id),
    storeAssets: (files: readonly WrittenAsset[]) => assets.add(userId, files),
    keepImages: (images: Parameters<typeof keepImages>[3]) =>
      commitTogether(store, userId, () => keepImages(store, spaceId, job, images)),
    writeNotes: (batch: Omit<ImportBatch, "jobId" | "spaceId">) =>
      write(() => writeNotes(store, userId, { jobId, spaceId, ...batch })),
    // Answers with the ids of new objects only; those merged into a live object are left out.
    writeLibraryObjects: (batch: readonly LibraryObject[]) =>
      write(() => writeLibraryObjects(target, batch)),
    writeLibraryLines: (batch: readonly LibraryLine[]) =>
      write(() => writeLibraryLines(target, batch)),
    writeUnsent: (batch: readonly UnsentChange[]) => write(() => writeUnsent(target, batch)),
    // Without a `yield` the rows are written in one step, inside the transaction that
    // `writePlainRows` opens itself.
    writePlainRows: (batch: readonly LibraryChange[]) =>
      // biome-ignore lint/correctness/useYield: one step.
      write(function* () {
        return writePlainRows(target, batch)
      }),
  }
}

/**
 * Derived from the object above, so a function added there can be asked for by name at once.
 */
export type ServerCalls = ReturnType<typeof createServerCalls>

/** Calls one of these functions from the import's process. The calls run one after another. */
export type Ask = <Name extends keyof ServerCalls>(
  name: Name,
  value: Parameters<ServerCalls[Name]>[0],
) => Promise<Awaited<ReturnType<ServerCalls[Name]>>>
