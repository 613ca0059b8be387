import type { TextTable } from "../textRow.ts"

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
} as const satisfies TextTable
