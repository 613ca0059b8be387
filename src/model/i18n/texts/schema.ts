/*
 * Names five colours and the label for an image.
 */
import type { TextTable } from "../textRow.ts"

/**
 * The colour names are full words in each language, so Traditional Chinese has its own term for
 * pink instead of a converted one.
 */
export const schemaTexts = {
  "schema.yellow": ["黄色", "黃色", "Yellow"],
  "schema.green": ["绿色", "綠色", "Green"],
  "schema.blue": ["蓝色", "藍色", "Blue"],
  "schema.pink": ["粉色", "粉紅色", "Pink"],
  "schema.purple": ["紫色", "紫色", "Purple"],
  "schema.image": ["图片", "圖片", "Image"],
} as const satisfies TextTable
