/*
 * Holds the messages around guides: the entry for new features, the state of steps, and the
 * notices while a guide is prepared, ready, finished or fails to open. Rows run Simplified
 * Chinese, Traditional Chinese, English.
 */
import type { TextTable } from "../textRow.ts"

/**
 * `guides.whatsNewUnseen` wraps a label that is already translated: "What’s new" becomes "What’s
 * new, not seen yet". Quotation marks belong to the row, 「」 in Traditional Chinese and “” in the
 * others, so `{{name}}` is passed without any.
 */
export const guidesTexts = {
  "guides.whatsNew": ["新功能", "新功能", "What’s new"],
  "guides.whatsNewUnseen": ["{{label}}（未读）", "{{label}}（未讀）", "{{label}}, not seen yet"],
  "guides.completed": ["“{{name}}”全部完成", "「{{name}}」全部完成", "You’ve completed “{{name}}”"],
  "guides.stepDone": ["已完成", "已完成", "Done"],
  "guides.stepAuto": ["做到后会自己打勾", "做到後會自己打勾", "Ticks itself once you’ve done it"],
  "guides.preparing": [
    "正在准备指南，好了会告诉你",
    "正在準備指南，好了會告訴你",
    "Your guide is on its way. You’ll hear when it’s here.",
  ],
  "guides.ready": ["指南准备好了", "指南準備好了", "Your guide is ready"],
  "guides.open": ["打开", "開啟", "Open"],
  "guides.startFailed": [
    "指南没能打开，请稍后再试（{{v0}}）",
    "指南未能開啟，請稍後再試（{{v0}}）",
    "The guide could not be opened. Try again later ({{v0}}).",
  ],
} as const satisfies TextTable
