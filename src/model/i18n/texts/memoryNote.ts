/*
 * Text for a session that runs without its database: a warning that nothing is saved, steps to get
 * out of it, and sample lines on styles, folding and line breaks. memoryNote.state has no subject
 * in English and has to follow a name.
 */
import type { TextTable } from "../textRow.ts"

/**
 * memoryNote.styles holds a list of four words per language where the other rows hold a string.
 * The lists share one order, bold, italic, code, link; reordering one of them alone would break
 * the match between word and style.
 */
export const memoryNoteTexts = {
  "memoryNote.state": [
    "正在没有数据库的情况下运行",
    "正在沒有資料庫的情況下執行",
    "is running without its database",
  ],
  "memoryNote.notSaved": [
    "在这里写的内容不会保存，关闭页面前请先复制到别处",
    "在這裡寫的內容不會儲存，關閉頁面前請先複製到別處",
    "What you write here is not saved. Copy it elsewhere before you close the page.",
  ],
  "memoryNote.safe": [
    "以前保存的笔记没有受到影响",
    "以前儲存的筆記沒有受到影響",
    "The notes that you saved before are untouched",
  ],
  "memoryNote.reload": [
    "重新加载页面，再试一次",
    "重新載入頁面，再試一次",
    "Reload the page to try again",
  ],
  "memoryNote.ifAgain": ["如果还是这样：", "如果還是這樣：", "If it happens again:"],
  "memoryNote.space": [
    "关闭其他标签页，并检查磁盘空间",
    "關閉其他分頁，並檢查磁碟空間",
    "Close other tabs and check the free disk space",
  ],
  /** Each word is shown in the style that it names. */
  "memoryNote.styles": [
    ["粗体", "斜体", "代码", "链接"],
    ["粗體", "斜體", "程式碼", "連結"],
    ["bold", "italic", "code", "link"],
  ],
  "memoryNote.folded": [
    "折叠起来的内容，点一下就能展开",
    "摺疊起來的內容，點一下就能展開",
    "Folded lines open with a click",
  ],
  "memoryNote.first": ["第一行", "第一行", "One line"],
  "memoryNote.second": ["第二行", "第二行", "Another line"],
  "memoryNote.long": [
    "一段文字可以写得很长，写到行末会自动换行，不需要自己断开。",
    "一段文字可以寫得很長，寫到行末會自動換行，不需要自己斷開。",
    "A paragraph can be as long as you like; it wraps at the end of the line by itself.",
  ],
  "memoryNote.break": [
    "想在段落里另起一行时，按 Shift+Enter。",
    "想在段落裡另起一行時，按 Shift+Enter。",
    "To begin a new line within it, press Shift+Enter.",
  ],
} as const satisfies TextTable
