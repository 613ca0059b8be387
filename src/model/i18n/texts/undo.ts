/*
 * Messages for undo and redo steps that belong to a named note: done there, waiting for a second
 * press, or refused in whole or in part.
 */
import type { TextTable } from "../languages.ts"

/**
 * Every row needs `title`, given without quotation marks since the texts bring their own; left
 * out, {{title}} shows as written. The rows under "errors." share the prefix of issue codes, so
 * renaming such a key also means changing whatever produces the code.
 */
export const undoTexts = {
  "undo.undoneElsewhere": [
    "已撤销《{{title}}》中的修改",
    "已復原《{{title}}》中的修改",
    "Undid a change in “{{title}}”",
  ],
  "undo.redoneElsewhere": [
    "已重做《{{title}}》中的修改",
    "已重做《{{title}}》中的修改",
    "Redid a change in “{{title}}”",
  ],
  "undo.undoIsElsewhere": [
    "再往前的一步在《{{title}}》中，再按一次就会撤销",
    "再往前的一步在《{{title}}》中，再按一次就會復原",
    "The step before it is in “{{title}}”. Press again to undo it.",
  ],
  "undo.redoIsElsewhere": [
    "接下来的一步在《{{title}}》中，再按一次就会重做",
    "接下來的一步在《{{title}}》中，再按一次就會重做",
    "The next step is in “{{title}}”. Press again to redo it.",
  ],
  "errors.historyStale": [
    "《{{title}}》之后又有改动，这一步已无法撤销或重做",
    "《{{title}}》之後又有變動，這一步已無法復原或重做",
    "“{{title}}” has changed since, so this step can no longer be undone or redone",
  ],
  "errors.historyInPart": [
    "《{{title}}》中之后又改过的内容保持不变",
    "《{{title}}》中之後又改過的內容保持不變",
    "What was changed since in “{{title}}” stays as it is",
  ],
  "errors.undoWaits": [
    "《{{title}}》中的这一步现在还不能撤销",
    "《{{title}}》中的這一步現在還不能復原",
    "This step in “{{title}}” can’t be undone right now",
  ],
  "errors.redoWaits": [
    "《{{title}}》中的这一步现在还不能重做",
    "《{{title}}》中的這一步現在還不能重做",
    "This step in “{{title}}” can’t be redone right now",
  ],
} as const satisfies TextTable
