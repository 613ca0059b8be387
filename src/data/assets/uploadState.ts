import { createStateStore } from "#model/store/stateStore.ts"
import { isRecord } from "#shared/lib/isRecord.ts"
import { storedJson } from "../prefs/localValues.ts"

/** A file that the server doesn't have yet; its bytes lie on this device. */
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
  /** Set while local storage takes no more: then the list lives as long as the page. */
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
 * Files that the server or a proxy refused. They hold up neither the others nor a sign-out, but there is
 * no copy of them anywhere else.
 */
export const refusedAssets = storedAssets("plenk-os:refused-assets")

export const refusedAssetCount = (): number => refusedAssets.read().length

export interface AssetUpload {
  readonly state: "waiting" | "uploading" | "failed"
  /** From 0 to 1. */
  readonly progress: number
  /** It failed at a proxy before the server. */
  readonly isTooLarge?: boolean
}

/** The uploads that this page knows of, by asset id. An asset without an entry needs none. */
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

/** Null when the asset needs no upload any more. */
export const setAssetUpload = (id: string, upload: AssetUpload | null): void =>
  assetUploadStore.setState(({ uploads }) => {
    const next = new Map(uploads)
    if (upload) next.set(id, upload)
    else if (!next.delete(id)) return {}
    return { uploads: next }
  })
