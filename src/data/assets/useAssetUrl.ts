import { useState } from "react"
import { imageMimeOf } from "#exchange/imageType.ts"
import type { BlockProps } from "#model/blocks/block.ts"
import { textOf } from "#shared/lib/textOf.ts"
import { readAsset, readLocalAsset } from "./assetFiles.ts"
import { openableType, withCharset } from "./openableType.ts"
import { useObjectUrl } from "./useObjectUrl.ts"

/** The browser shows a file by its type, and files on this device have none. */
const blobWithType = async (content: Blob, mime: string, fallbackMime: string): Promise<Blob> => {
  const type = openableType(mime || (await imageMimeOf(content)) || fallbackMime)
  return new Blob([content], { type: await withCharset(type, content) })
}

const readers = { device: readLocalAsset, anywhere: readAsset }

const useFileUrl = (
  id: string,
  mime: string,
  fallbackMime: string,
  from: keyof typeof readers,
  attempt: number,
) =>
  useObjectUrl(
    id && JSON.stringify([id, mime, fallbackMime, from, attempt]),
    async () => blobWithType(await readers[from](id), mime, fallbackMime),
    from === "anywhere" && attempt === 0,
  )

/** Takes the settings of a block; downloads the asset when it isn't on this device. */
export const useAssetUrl = (
  asset: BlockProps | null | undefined,
  fallbackMime = "",
): { readonly src: string; readonly error: boolean } => {
  const id = textOf(asset?.assetId)
  const { src, failed } = useFileUrl(id, textOf(asset?.mime), fallbackMime, "anywhere", 0)
  return { src, error: failed || !id }
}

interface AssetLoader {
  readonly src: string
  /** "remote": not on this device, and nobody has asked for it yet. */
  readonly status: "checking" | "ready" | "remote" | "loading" | "error"
  readonly requested: boolean
  readonly load: () => void
}

/** For large files: they are downloaded only when `load` is called. */
export const useAssetLoader = (id: string | undefined, mime = ""): AssetLoader => {
  const wantedId = id ?? ""
  const [request, setRequest] = useState({ id: "", count: 0 })
  const attempt = request.id === wantedId ? request.count : 0
  const requested = attempt > 0
  const from = requested ? "anywhere" : "device"
  const { src, failed } = useFileUrl(wantedId, mime, "", from, attempt)
  const statusNow = (): AssetLoader["status"] => {
    if (src) return "ready"
    if (!wantedId || (failed && requested)) return "error"
    if (failed) return "remote"
    return requested ? "loading" : "checking"
  }
  return {
    src,
    status: statusNow(),
    requested,
    load: () => {
      if (failed || !wantedId) setRequest({ id: wantedId, count: attempt + 1 })
    },
  }
}
