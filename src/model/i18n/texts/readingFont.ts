/*
 * Covers the choice of fonts for reading notes, with separate settings for Chinese and English
 * text. The kind labels sort fonts by style, further labels tell whether a font is downloaded or
 * must be installed, and two sample sentences show the result. A notice covers the case where a
 * theme brings its own fonts.
 */
import type { TextTable } from "../textRow.ts"

/**
 * The two previews are samples of a script and not translations: the English sentence is the same
 * in every column, and the English column of the Chinese preview holds Chinese text. Translating
 * them would leave the font without the characters it is meant to show. The theme notice makes a
 * distinction that must survive rewording: the theme's fonts win on screen, while print still uses
 * the font chosen here. {{size}} goes in as finished text with its unit, since no unit follows it.
 */
export const readingFontTexts = {
  "readingFont.title": ["阅读字体", "閱讀字體", "Reading font"],
  "readingFont.hint": [
    "用于笔记的标题和正文，界面不受影响。",
    "用於筆記的標題和內文，介面不受影響。",
    "For the titles and texts of your notes. The interface keeps its own.",
  ],
  "readingFont.chinese": ["中文字体", "中文字體", "Chinese"],
  "readingFont.english": ["英文字体", "英文字體", "English"],
  "readingFont.kindSans": ["黑体", "黑體", "Sans serif"],
  "readingFont.kindSerif": ["宋体", "宋體", "Serif"],
  "readingFont.kindOldSong": ["老宋体", "老宋體", "Old serif"],
  "readingFont.kindOldGlyphs": ["旧字形宋体", "舊字形宋體", "Old letterforms"],
  "readingFont.kindKai": ["楷体", "楷體", "Brush"],
  "readingFont.kindFangsong": ["仿宋", "仿宋", "Fangsong"],
  "readingFont.download": ["下载 {{size}}", "下載 {{size}}", "{{size}} download"],
  "readingFont.mustBeInstalled": ["需先安装", "需先安裝", "must be installed"],
  "readingFont.autoWith": ["自动（{{font}}）", "自動（{{font}}）", "Automatic ({{font}})"],
  "readingFont.follow": ["与中文相同", "與中文相同", "Same as Chinese"],
  "readingFont.previewZh": [
    "好记性不如烂笔头，每天写一点，日子就有了回声。",
    "好記性不如爛筆頭，每天寫一點，日子就有了回聲。",
    "好记性不如烂笔头，每天写一点，日子就有了回声。",
  ],
  "readingFont.previewEn": [
    "“Write a little every day,” she said — and the days began to answer.",
    "“Write a little every day,” she said — and the days began to answer.",
    "“Write a little every day,” she said — and the days began to answer.",
  ],
  "readingFont.themeHasFonts": [
    "主题“{{theme}}”自带字体，屏幕上用的是它。打印时仍用这里选的字体。",
    "主題「{{theme}}」自帶字體，螢幕上用的是它。列印時仍用這裡選的字體。",
    "The theme {{theme}} brings its own fonts to the screen. Printed notes are set in the one chosen here.",
  ],
} as const satisfies TextTable
