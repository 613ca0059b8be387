/*
 * Holds the wording around code blocks, including those drawn as Mermaid diagrams, TikZ drawings
 * or TeX formulas. Some rows are complete labels, while others are fragments that read correctly
 * only when joined to another piece. The failure texts are split this way, so that one lead-in
 * serves several reasons.
 */
import type { TextTable } from "../textRow.ts"

/**
 * The row cannotRenderDiagram ends in a colon, with a trailing space in English only, because the
 * Chinese full-width colon brings its own spacing. The reasons for it start in lower case in
 * English: with tikzTimeout it reads "This can’t be drawn: it took too long and was stopped".
 * Trimming the space or capitalising a reason breaks that sentence. Likewise tabHint stops before
 * the name of a key, which has to follow it. In showAllLines, a count of 40 gives "Show all 40
 * lines"; the English is plural whatever the count.
 */
export const codeBlockTexts = {
  "codeBlock.codeLanguage": ["代码语言", "程式碼語言", "Language of the code"],
  "codeBlock.chooseCodeLanguage": ["选择代码语言", "選擇程式碼語言", "Choose the language"],
  "codeBlock.copyCode": ["复制代码", "複製程式碼", "Copy code"],
  "codeBlock.codeCopied": ["已复制", "已複製", "Copied"],
  "codeBlock.tabHint": [
    "Tab 用于缩进，离开代码块请按",
    "Tab 用於縮排，離開程式碼區塊請按",
    "Tab indents. To leave the code press",
  ],
  "codeBlock.viewMode": ["显示方式", "顯示方式", "What to show"],
  "codeBlock.showCode": ["仅代码", "僅程式碼", "Code"],
  "codeBlock.showBoth": ["代码和图表", "程式碼和圖表", "Code and diagram"],
  "codeBlock.showDiagram": ["仅图表", "僅圖表", "Diagram"],
  "codeBlock.viewFullscreen": ["全屏查看", "全螢幕檢視", "View full screen"],
  "codeBlock.downloadSvg": ["下载 SVG", "下載 SVG", "Download as SVG"],
  "codeBlock.emptyCodeBlock": ["空代码块", "空白程式碼區塊", "Empty code block"],
  "codeBlock.showAllLines": [
    "展开全部 {{count}} 行",
    "展開全部 {{count}} 行",
    "Show all {{count}} lines",
  ],
  "codeBlock.showLess": ["收起", "收合", "Show less"],
  "codeBlock.emptyMermaidDiagramClickToWriteCode": [
    "空白图表，点击编写 Mermaid 代码",
    "空白圖表，點一下編寫 Mermaid 程式碼",
    "Empty diagram. Click to write Mermaid code",
  ],
  "codeBlock.emptyTikzDiagram": [
    "空白图形，点击编写 TikZ 代码",
    "空白圖形，點一下編寫 TikZ 程式碼",
    "Empty drawing. Click to write TikZ code",
  ],
  "codeBlock.emptyFormula": [
    "空白公式，点击编写 TeX",
    "空白公式，點一下編寫 TeX",
    "Empty formula. Click to write TeX",
  ],
  "codeBlock.renderingDiagram": ["正在绘制…", "正在繪製…", "Drawing…"],
  "codeBlock.cannotRenderDiagram": ["无法绘制：", "無法繪製：", "This can’t be drawn: "],
  "codeBlock.mermaidNotLoaded": [
    "绘图工具还没有下载到这台设备，请联网后刷新页面",
    "繪圖工具還沒有下載到這台裝置，請連線後重新整理頁面",
    "the drawing tools aren’t on this device yet. Reload the page with a connection",
  ],
  "codeBlock.tikzNonAscii": [
    "TeX 引擎无法排版其中的某个字符，请改用英文字母或 TeX 命令",
    "TeX 引擎無法排版其中的某個字元，請改用英文字母或 TeX 指令",
    "it holds a character that TeX has no letter for. Use Latin letters or TeX commands",
  ],
  "codeBlock.tikzTimeout": [
    "绘制用时过长，已停止",
    "繪製時間過長，已停止",
    "it took too long and was stopped",
  ],
  "codeBlock.tikzLoadFailed": [
    "TeX 引擎未能加载，请检查网络后重试",
    "TeX 引擎未能載入，請檢查網路後重試",
    "the TeX engine didn’t load. Check the connection and try again",
  ],
  "codeBlock.tikzUnknownError": ["TeX 没有说明原因", "TeX 沒有說明原因", "TeX gave no reason"],
  "codeBlock.cannotDownloadDiagram": [
    "图表下载失败",
    "圖表下載失敗",
    "The diagram couldn’t be downloaded",
  ],
} as const satisfies TextTable
