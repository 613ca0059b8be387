/*
 * Wording for choosing the look of the app: a color theme, and separately light, dark or the
 * system's setting. Theme names and option labels sit next to short hints that explain each
 * choice.
 */
import type { TextTable } from "../textRow.ts"

/**
 * Four of the themes are proper names spelled alike in all three languages, while the default and
 * Matrix are translated. Some themes have a fixed brightness; themeFixedDark and themeFixedLight
 * explain that, so each must go with a theme that really stays dark or light.
 */
export const themeMenuTexts = {
  "themeMenu.themeDefault": ["默认", "預設", "Default"],
  "themeMenu.themeMatrix": ["矩阵终端", "矩陣終端機", "Matrix"],
  "themeMenu.themeCatppuccin": ["Catppuccin", "Catppuccin", "Catppuccin"],
  "themeMenu.themeNord": ["Nord", "Nord", "Nord"],
  "themeMenu.themeSolarized": ["Solarized", "Solarized", "Solarized"],
  "themeMenu.themeDracula": ["Dracula", "Dracula", "Dracula"],
  "themeMenu.appearance": ["外观", "外觀", "Appearance"],
  "themeMenu.theme": ["主题", "主題", "Theme"],
  "themeMenu.themeHint": [
    "整个应用的颜色。",
    "整個應用程式的顏色。",
    "The colours of the whole app.",
  ],
  "themeMenu.colorScheme": ["明暗", "明暗", "Light or dark"],
  "themeMenu.colorSchemeHint": [
    "可以固定，也可以跟随系统。",
    "可以固定，也可以跟隨系統。",
    "Fixed, or like your system.",
  ],
  "themeMenu.themeFixedDark": [
    "这个主题总是深色。",
    "這個主題總是深色。",
    "This theme is always dark.",
  ],
  "themeMenu.themeFixedLight": [
    "这个主题总是浅色。",
    "這個主題總是淺色。",
    "This theme is always light.",
  ],
  "themeMenu.system": ["跟随系统", "跟隨系統", "Like the system"],
  "themeMenu.light": ["浅色", "淺色", "Light"],
  "themeMenu.dark": ["深色", "深色", "Dark"],
} as const satisfies TextTable
