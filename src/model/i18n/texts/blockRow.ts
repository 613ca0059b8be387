/*
 * Holds the wording of the hints on a block's row, for its checkbox, its handle and its caption.
 */
import type { TextTable } from "../textRow.ts"

/**
 * The hints differ by what a click does: it zooms in for `zoomInDragToMove` and `bulletHint`, but
 * opens the menu for `menuDragToMove`. Only `bulletHint` mentions the right mouse button.
 */
export const blockRowTexts = {
  "blockRow.markAsComplete": ["标记为完成", "標記為完成", "Mark as done"],
  "blockRow.markAsIncomplete": ["标记为未完成", "標記為未完成", "Mark as not done"],
  "blockRow.zoomInDragToMove": [
    "点击进入这个块，拖动可移动",
    "點擊進入這個區塊，拖動可移動",
    "Click to zoom in, drag to move",
  ],
  "blockRow.bulletHint": [
    "点击进入，拖动移动，右键打开菜单",
    "點擊進入，拖動移動，右鍵開啟選單",
    "Click to zoom in, drag to move, right-click for the menu",
  ],
  "blockRow.menuDragToMove": [
    "点击打开菜单，拖动可移动",
    "點擊開啟選單，拖動可移動",
    "Tap for the menu, drag to move",
  ],
  "blockRow.addACaption": ["添加说明", "新增說明", "Add a caption"],
} as const satisfies TextTable
