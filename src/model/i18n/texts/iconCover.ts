/*
 * Labels the controls for a note's icon and cover: choosing, searching and removing an emoji, and
 * picking a cover by color, upload or link and moving it into position. The rows are fixed text
 * without slots, each in Simplified Chinese, Traditional Chinese and English.
 */
import type { TextTable } from "../textRow.ts"

/**
 * `iconCover.remove` is about the icon, whereas the cover has its own `removeCover`, so the two
 * can't be swapped. `dragHint` speaks of up and down alone, which ties the wording to a vertical
 * adjustment.
 */
export const iconCoverTexts = {
  "iconCover.addIcon": ["添加图标", "新增圖示", "Add icon"],
  "iconCover.addCover": ["添加封面", "新增封面", "Add cover"],
  "iconCover.chooseIcon": ["选择图标", "選擇圖示", "Choose an icon"],
  "iconCover.searchEmoji": ["搜索表情", "搜尋表情符號", "Search emoji"],
  "iconCover.recent": ["最近使用", "最近使用", "Recent"],
  "iconCover.empty": ["没有找到表情", "找不到表情符號", "No emoji found"],
  "iconCover.random": ["随机", "隨機", "Random"],
  "iconCover.remove": ["移除图标", "移除圖示", "Remove icon"],
  "iconCover.cover": ["封面", "封面", "Cover"],
  "iconCover.changeCover": ["更换封面", "更換封面", "Change cover"],
  "iconCover.reposition": ["调整位置", "調整位置", "Reposition"],
  "iconCover.dragHint": ["上下拖动图片", "上下拖曳圖片", "Drag the picture up or down"],
  "iconCover.savePosition": ["保存位置", "儲存位置", "Save position"],
  "iconCover.cancel": ["取消", "取消", "Cancel"],
  "iconCover.presets": ["颜色", "顏色", "Colors"],
  "iconCover.upload": ["上传", "上傳", "Upload"],
  "iconCover.url": ["链接", "連結", "Link"],
  "iconCover.imageUrl": ["图片地址", "圖片網址", "Address of the picture"],
  "iconCover.removeCover": ["移除封面", "移除封面", "Remove cover"],
} as const satisfies TextTable
