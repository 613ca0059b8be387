import type { TextTable } from "../textRow.ts"

export const propertyListTexts = {
  "propertyList.week": ["周", "週", "Week"],
  "propertyList.month": ["月", "月", "Month"],
  "propertyList.quarter": ["季度", "季度", "Quarter"],
  "propertyList.year": ["年", "年", "Year"],
  "propertyList.openPeriod": ["打开 {{name}}", "開啟 {{name}}", "Open {{name}}"],
  "propertyList.createPeriod": ["新建 {{name}}", "新增 {{name}}", "Create {{name}}"],
  "propertyList.empty": ["—", "—", "—"],
  "propertyList.clear": ["清除", "清除", "Clear"],
} as const satisfies TextTable
