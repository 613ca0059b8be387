/*
 * Shows one line of status for the files of a block, chosen from the entries that the upload queue
 * keeps in a shared store. An entry that disappears from the store, as after a finished upload,
 * makes the line vanish. A failure adds a button that starts another try.
 */
import { LoaderCircle } from "lucide-react"
import { translate } from "#model/i18n/translate.ts"
import { useLanguage } from "#model/i18n/useLanguage.ts"
import { useStateStore } from "#model/store/useOutlineStore.ts"
import { retryFailedUploads } from "./assetUploads.ts"
import { type AssetUpload, type AssetUploadState, assetUploadStore } from "./uploadState.ts"

/** The most urgent of their uploads. */
const uploadToShow = (
  ids: readonly string[],
  { uploads }: AssetUploadState,
): AssetUpload | null => {
  // Ids without an entry in the store drop out here, so an empty list or finished uploads lead to
  // null.
  const found = ids.flatMap(id => uploads.get(id) ?? [])
  const inState = (state: AssetUpload["state"]) => found.find(upload => upload.state === state)
  // A failure comes first because it alone needs the user: with one file failed and another
  // uploading, the retry button shows.
  return inState("failed") ?? inState("uploading") ?? found[0] ?? null
}

const onPicture = "h-6 rounded-md bg-popover px-2 shadow-sm ring-1 ring-border"

/** Shows whether the files of a block have reached the server; nothing once they have. */
export const AssetUploadStatus = ({
  ids,
  placeOnPicture = "",
}: {
  readonly ids: readonly string[]
  /** A class that places the status on top of a picture; without one it is a line of text. */
  readonly placeOnPicture?: string
}) => {
  useLanguage()
  const upload = useStateStore(assetUploadStore, state => uploadToShow(ids, state))
  if (!upload) return null
  const { state, progress } = upload
  const failed = state === "failed"
  // Only a 413 to the sending of the bytes sets `isTooLarge`; other refusals get the general text.
  const failureText = upload.isTooLarge ? "assetUpload.tooLarge" : "assetUpload.failed"
  // A progress of 0.426 reads as 43 percent. The button retries the failed uploads of all blocks,
  // not just `ids`.
  return (
    <span
      role="status"
      data-asset-upload={state}
      className={`inline-flex select-none items-center gap-1.5 text-xs tabular-nums ${
        failed ? "text-destructive" : "text-muted-foreground"
      } ${placeOnPicture && `${onPicture} ${placeOnPicture}`}`}
    >
      {state === "uploading" && <LoaderCircle aria-hidden className="size-3 animate-spin" />}
      {state === "uploading"
        ? translate("assetUpload.uploading", { percent: Math.round(progress * 100) })
        : translate(failed ? failureText : "assetUpload.waiting")}
      {failed && (
        <button
          type="button"
          onClick={retryFailedUploads}
          className="rounded-sm font-medium text-foreground underline underline-offset-2"
        >
          {translate("assetUpload.retry")}
        </button>
      )}
    </span>
  )
}
