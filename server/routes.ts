import { accountRoutes } from "./accounts/accountRoutes.ts"
import { articleRoutes } from "./articleRoutes.ts"
import { assetRoutes } from "./assets/assetRoutes.ts"
import { exportRoutes } from "./exports/exportRoutes.ts"
import { guideRoutes } from "./guides/guideRoutes.ts"
import { historyRoutes } from "./history/historyRoutes.ts"
import type { Route } from "./http/exchange.ts"
import { importRoutes } from "./imports/importRoutes.ts"
import { readRoutes } from "./read/readRoutes.ts"
import { syncRoutes } from "./sync/syncRoutes.ts"
import { uploadRoutes } from "./upload/uploadRoutes.ts"

/**
 * Everything that the server answers, beside the application's files. A new area brings a table
 * of its own, in a folder beside these, and its line here.
 */
export const routes: readonly Route[] = [
  ...accountRoutes,
  ...syncRoutes,
  ...assetRoutes,
  ...articleRoutes,
  ...readRoutes,
  ...historyRoutes,
  ...exportRoutes,
  ...importRoutes,
  ...guideRoutes,
  ...uploadRoutes,
]
