/** The uploads of files as this page shows them. */
import { createStateStore } from "#model/store/stateStore.ts"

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
