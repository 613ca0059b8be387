/*
 * Lets a signed-in account start an export and fetch the finished package over HTTP. The POST
 * answers 202 before the package is built, and a refusal becomes a 409. A download takes two
 * requests: the first answers with a URL, and the second sends the file from there. Both check the
 * package, since it can expire in between.
 */
import { stat } from "node:fs/promises"
import { isDayString } from "#model/dates/dayMath.ts"
import type { Route, SignedInExchange } from "../http/exchange.ts"
import { failure, json } from "../http/reply.ts"
import { sendFile } from "../http/sendFile.ts"
import { finishedPackage, startExport } from "./exportJobs.ts"

/** The router has checked that the export belongs to the account. */
const requirePackage = ({ store, params }: SignedInExchange): string => {
  const path = finishedPackage(store, store.readRow("export_jobs", params.id!)!)
  if (path === null) throw failure(410, "expired")
  return path
}

/**
 * Text that isn't a day counts as no day, so it gets neither into the URL nor into the header with
 * the file name.
 */
const namedDay = ({ url }: SignedInExchange): string | null => {
  const day = url.searchParams.get("day")
  return isDayString(day) ? day : null
}

const sendPackage = async (exchange: SignedInExchange): Promise<undefined> => {
  const { store, params } = exchange
  const path = requirePackage(exchange)
  // The row can still say "done" when the file is gone, so a failed stat also ends in a 410.
  const size = (await stat(path).catch(() => null))?.size
  if (size === undefined) throw failure(410, "expired")
  const createdAt = String(store.readRow("export_jobs", params.id!)?.created_at)
  // Without a day from the device, the UTC date of created_at is used.
  const day = namedDay(exchange) ?? createdAt.slice(0, 10)
  return sendFile(
    exchange,
    { path, size },
    {
      "Content-Type": "application/zip",
      "Content-Disposition": `attachment; filename="morvi-os-${day}.zip"`,
      "Cache-Control": "private, no-store",
    },
  )
}

const job = { id: "export_jobs" } as const

export const exportRoutes: readonly Route[] = [
  {
    method: "POST",
    path: "/api/exports",
    handle: ({ store, account, url }) => {
      const refusal = startExport(store, account.id, url.searchParams.has("incomplete"))
      if (refusal) throw failure(409, refusal)
      return json({}, 202)
    },
  },
  {
    method: "GET",
    path: "/api/exports/:id/download",
    names: job,
    handle: exchange => {
      requirePackage(exchange)
      const day = namedDay(exchange)
      const query = day ? `?day=${day}` : ""
      return json({ url: `/api/exports/${exchange.params.id}/package${query}` })
    },
  },
  { method: "GET", path: "/api/exports/:id/package", names: job, handle: sendPackage },
]
