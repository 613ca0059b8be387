/*
 * Gathers the wording for getting notes out of the app or opening them elsewhere. Blank lines part
 * it into exporting the whole library, exporting one note as Markdown, printing, links to the web
 * or desktop app, and previews of articles. The key prefixes follow these groups, so exports and
 * export differ by one letter but mean the library and a single note. TextTable is imported from
 * languages.ts here, not from textRow.ts as in most of the tables.
 */
import type { TextTable } from "../languages.ts"

/**
 * The rows under export match those in exportTexts word for word, so a rewording has to be made in
 * both to keep them alike. A library export runs in the background: making promises a
 * notification, ready delivers it, and running answers a second request. In print.footer, the
 * title Trip with page 2 of 5 gives "Trip · Page 2 of 5", so the total number of pages has to be
 * known before the first footer is filled in. Of the print failures, renderTimeout says that
 * nothing was printed, so printing must not go on after it.
 */
export const exportsTexts = {
  "exports.title": ["导出整个资料库", "匯出整個資料庫", "Export everything"],
  "exports.hint": [
    "所有笔记、附件和设置装进一个压缩包，其中也有 Markdown 文件。以后可以原样导入。",
    "所有筆記、附件和設定裝進一個壓縮檔，其中也有 Markdown 檔案。以後可以原樣匯入。",
    "All notes, files and settings in one zip file, with the notes as Markdown too. It can be imported again as it is.",
  ],
  "exports.start": ["开始导出", "開始匯出", "Start export"],
  "exports.making": [
    "正在准备文件，好了会通知你",
    "正在準備檔案，好了會通知你",
    "The file is being made. You will be notified when it is ready.",
  ],
  "exports.download": ["下载", "下載", "Download"],
  "exports.nextAt": [
    "{{v0}} 之后可以再次导出",
    "{{v0}} 之後可以再次匯出",
    "You can export again from {{v0}}",
  ],
  "exports.ready": [
    "资料库已导出，可以下载了",
    "資料庫已匯出，可以下載了",
    "Your export is ready to download",
  ],
  "exports.expiredShort": [
    "资料库的导出文件已过期",
    "資料庫的匯出檔案已過期",
    "The export is no longer kept",
  ],
  "exports.failed": [
    "资料库没能导出，请再试一次",
    "資料庫未能匯出，請再試一次",
    "Your notes could not be exported. Please try again.",
  ],
  "exports.offline": ["导出需要联网", "匯出需要連線", "Exporting needs a connection"],
  "exports.tooSoon": [
    "不久前刚导出过，请过几天再试",
    "不久前剛匯出過，請過幾天再試",
    "There was an export not long ago. Try again in some days.",
  ],
  "exports.running": ["已经在导出了", "已經在匯出了", "An export is under way already"],
  "exports.expired": [
    "这个文件已过期，请重新导出",
    "這個檔案已過期，請重新匯出",
    "This file is no longer kept. Export again.",
  ],
  "exports.unavailable": [
    "暂时无法导出，请稍后再试",
    "暫時無法匯出，請稍後再試",
    "Exporting isn’t possible right now. Try again later.",
  ],

  "export.noteMenu": ["导出为 Markdown", "匯出為 Markdown", "Export as Markdown"],
  "export.noNote": ["请先打开一篇笔记", "請先開啟一篇筆記", "Open a note first"],
  "export.type": ["类型：{{value}}", "類型：{{value}}", "Type: {{value}}"],
  "export.property": ["{{name}}：{{value}}", "{{name}}：{{value}}", "{{name}}: {{value}}"],
  "export.tags": ["标签：{{value}}", "標籤：{{value}}", "Tags: {{value}}"],
  "export.description": ["描述：{{value}}", "描述：{{value}}", "Description: {{value}}"],
  "export.aliases": ["别名：{{value}}", "別名：{{value}}", "Aliases: {{value}}"],
  "export.blockRef": ["（引用：{{text}}）", "（引用：{{text}}）", "(reference: {{text}})"],
  "export.brokenBlockRef": [
    "（引用的内容已不在）",
    "（引用的內容已不在）",
    "(reference to a missing block)",
  ],
  "export.localImage": ["本地图片", "本機圖片", "local image"],
  "export.localFile": ["本地文件", "本機檔案", "local file"],
  "export.diagram": ["图示", "圖示", "diagram"],

  "print.menu": ["打印", "列印", "Print"],
  "print.context": ["当前笔记", "目前的筆記", "The note in view"],
  "print.hint": [
    "在浏览器的打印窗口里也可以存为 PDF。",
    "在瀏覽器的列印視窗中也可以存成 PDF。",
    "Your browser can also save it as a PDF.",
  ],
  "print.withProperties": ["包含属性", "包含屬性", "Include properties"],
  "print.cancel": ["取消", "取消", "Cancel"],
  "print.action": ["打印", "列印", "Print"],
  "print.footer": [
    "{{title}} · 第 {{page}} 页，共 {{pages}} 页",
    "{{title}} · 第 {{page}} 頁，共 {{pages}} 頁",
    "{{title}} · Page {{page}} of {{pages}}",
  ],
  "print.busy": [
    "正在准备打印，请稍候",
    "正在準備列印，請稍候",
    "Another print is still being prepared",
  ],
  "print.renderFailed": [
    "无法生成打印内容，请重试",
    "無法產生列印內容，請重試",
    "The note couldn’t be laid out for printing. Try again.",
  ],
  "print.renderTimeout": [
    "公式或图示迟迟没有画完，打印已取消",
    "公式或圖示遲遲沒有畫完，列印已取消",
    "Formulas or diagrams took too long to draw, so nothing was printed",
  ],
  "print.audio": ["音频", "音訊", "Audio"],
  "print.pdf": ["PDF", "PDF", "PDF"],
  "print.file": ["文件", "檔案", "File"],
  "print.total": ["共 {{count}} 项", "共 {{count}} 項", "{{count}} in all"],

  "appLinks.copyBlockAppLink": [
    "复制块的应用链接",
    "複製區塊的應用程式連結",
    "Copy block app link",
  ],
  "appLinks.appLinkCopied": ["已复制应用链接", "已複製應用程式連結", "App link copied"],
  "appLinks.copyLink": ["复制链接", "複製連結", "Copy link"],
  "appLinks.copyLinkContext": ["当前笔记", "目前的筆記", "The note in view"],
  "appLinks.copyAppLink": ["复制应用链接", "複製應用程式連結", "Copy app link"],
  "appLinks.openInApp": ["在桌面应用中打开", "在桌面應用程式中開啟", "Open in the desktop app"],
  "appLinks.handoffTitle": [
    "已在桌面应用里打开",
    "已在桌面應用程式裡開啟",
    "Opened in the desktop app",
  ],
  "appLinks.handoffHint": [
    "没有反应？可能还没有安装桌面应用，也可以直接在浏览器里继续。",
    "沒有反應？可能還沒有安裝桌面應用程式，也可以直接在瀏覽器裡繼續。",
    "Nothing happened? The app may not be installed. You can also go on in the browser.",
  ],
  "appLinks.continueInBrowser": ["在浏览器里继续", "在瀏覽器裡繼續", "Continue in the browser"],
  "appLinks.tryAgain": ["再试一次", "再試一次", "Try again"],
  "appLinks.alwaysBrowser": [
    "以后都在浏览器里打开",
    "以後都在瀏覽器裡開啟",
    "Always open links in the browser",
  ],
  "appLinks.settingTitle": ["打开笔记链接", "開啟筆記連結", "Open links to notes"],
  "appLinks.settingHint": [
    "从别处点开的链接在哪里打开。",
    "從別處點開的連結在哪裡開啟。",
    "Where links open that you follow from elsewhere.",
  ],
  "appLinks.settingBrowser": ["浏览器", "瀏覽器", "Browser"],
  "appLinks.settingApp": ["桌面应用", "桌面應用程式", "Desktop app"],

  "zevrin.openInZevrin": ["打开原文章", "開啟原文章", "Open the article"],
  "zevrin.previewFailed": [
    "无法读取这篇文章",
    "無法讀取這篇文章",
    "This article could not be loaded",
  ],
} as const satisfies TextTable
