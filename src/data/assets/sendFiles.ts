/** Sends the files that wait, for whoever can't go on without them. */
import { pause } from "#shared/lib/pause.ts"
import { assetUploadStore, pendingAssets } from "./uploadState.ts"

/** A file that failed is tried again within this time. */
const longestStandstillMs = 40_000

/** Never 0 before the server has answered for all. */
const countLeft = (): number => {
  const { uploads } = assetUploadStore.getState()
  return pendingAssets
    .read()
    .reduce((left, { id }) => left + 1 - 0.9 * (uploads.get(id)?.progress ?? 0), 0)
}

/** Resolves when all are sent, or when none gets on any more. `onProgress` hears numbers from 0 to 1. */
export const sendFiles = async (
  onProgress: (sent: number) => void,
  isWanted: () => boolean = () => true,
): Promise<void> => {
  const all = countLeft()
  let least = all
  let movedAt = Date.now()
  while (least > 0 && isWanted() && Date.now() < movedAt + longestStandstillMs) {
    await pause(100)
    const left = countLeft()
    if (left >= least) continue
    least = left
    movedAt = Date.now()
    if (isWanted()) onProgress(1 - left / all)
  }
}
