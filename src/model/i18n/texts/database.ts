import type { TextTable } from "../textRow.ts"

export const databaseTexts = {
  "database.name": ["数据库", "資料庫", "Database"],
} as const satisfies TextTable
