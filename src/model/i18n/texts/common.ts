/*
 * Collects short labels that are not tied to one feature, such as closing, retrying, loading and
 * copying.
 */
import type { TextTable } from "../textRow.ts"

/**
 * A rewording here has to suit any place that uses the key, so keep these texts general.
 */
export const commonTexts = {
  "common.close": ["关闭", "關閉", "Close"],
  "common.retry": ["重试", "重試", "Retry"],
  "common.notifications": ["通知", "通知", "Notifications"],
  "common.copyFailed": ["复制失败", "複製失敗", "Couldn’t copy"],
  "common.loading": ["正在加载…", "正在載入…", "Loading…"],
  "common.copied": ["已复制", "已複製", "Copied"],
} as const satisfies TextTable
