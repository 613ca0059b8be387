/*
 * Names the ways to show a link: kept as it is, turned into a bookmark card, or embedded as a
 * page, article, video or post.
 */
import type { TextTable } from "../textRow.ts"

export const linkMenuTexts = {
  "linkMenu.webembed": ["嵌入网页", "嵌入網頁", "Web embed"],
  "linkMenu.label": ["链接的显示方式", "連結的顯示方式", "How to show the link"],
  "linkMenu.keepLink": ["保留链接", "保留連結", "Keep as link"],
  "linkMenu.zevrin": ["嵌入文章", "嵌入文章", "Embed the article"],
  "linkMenu.video": ["嵌入视频", "嵌入影片", "Embed the video"],
  "linkMenu.tweet": ["嵌入帖子", "嵌入貼文", "Embed the post"],
  "linkMenu.bookmark": ["书签卡片", "書籤卡片", "Bookmark"],
} as const satisfies TextTable
