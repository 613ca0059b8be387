import { fileSizeLimit } from "#exchange/serverTerms.ts"
import { isAssetId } from "#model/links/mediaFiles.ts"
import { isRecord } from "#shared/lib/isRecord.ts"
import { ownerOf } from "../fairness/owners.ts"
import { answerInTurn } from "../fairness/turns.ts"
import type { Route, SignedInExchange } from "../http/exchange.ts"
import { readJson } from "../http/readBody.ts"
import { failure, json, type Reply } from "../http/reply.ts"
import { sendFile } from "../http/sendFile.ts"
import { AssetTooLarge, assetsOf } from "./assetStore.ts"

const readFields = async ({ request }: SignedInExchange) => {
  const body = await readJson(request)
  if (!isRecord(body) || !isAssetId(body.sha256)) throw failure(400, "invalid_asset")
  return { ...body, id: body.sha256 } as { id: string; size?: unknown; mime?: unknown }
}

/** Refuses all other texts, which must never be used as a path in the file system. */
const assetId = ({ params }: SignedInExchange): string => {
  if (!isAssetId(params.id)) throw failure(404, "not_found")
  return params.id
}

const mimePattern = /^[\w!#$&^.+-]{1,100}\/[\w!#$&^.+-]{1,100}(?:;[\x20-\x7e]{0,100})?$/

const contentPath = (id: string) => `/api/assets/${id}/content`

const presign = async (exchange: SignedInExchange): Promise<Reply> => {
  const { store, account } = exchange
  const { id, size, mime } = await readFields(exchange)
  if (!Number.isSafeInteger(size) || Number(size) <= 0) throw failure(400, "invalid_size")
  if (Number(size) > fileSizeLimit) throw failure(413, "too_large")
  if (typeof mime !== "string" || !mimePattern.test(mime)) throw failure(415, "invalid_type")
  const assets = assetsOf(store)
  const exists = await assets.has(account.id, id)
  if (!exists) await assets.expect(account.id, id, { size: Number(size), mime })
  const headers = { "Content-Type": "application/octet-stream" }
  return json({ exists, url: contentPath(id), headers })
}

/** Answers which of these files the server lacks. */
const listMissing = async ({ request, store, account }: SignedInExchange): Promise<Reply> => {
  const body = await readJson(request)
  const ids = isRecord(body) && Array.isArray(body.ids) ? body.ids : []
  if (!ids.every(isAssetId)) throw failure(400, "invalid_asset")
  return answerInTurn(ownerOf(store, account.id), "missing files", async takeBreak => {
    const missing: string[] = []
    for (const id of new Set<string>(ids)) {
      await takeBreak()
      if (!(await assetsOf(store).has(account.id, id))) missing.push(id)
    }
    return json({ missing })
  })
}

const gone = new Set<unknown>(["ECONNRESET", "ERR_STREAM_PREMATURE_CLOSE"])

const receive = async (exchange: SignedInExchange): Promise<Reply> => {
  const { request, store, account } = exchange
  const id = assetId(exchange)
  if (!assetsOf(store).isExpected(account.id, id)) throw failure(404, "not_announced")
  if (Number(request.headers["content-length"]) > fileSizeLimit) throw failure(413, "too_large")
  try {
    await assetsOf(store).receive(account.id, id, request)
  } catch (error) {
    if (error instanceof AssetTooLarge) throw failure(413, "too_large")
    // The client has closed the connection and won't read the answer. Other errors are faults here.
    if (gone.has((error as NodeJS.ErrnoException).code)) throw failure(400, "interrupted")
    throw error
  }
  return { status: 204 }
}

/**
 * An uploaded file can be a web page. These headers make browsers save it instead of showing it, and keep
 * its scripts from running with the application's rights.
 */
const contentHeaders = {
  "Content-Type": "application/octet-stream",
  "Content-Disposition": "attachment",
  "Content-Security-Policy": "sandbox; default-src 'none'; frame-ancestors 'none'",
  "Cross-Origin-Resource-Policy": "same-origin",
  "X-Content-Type-Options": "nosniff",
  // The application keeps its own copy, which it deletes when the user signs out.
  "Cache-Control": "no-store",
}

const sendContent = async (exchange: SignedInExchange): Promise<undefined> => {
  const { store, account } = exchange
  const asset = await assetsOf(store).find(account.id, assetId(exchange))
  if (!asset) throw failure(404, "not_found")
  return sendFile(exchange, asset, contentHeaders)
}

/** The id is the digest of a file. The asset store finds it only if it belongs to the account. */
const digest = { id: null }

export const assetRoutes: readonly Route[] = [
  { method: "POST", path: "/api/assets/presign", handle: presign },
  { method: "POST", path: "/api/assets/missing", handle: listMissing },
  { method: "PUT", path: "/api/assets/:id/content", names: digest, handle: receive },
  {
    method: "POST",
    path: "/api/assets/complete",
    handle: async exchange => {
      const { id } = await readFields(exchange)
      const isComplete = await assetsOf(exchange.store).complete(exchange.account.id, id)
      if (!isComplete) throw failure(400, "incomplete")
      return json({})
    },
  },
  {
    method: "GET",
    path: "/api/assets/:id",
    names: digest,
    handle: async exchange => {
      const id = assetId(exchange)
      const asset = await assetsOf(exchange.store).find(exchange.account.id, id)
      if (!asset) throw failure(404, "not_found")
      return json({ url: contentPath(id), mime: asset.mime })
    },
  },
  { method: "GET", path: "/api/assets/:id/content", names: digest, handle: sendContent },
]
