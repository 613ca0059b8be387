/*
 * Labels for finding, creating, adding and removing tags.
 */
import type { TextTable } from "../textRow.ts"

/**
 * The quotes around a tag name are in the text and differ by language, so names are passed bare.
 * The placeholder is called name in createTag but v0 in removeTagValue, and the value must be
 * given under the matching one.
 */
export const tagsTexts = {
  "tags.tagNotFound": ["找不到标签", "找不到標籤", "Tag not found"],
  "tags.addTag": ["添加标签", "新增標籤", "Add a tag"],
  "tags.searchOrCreate": ["搜索或新建标签", "搜尋或新增標籤", "Search or create a tag"],
  "tags.recent": ["最近使用", "最近使用", "Recent"],
  "tags.all": ["全部标签", "全部標籤", "All tags"],
  "tags.createTag": ["新建标签“{{name}}”", "新增標籤「{{name}}」", "Create tag “{{name}}”"],
  "tags.removeTagValue": ["移除标签“{{v0}}”", "移除標籤「{{v0}}」", "Remove tag “{{v0}}”"],
} as const satisfies TextTable
