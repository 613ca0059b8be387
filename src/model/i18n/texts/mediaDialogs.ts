/*
 * Wording for the dialogs that embed a note or web page, add a bookmark, or insert a video by
 * upload or by link. It covers the prompts, the progress and failure of a file, and the hints on
 * what can be entered.
 */
import type { TextTable } from "../textRow.ts"

/**
 * The supported services are spelled out inside the sentences, so a change to what can be embedded
 * needs an edit in all three columns. The upload limit comes in through {{size}} instead.
 * mediaDialogs.enterWebUrl reads “Add a bookmark”, so choose it by its text and not by its key.
 */
export const mediaDialogsTexts = {
  "mediaDialogs.embedObject": ["嵌入笔记", "嵌入筆記", "Embed a note"],
  "mediaDialogs.noObjectsFound": ["没有找到", "沒有找到", "Nothing found"],
  "mediaDialogs.enterATitleOrAlias": [
    "输入标题或别名",
    "輸入標題或別名",
    "Type a title or an alias",
  ],
  "mediaDialogs.findAnObjectToEmbed": [
    "查找要嵌入的笔记",
    "尋找要嵌入的筆記",
    "Find a note to embed",
  ],
  "mediaDialogs.objectsAvailableToEmbed": ["可嵌入的笔记", "可嵌入的筆記", "Notes to embed"],
  "mediaDialogs.savingFile": ["正在保存文件…", "正在儲存檔案…", "Saving the file…"],
  "mediaDialogs.fileWasNotInserted": ["未能插入", "未能插入", "It wasn’t inserted"],
  "mediaDialogs.embedWebpage": ["嵌入网页", "嵌入網頁", "Embed a web page"],
  "mediaDialogs.insertVideo": ["插入视频", "插入影片", "Insert a video"],
  "mediaDialogs.enterWebUrl": ["添加书签", "新增書籤", "Add a bookmark"],
  "mediaDialogs.upload": ["上传", "上傳", "Upload"],
  "mediaDialogs.url": ["链接", "連結", "Link"],
  "mediaDialogs.chooseVideo": ["选择视频", "選擇影片", "Choose a video"],
  "mediaDialogs.videoUploadHint": [
    "单个文件不超过 {{size}}",
    "單一檔案不超過 {{size}}",
    "Up to {{size}} a file",
  ],
  "mediaDialogs.enterVideoUrl": ["视频链接", "影片連結", "Address of the video"],
  "mediaDialogs.insert": ["插入", "插入", "Insert"],
  "mediaDialogs.supportedWebEmbeds": [
    "支持 Figma、Google 文档与地图、Excalidraw 和 Loom 的链接",
    "支援 Figma、Google 文件與地圖、Excalidraw 和 Loom 的連結",
    "Links of Figma, Google Docs and Maps, Excalidraw and Loom can be embedded",
  ],
  "mediaDialogs.supportedVideoUrls": [
    "支持 YouTube、哔哩哔哩和 Vimeo 的视频链接",
    "支援 YouTube、bilibili 和 Vimeo 的影片連結",
    "Links to videos on YouTube, bilibili and Vimeo can be inserted",
  ],
  "mediaDialogs.enterHttpUrl": [
    "请输入以 http:// 或 https:// 开头的链接",
    "請輸入以 http:// 或 https:// 開頭的連結",
    "Enter an address that begins with http:// or https://",
  ],
} as const satisfies TextTable
