/*
 * Holds the two messages that confirm reading mode was switched on or off.
 */
import type { TextTable } from "../textRow.ts"

/**
 * Both rows report the state after the switch, so the choice between them must follow the new
 * state and not the one before it.
 */
export const readingModeTexts = {
  "readingMode.turnedOn": ["已开启阅读模式", "已開啟閱讀模式", "Reading mode is on"],
  "readingMode.turnedOff": ["已关闭阅读模式", "已關閉閱讀模式", "Reading mode is off"],
} as const satisfies TextTable
