/*
 * Names the kinds of value a field can hold and the choices for showing it. objectTypes.kindObject
 * is for one linked note and objectTypes.kindObjects for several; in English a single letter tells
 * them apart.
 */
import type { TextTable } from "../textRow.ts"

export const objectTypesTexts = {
  "objectTypes.kindText": ["文本", "文字", "Text"],
  "objectTypes.kindUrl": ["网址", "網址", "URL"],
  "objectTypes.kindCheckbox": ["复选框", "核取方塊", "Checkbox"],
  "objectTypes.kindDate": ["日期", "日期", "Date"],
  "objectTypes.kindNumber": ["数字", "數字", "Number"],
  "objectTypes.kindMulti": ["多选", "多選", "Multiple choice"],
  "objectTypes.kindSingle": ["单选", "單選", "Single choice"],
  "objectTypes.kindObjects": ["关联多篇笔记", "關聯多篇筆記", "Linked notes"],
  "objectTypes.kindObject": ["关联一篇笔记", "關聯一篇筆記", "Linked note"],
  "objectTypes.kindBuiltin": ["内置", "內建", "Built-in"],
  "objectTypes.always": ["始终显示", "一律顯示", "Always show"],
  "objectTypes.hideEmpty": ["为空时隐藏", "空白時隱藏", "Hide when empty"],
  "objectTypes.hidden": ["隐藏", "隱藏", "Hide"],
} as const satisfies TextTable
