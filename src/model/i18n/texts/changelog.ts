/*
 * Supplies the labels of a changelog: its heading, three types of change and the platforms a
 * change applies to.
 */
import type { TextTable } from "../textRow.ts"

/**
 * Platform names such as Mac and iOS are written out three times because a row carries one entry
 * per language, even where nothing is translated. The type labels are single words, so a longer
 * translation takes more room than its neighbours.
 */
export const changelogTexts = {
  "changelog.title": ["更新日志", "更新日誌", "Changelog"],
  "changelog.intro": ["每个版本带来了什么。", "每個版本帶來了什麼。", "What each version brought."],
  "changelog.type.add": ["新增", "新增", "New"],
  "changelog.type.improve": ["改进", "改進", "Better"],
  "changelog.type.fix": ["修复", "修正", "Fixed"],
  "changelog.platform.all": ["所有平台", "所有平台", "All platforms"],
  "changelog.platform.web": ["网页", "網頁", "Web"],
  "changelog.platform.mac": ["Mac", "Mac", "Mac"],
  "changelog.platform.windows": ["Windows", "Windows", "Windows"],
  "changelog.platform.ios": ["iOS", "iOS", "iOS"],
  "changelog.platform.android": ["Android", "Android", "Android"],
} as const satisfies TextTable
