/*
 * Labels for references to a block and for the places where something is mentioned: showing and
 * hiding them, the states while they are looked up or when there are none, and the notices for a
 * target that is in the trash or deleted.
 */
import type { TextTable } from "../textRow.ts"

/**
 * The English title of the references is an object with plural forms: one gives "1 reference",
 * other gives "3 references". Chinese nouns do not change with number, so a plain string serves
 * there. Both English forms must keep {{formattedCount}}, or the number would vanish from one of
 * them.
 */
export const refsTexts = {
  "refs.inTrash": ["已在回收站中", "已在回收桶中", "In the trash"],
  "refs.referencedBlockDeleted": [
    "引用的块已被删除",
    "引用的區塊已被刪除",
    "The referenced block was deleted",
  ],
  "refs.blockRefsOpen": ["显示引用", "顯示參照", "Show references"],
  "refs.blockRefsClose": ["收起引用", "收合參照", "Hide references"],
  "refs.blockRefsTitle": [
    "{{formattedCount}} 处引用",
    "{{formattedCount}} 處引用",
    { one: "{{formattedCount}} reference", other: "{{formattedCount}} references" },
  ],
  "refs.blockRefsLoading": ["正在查找引用…", "正在尋找引用…", "Looking for references…"],
  "refs.blockRefsNone": ["没有引用", "沒有引用", "No references"],
  "refs.collapse": ["收起", "收合", "Close"],
  "refs.expand": ["展开", "展開", "Show all of it"],
  "refs.places": ["{{v0}} 处", "{{v0}} 處", "{{v0}} places"],
  "refs.showAll": ["显示全部 {{v0}} 处", "顯示全部 {{v0}} 處", "Show all {{v0}}"],
} as const satisfies TextTable
