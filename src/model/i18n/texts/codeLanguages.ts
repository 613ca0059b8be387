/*
 * Names the code block languages whose label needs translating: plain text, Mermaid, TikZ and
 * formulas.
 */
import type { TextTable } from "../textRow.ts"

/**
 * Mermaid and TikZ stay in Latin letters in all three languages; only the noun after them is
 * translated.
 */
export const codeLanguagesTexts = {
  "codeLanguages.plainText": ["纯文本", "純文字", "Plain text"],
  "codeLanguages.mermaidDiagram": ["Mermaid 图表", "Mermaid 圖表", "Mermaid diagram"],
  "codeLanguages.tikzDiagram": ["TikZ 矢量图", "TikZ 向量圖", "TikZ drawing"],
  "codeLanguages.mathFormula": ["数学公式", "數學公式", "Formula"],
} as const satisfies TextTable
