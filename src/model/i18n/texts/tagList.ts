/*
 * Wording for a list of tags in which several can be selected and then merged, moved below another
 * tag or renamed. Hints explain what an action will do to the selection, and result messages
 * report afterwards how many tags it changed.
 */
import type { TextTable } from "../textRow.ts"

/**
 * The English results put the number after a colon, so one string fits both 1 and 5 and no plural
 * pair is needed. In movedSkipped the two numbers are separate, and count leaves out the skipped
 * tags: of 5 selected with 2 refused, it reads "Tags moved: 3. Not possible for 2." The rename
 * hint tells users that / separates levels and that lower tags follow.
 */
export const tagListTexts = {
  "tagList.view": ["显示方式", "顯示方式", "Show as"],
  "tagList.viewWall": ["标签墙", "標籤牆", "Wall"],
  "tagList.viewList": ["列表", "列表", "List"],
  "tagList.selectAll": ["全选", "全選", "Select all"],
  "tagList.select": ["选择“{{name}}”", "選擇「{{name}}」", "Select {{name}}"],
  "tagList.tag": ["标签", "標籤", "Tag"],
  "tagList.usage": ["使用情况", "使用情況", "Use"],
  "tagList.inline": ["正文中", "內文中", "In texts"],
  "tagList.selected": ["已选 {{count}} 个", "已選 {{count}} 個", "{{count}} selected"],
  "tagList.mergeInto": ["合并到…", "合併到…", "Merge into…"],
  "tagList.mergeHint": [
    "所选标签会变成这一个",
    "所選標籤會變成這一個",
    "The selected tags become this one",
  ],
  "tagList.moveUnder": ["移到…之下", "移到…之下", "Move under…"],
  "tagList.moveHint": [
    "所选标签会成为它的下级",
    "所選標籤會成為它的下級",
    "The selected tags go below it",
  ],
  "tagList.top": ["最上层", "最上層", "Top level"],
  "tagList.rename": ["重命名", "重新命名", "Rename"],
  "tagList.renameHint": [
    "用 / 分出上下级，下级标签会跟着改。",
    "用 / 分出上下級，下級標籤會跟著改。",
    "Use / for levels. Tags below follow.",
  ],
  "tagList.cancel": ["取消", "取消", "Cancel"],
  "tagList.save": ["保存", "儲存", "Save"],
  "tagList.merged": [
    "已合并 {{count}} 个标签",
    "已合併 {{count}} 個標籤",
    "Tags merged: {{count}}",
  ],
  "tagList.moved": ["已移动 {{count}} 个标签", "已移動 {{count}} 個標籤", "Tags moved: {{count}}"],
  "tagList.movedSkipped": [
    "已移动 {{count}} 个，{{skipped}} 个无法移动",
    "已移動 {{count}} 個，{{skipped}} 個無法移動",
    "Tags moved: {{count}}. Not possible for {{skipped}}.",
  ],
  "tagList.renameConflict": [
    "已有名为“{{name}}”的标签",
    "已有名為「{{name}}」的標籤",
    "There is a tag called {{name}} already",
  ],
} as const satisfies TextTable
