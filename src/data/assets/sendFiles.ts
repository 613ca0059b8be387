/** Sends the waiting files for a caller that can't go on without them, such as a sign-out. */
import { pause } from "#shared/lib/pause.ts"
import { pendingAssets } from "./uploadList.ts"
import { assetUploadStore } from "./uploadState.ts"

/** If no file gets any further for this long, the rest is given up. */
const longestStandstillMs = 40_000

/**
 * How many files remain, with parts of a file as fractions. Above 0 until the server has
 * confirmed all of them.
 */
const countUnsent = (): number => {
  const { uploads } = assetUploadStore.getState()
  return pendingAssets().reduce(
    (remaining, { id }) => remaining + 1 - 0.9 * (uploads.get(id)?.progress ?? 0),
    0,
  )
}

/**
 * Resolves when all files are sent, or when none gets any further. `onProgress` gets numbers from 0
 * to 1.
 */
export const sendFiles = async (
  onProgress: (sent: number) => void,
  isWanted: () => boolean = () => true,
): Promise<void> => {
  const all = countUnsent()
  let least = all
  let movedAt = Date.now()
  while (least > 0 && isWanted() && Date.now() < movedAt + longestStandstillMs) {
    await pause(100)
    const remaining = countUnsent()
    if (remaining >= least) continue
    least = remaining
    movedAt = Date.now()
    if (isWanted()) onProgress(1 - remaining / all)
  }
}
