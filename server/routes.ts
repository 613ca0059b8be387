import { assetRoutes } from "./assets/assetRoutes.ts"
import { accountRoutes } from "./http/accountRoutes.ts"
import { failure, json } from "./http/exchange.ts"
import { readJson } from "./http/readBody.ts"
import type { Route } from "./http/router.ts"
import { readRoutes } from "./read/readRoutes.ts"
import { syncRoutes } from "./sync/syncRoutes.ts"
import { handleUpload } from "./upload/handleUpload.ts"
import { MalformedUpload } from "./upload/uploadProtocol.ts"

/** A refused upload would block all later ones of its device, so the limit is far away. */
const maxUploadBytes = 512 * 1024 * 1024

const uploadRoute: Route = {
  method: "POST",
  path: "/api/sync/upload",
  handle: async ({ request, store, account }) => {
    const body = await readJson(request, maxUploadBytes)
    try {
      return json(handleUpload(store, account, body))
    } catch (error) {
      if (error instanceof MalformedUpload) throw failure(400, error.message)
      throw error
    }
  },
}

/**
 * Everything that the server answers, beside the application's files. A new area brings a table
 * of its own, in a folder beside these, and its line here.
 */
export const routes: readonly Route[] = [
  ...accountRoutes,
  ...syncRoutes,
  ...assetRoutes,
  ...readRoutes,
  uploadRoute,
]
