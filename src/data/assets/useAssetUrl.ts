import { useEffect, useState } from "react"
import { imageMimeOf } from "#exchange/imageType.ts"
import type { BlockProps } from "#model/blocks/block.ts"
import { svgMime } from "#model/kinds/svgImages.ts"
import { textOf } from "#shared/lib/textOf.ts"
import { keepTrying } from "../sync/browserOnline.ts"
import { readAsset, readLocalAsset } from "./assetFiles.ts"

/** Types that a browser shows without running scripts. XML may contain scripts, hence no "+xml". */
const harmless = /^(?:application\/pdf|text\/plain|(?:image|audio|video)\/[a-z\d.-]+)$/

/**
 * The type under which a file is opened. A row from the server can claim any type, and a web page
 * would run with all rights of the user.
 */
export const openableType = (mime: string): string => {
  const type = mime.split(";", 1)[0]!.trim().toLowerCase()
  return harmless.test(type) ? type : "application/octet-stream"
}

const sampleBytes = 65_536

/**
 * Adds UTF-8 to the type of a text. Without it browsers assume Western European, and show Chinese
 * as garbage.
 */
export const withCharset = async (type: string, content: Blob): Promise<string> => {
  if (type !== "text/plain") return type
  try {
    const start = await content.slice(0, sampleBytes).arrayBuffer()
    // `stream`, because the sample may end in the middle of a character.
    new TextDecoder("utf-8", { fatal: true }).decode(start, { stream: true })
    return `${type};charset=utf-8`
  } catch {
    return type
  }
}

interface ObjectUrl {
  readonly src: string
  readonly failed: boolean
}

/**
 * An address for a content, valid while the view is shown. The key names the content that `read`
 * reads, or its address; an empty key means none.
 */
export const useObjectUrl = (
  key: string,
  read: () => Promise<Blob | string>,
  triesAgain = true,
): ObjectUrl => {
  const [result, setResult] = useState({ key: "", src: "", failed: false })
  useEffect(() => {
    if (!key) return
    let src = ""
    let isWanted = true
    const show = async () => {
      try {
        const content = await read()
        if (!isWanted) return
        src = typeof content === "string" ? content : URL.createObjectURL(content)
        setResult({ key, src, failed: false })
      } catch (error) {
        if (isWanted) setResult({ key, src: "", failed: true })
        // The device that has the file may still be uploading it.
        if (triesAgain) throw error
      }
    }
    const giveUp = keepTrying(show)
    return () => {
      isWanted = false
      giveUp()
      if (src.startsWith("blob:")) URL.revokeObjectURL(src)
    }
  }, [key])
  // The address of an earlier key must never be shown for this one.
  return result.key === key ? result : { src: "", failed: false }
}

/**
 * A vector graphic can hold scripts. They run in no picture, but they would if somebody opened the picture
 * in a tab of its own. At such an address they have no rights there.
 */
const dataAddress = (content: Blob): Promise<string> =>
  new Promise((resolve, reject) => {
    const reader = new FileReader()
    reader.onload = () => resolve(String(reader.result))
    reader.onerror = () => reject(reader.error)
    reader.readAsDataURL(new Blob([content], { type: svgMime }))
  })

/** Adds a type, since files on this device have none and the browser needs one to show them. */
const withType = async (content: Blob, mime: string, fallbackMime: string) => {
  const isPicture = fallbackMime.startsWith("image/")
  if (isPicture && (await imageMimeOf(content)) === svgMime) return dataAddress(content)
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
    async () => withType(await readers[from](id), mime, fallbackMime),
    from === "anywhere" && attempt === 0,
  )

/** `asset` are the props of a block. The file is downloaded when it isn't on this device. */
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
  /** "remote": the file isn't on this device, and `load` hasn't been called yet. */
  readonly status: "checking" | "ready" | "remote" | "loading" | "error"
  readonly requested: boolean
  readonly load: () => void
}

/** For large files, which are downloaded only when `load` is called. */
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
