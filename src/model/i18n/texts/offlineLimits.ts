import type { TextTable } from "../textRow.ts"

export const offlineLimitsTexts = {
  "offlineLimits.trustExpiredTitle": [
    "需要联网确认一次账号",
    "需要連線確認一次帳號",
    "Connect once to confirm your account",
  ],
  "offlineLimits.trustExpiredHint": [
    "这台设备已经超过 30 天没有确认过登录。笔记都还在，连上网络就能打开。",
    "這台裝置已經超過 30 天沒有確認過登入。筆記都還在，連上網路就能開啟。",
    "This device has not confirmed your sign-in for over 30 days. Your notes are still here and open as soon as you are online.",
  ],
} as const satisfies TextTable
