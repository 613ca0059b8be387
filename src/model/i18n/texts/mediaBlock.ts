/*
 * Names the kinds of media block and words their states, such as loading, not found or in the
 * trash. {{time}} in the jump label must be filled in before display.
 */
import type { TextTable } from "../textRow.ts"

/**
 * mediaBlock.inTrash brings its own brackets but no leading space, so code that puts it after an
 * English title has to add one.
 */
export const mediaBlockTexts = {
  "mediaBlock.objectNotFound": ["找不到该内容", "找不到該內容", "Not found"],
  "mediaBlock.inTrash": ["（在回收站）", "（在垃圾桶）", "(in the trash)"],
  "mediaBlock.video": ["视频", "影片", "Video"],
  "mediaBlock.bookmark": ["书签", "書籤", "Bookmark"],
  "mediaBlock.tweet": ["帖子", "貼文", "Post"],
  "mediaBlock.webembed": ["嵌入网页", "嵌入網頁", "Web embed"],
  "mediaBlock.linkCopiedToast": ["已复制链接", "已複製連結", "Link copied"],
  "mediaBlock.jumpTo": ["跳转到 {{time}}", "跳轉至 {{time}}", "Jump to {{time}}"],
  "mediaBlock.image": ["图片", "圖片", "Image"],
  "mediaBlock.file": ["文件", "檔案", "File"],
  "mediaBlock.audio": ["音频", "音訊", "Audio"],
  "mediaBlock.loadingImage": ["正在读取图片…", "正在讀取圖片…", "Reading the picture…"],
  "mediaBlock.imageUnavailableMissingFileOrInvalidUrl": [
    "图片无法显示：文件缺失或地址无效",
    "圖片無法顯示：檔案遺失或網址無效",
    "The picture can’t be shown: its file is missing or its address is wrong",
  ],
  "mediaBlock.addDescription": ["添加描述", "新增描述", "Add a description"],
} as const satisfies TextTable
