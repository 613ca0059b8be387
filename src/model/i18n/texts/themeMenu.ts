import type { TextTable } from "../textRow.ts"

export const themeMenuTexts = {
  "themeMenu.themeDefault": ["默认", "預設", "Default"],
  "themeMenu.themeMatrix": ["矩阵终端", "矩陣終端機", "Matrix"],
  "themeMenu.themeCatppuccin": ["Catppuccin", "Catppuccin", "Catppuccin"],
  "themeMenu.themeNord": ["Nord", "Nord", "Nord"],
  "themeMenu.themeSolarized": ["Solarized", "Solarized", "Solarized"],
  "themeMenu.themeDracula": ["Dracula", "Dracula", "Dracula"],
} as const satisfies TextTable
