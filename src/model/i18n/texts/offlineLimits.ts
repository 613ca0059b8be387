/*
 * Explains two limits of working offline: a sign-in left unconfirmed for too long and a note not
 * yet downloaded. The 30 days are written into the three columns, so a new limit means editing
 * them.
 */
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
  "offlineLimits.uncachedMark": [
    "这台设备上还没有这篇笔记，联网后才能打开",
    "這台裝置上還沒有這篇筆記，連線後才能開啟",
    "Not on this device yet; opens once you are online",
  ],
  "offlineLimits.uncachedNotice": [
    "这篇笔记还没有下载到这台设备，连上网络后会显示。",
    "這篇筆記還沒有下載到這台裝置，連上網路後會顯示。",
    "This note has not reached this device yet. It appears as soon as you are online.",
  ],
} as const satisfies TextTable
