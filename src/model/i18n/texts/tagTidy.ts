/*
 * Wording for suggestions on tidying tags: near-duplicate names, a top-level tag that also exists
 * below another, tags used once or not at all, and missing levels. Most groups have a title and a
 * hint that explains why the tags are listed, and further rows name the actions offered.
 */
import type { TextTable } from "../textRow.ts"

/**
 * The number in kinds counts groups of suggestions, not tags: 3 groups holding 20 tags read "Kinds
 * of things to tidy: 3." Keep refsFailed apart from clean: the first says that use could not be
 * counted and so nothing is suggested, the second that nothing needs tidying. The used-once and
 * unused groups make sense only once that count is known.
 */
export const tagTidyTexts = {
  "tagTidy.title": ["整理标签", "整理標籤", "Tidy tags"],
  "tagTidy.loading": ["正在统计使用情况…", "正在統計使用情況…", "Counting their use…"],
  "tagTidy.refsFailed": [
    "没能统计使用情况，所以先不提建议。",
    "沒能統計使用情況，所以先不提建議。",
    "Their use couldn't be counted, so there is nothing to suggest yet.",
  ],
  "tagTidy.kinds": [
    "有 {{count}} 类地方可以整理。",
    "有 {{count}} 類地方可以整理。",
    "Kinds of things to tidy: {{count}}.",
  ],
  "tagTidy.clean": ["标签都很整齐。", "標籤都很整齊。", "Your tags are tidy."],
  "tagTidy.back": ["所有标签", "所有標籤", "All tags"],
  "tagTidy.duplicates": ["几乎同名", "幾乎同名", "Nearly the same name"],
  "tagTidy.duplicatesHint": [
    "只差空格、符号或末尾的数字。",
    "只差空格、符號或末尾的數字。",
    "They differ by spaces, signs or a number at the end.",
  ],
  "tagTidy.underParent": ["上层和下级同名", "上層和下級同名", "Also below another tag"],
  "tagTidy.underParentHint": [
    "最上层的标签可以并入下级的那个。",
    "最上層的標籤可以併入下級的那個。",
    "The one at the top level can go into the one below.",
  ],
  "tagTidy.usedOnce": ["只用过一次", "只用過一次", "Used once"],
  "tagTidy.usedOnceHint": [
    "也许可以并入更常用的标签。",
    "也許可以併入更常用的標籤。",
    "Maybe a tag in wider use says the same.",
  ],
  "tagTidy.unused": ["没有用到", "沒有用到", "Not used"],
  "tagTidy.unusedHint": ["没有笔记用到它们。", "沒有筆記用到它們。", "No note has them."],
  "tagTidy.missingParents": ["缺少上级标签", "缺少上級標籤", "Missing levels"],
  "tagTidy.merge": ["合并", "合併", "Merge"],
  "tagTidy.childCount": ["{{count}} 个下级", "{{count}} 個下級", "Below it: {{count}}"],
  "tagTidy.createParent": ["创建", "建立", "Create"],
  "tagTidy.showAll": ["显示全部 {{count}} 个", "顯示全部 {{count}} 個", "Show all {{count}}"],
  "tagTidy.trashSelected": [
    "删除所选 {{count}} 个",
    "刪除所選 {{count}} 個",
    "Move {{count}} to trash",
  ],
  "tagTidy.goTidy": ["去整理标签", "去整理標籤", "Tidy tags"],
} as const satisfies TextTable
