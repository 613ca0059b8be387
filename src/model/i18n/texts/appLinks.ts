import type { TextTable } from "../textRow.ts"

export const appLinksTexts = {
  "appLinks.appLinkCopied": ["已复制应用链接", "已複製應用程式連結", "App link copied"],
  "appLinks.copyLink": ["复制链接", "複製連結", "Copy link"],
  "appLinks.copyLinkContext": ["当前笔记", "目前的筆記", "The note in view"],
} as const satisfies TextTable
