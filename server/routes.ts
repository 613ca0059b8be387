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
 * All requests that the server answers, except for the application's files. A new area has its own table
 * of routes in a folder beside these.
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
