/*
 * Wording for notes arranged by title path, where a step of the path can lack a note.
 */
import type { TextTable } from "../textRow.ts"

/**
 * gapHint describes a normal state, a path without its own note yet; couldNotCreate reports a
 * failure and asks for another try.
 */
export const titlePathTexts = {
  "titlePath.expand": ["展开", "展開", "Expand"],
  "titlePath.collapse": ["收起", "收合", "Collapse"],
  "titlePath.gapHint": [
    "这条路径还没有自己的笔记。",
    "這條路徑還沒有自己的筆記。",
    "This path has no note of its own yet.",
  ],
  "titlePath.couldNotCreate": [
    "笔记没有创建成功，请重试。",
    "筆記沒有建立成功，請重試。",
    "The note couldn’t be created. Try again.",
  ],
  "titlePath.childrenTab": ["下级笔记", "下層筆記", "Notes below"],
} as const satisfies TextTable
