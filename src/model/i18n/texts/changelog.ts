import type { TextTable } from "../textRow.ts"

export const changelogTexts = {
  "changelog.title": ["更新日志", "更新日誌", "Changelog"],
} as const satisfies TextTable
