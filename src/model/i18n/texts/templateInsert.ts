/*
 * Wording for choosing a template and inserting it at the caret, with messages for a search that
 * finds nothing and for having no templates of this kind.
 */
import type { TextTable } from "../textRow.ts"

/**
 * none and noBlock are different empty cases: the first answers a search, the second says that no
 * insertable template exists and has a hint on making one. search and placeholder read the same
 * but are separate keys, so a change to one leaves the other as it was.
 */
export const templateInsertTexts = {
  "templateInsert.slash": ["模板", "範本", "Template"],
  "templateInsert.title": ["插入模板", "插入範本", "Insert a template"],
  "templateInsert.hint": [
    "选择模板，插入到光标处",
    "選擇範本，插入到游標處",
    "Choose a template to insert at the caret",
  ],
  "templateInsert.search": ["搜索模板", "搜尋範本", "Search templates"],
  "templateInsert.placeholder": ["搜索模板", "搜尋範本", "Search templates"],
  "templateInsert.list": ["模板", "範本", "Templates"],
  "templateInsert.none": ["没有这样的模板", "沒有這樣的範本", "No such template"],
  "templateInsert.noBlock": ["还没有插入模板", "還沒有插入範本", "No block templates yet"],
  "templateInsert.noBlockHint": [
    "选中几行，在菜单里选“存为模板”。",
    "選取幾行，在選單裡選「存為範本」。",
    "Select some lines and choose Save as template in their menu.",
  ],
  "templateInsert.official": ["官方", "官方", "Official"],
  "templateInsert.showPages": [
    "也显示 {{count}} 个新笔记模板",
    "也顯示 {{count}} 個新筆記範本",
    "Also show {{count}} note templates",
  ],
} as const satisfies TextTable
