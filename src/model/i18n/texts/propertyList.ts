/*
 * Words the list of properties on a note: the four kinds of period, the actions that open or
 * create the note of a period, the controls to clear or select a value, and the toggle that folds
 * the list.
 */
import type { TextTable } from "../textRow.ts"

/**
 * The iterations row uses count in both Chinese strings but formattedCount in the English one, so
 * both values must be available when it is filled in. The empty value is a dash in every language,
 * which keeps a property without a value visible.
 */
export const propertyListTexts = {
  "propertyList.week": ["周", "週", "Week"],
  "propertyList.month": ["月", "月", "Month"],
  "propertyList.quarter": ["季度", "季度", "Quarter"],
  "propertyList.year": ["年", "年", "Year"],
  "propertyList.openPeriod": ["打开 {{name}}", "開啟 {{name}}", "Open {{name}}"],
  "propertyList.createPeriod": ["新建 {{name}}", "新增 {{name}}", "Create {{name}}"],
  "propertyList.empty": ["—", "—", "—"],
  "propertyList.clear": ["清除", "清除", "Clear"],
  "propertyList.select": ["选择", "選擇", "Select"],
  "propertyList.collapse": ["收起属性", "收合屬性", "Collapse properties"],
  "propertyList.expand": ["展开属性", "展開屬性", "Expand properties"],
  "propertyList.iterations": [
    "迭代 {{count}} 次",
    "迭代 {{count}} 次",
    "{{formattedCount}}× revisited",
  ],
} as const satisfies TextTable
