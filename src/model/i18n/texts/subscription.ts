/*
 * Holds the single label that leads to the account settings.
 */
import type { TextTable } from "../textRow.ts"

/**
 * The label names where it leads and mentions no plan or payment, so it suits any account.
 */
export const subscriptionTexts = {
  "subscription.accountSettings": ["账号设置", "帳號設定", "Account settings"],
} as const satisfies TextTable
