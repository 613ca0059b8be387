import { createStateStore } from "#model/store/stateStore.ts"
import { isRecord } from "#shared/lib/isRecord.ts"
import { storedJson } from "../prefs/localValues.ts"

/** A file that the server doesn't have yet. */
export interface PendingAsset {
  readonly id: string
  readonly mime: string
}

export const pendingAssetsKey = "plenk-os:pending-assets"

const restoreAssets = (value: unknown): PendingAsset[] =>
  Array.isArray(value)
    ? value.flatMap(entry =>
        isRecord(entry) && typeof entry.id === "string" && typeof entry.mime === "string"
          ? [{ id: entry.id, mime: entry.mime }]
          : [],
      )
    : []

const storedAssets = (key: string) => {
  const stored = storedJson(key, restoreAssets)
  /** The list while local storage can't take it; it is then lost with the page. */
  let unstored: readonly PendingAsset[] | null = null
  return {
    read: (): readonly PendingAsset[] => unstored ?? stored.read(),
    write: (assets: readonly PendingAsset[]): void => {
      unstored = stored.write([...assets]) ? null : assets
    },
  }
}

/** The files to upload, oldest first. All tabs share the queue. */
export const pendingAssets = storedAssets(pendingAssetsKey)

export const pendingAssetCount = (): number => pendingAssets.read().length

/**
 * Files that the server or a proxy has refused. They delay neither other uploads nor a sign-out,
 * but this device may have their only copy.
 */
export const refusedAssets = storedAssets("plenk-os:refused-assets")

export const refusedAssetCount = (): number => refusedAssets.read().length

export interface AssetUpload {
  readonly state: "waiting" | "uploading" | "failed"
  /** A number from 0 to 1. */
  readonly progress: number
  /** A proxy has refused the file as too large. */
  readonly isTooLarge?: boolean
}

/** The uploads that this page knows of, by asset id. Assets that aren't listed need no upload. */
export interface AssetUploadState {
  readonly uploads: ReadonlyMap<string, AssetUpload>
}

export const assetUploadStore = createStateStore<AssetUploadState>({ uploads: new Map() })

export const uploadCounts = ({
  uploads,
}: AssetUploadState): { readonly active: number; readonly failed: number } => {
  const failed = [...uploads.values()].filter(({ state }) => state === "failed").length
  return { active: uploads.size - failed, failed }
}

/** Null removes the entry of an asset that needs no upload any more. */
export const setAssetUpload = (id: string, upload: AssetUpload | null): void =>
  assetUploadStore.setState(({ uploads }) => {
    const next = new Map(uploads)
    if (upload) next.set(id, upload)
    else if (!next.delete(id)) return {}
    return { uploads: next }
  })
