/*
 * Words the panel to the right of the main area: its views for notes, structure, related notes and
 * the local graph, and its tabs. Further texts tell which note the panel follows or which one a
 * walk through the graph began from, and offer to restart the walk. The rest deals with column
 * widths and with moving a note to the left.
 */
import type { TextTable } from "../textRow.ts"

/**
 * The empty message has a variant for phones that leaves out Shift-click, since that needs a
 * keyboard and mouse; a new way of opening a second note may have to be added to both. Chinese
 * sets {{title}} in book-title marks while English inserts it bare, so the title must be passed
 * without marks of its own. Several rows name the sides "left" and "right" outright, so they are
 * true only while the main area stands on the left. The resize hint also promises that a
 * double-click makes the columns equal.
 */
export const rightPanelTexts = {
  "rightPanel.rightPanel": ["右侧面板", "右側面板", "Right panel"],
  "rightPanel.closeRightPanel": ["关闭右侧面板", "關閉右側面板", "Close the right panel"],
  "rightPanel.viewBar": ["面板视图", "面板檢視", "Panel views"],
  "rightPanel.panelTabs": ["面板中的标签页", "面板中的分頁", "Panel tabs"],
  "rightPanel.notes": ["笔记", "筆記", "Notes"],
  "rightPanel.structureTree": ["结构树", "結構樹", "Structure"],
  "rightPanel.related": ["相关笔记", "相關筆記", "Related notes"],
  "rightPanel.graph": ["局部图谱", "局部圖譜", "Local graph"],
  "rightPanel.notesEmpty": [
    "在这里打开第二篇笔记：按住 Shift 点击链接，或从标签页的菜单移过来。",
    "在這裡開啟第二篇筆記：按住 Shift 點擊連結，或從分頁的選單移過來。",
    "Open a second note here: Shift-click a link, or move a tab over from its menu.",
  ],
  "rightPanel.notesEmptyOnPhone": [
    "在这里打开第二篇笔记：从标签页的菜单移过来。",
    "在這裡開啟第二篇筆記：從分頁的選單移過來。",
    "Open a second note here: move a tab over from its menu.",
  ],
  "rightPanel.followsMain": ["跟随《{{title}}》", "跟隨《{{title}}》", "Following {{title}}"],
  "rightPanel.walkFrom": ["从《{{title}}》出发", "從《{{title}}》出發", "From {{title}}"],
  "rightPanel.walkMainAt": [
    "左侧是《{{title}}》",
    "左側是《{{title}}》",
    "{{title}} is open on the left",
  ],
  "rightPanel.walkRestart": [
    "从当前笔记重新开始",
    "從目前筆記重新開始",
    "Start again from this note",
  ],
  "rightPanel.walkRestartHint": [
    "以《{{title}}》为中心",
    "以《{{title}}》為中心",
    "Centers the graph on {{title}}",
  ],
  "rightPanel.dragToResizePanel": [
    "拖动调整宽度，双击均分",
    "拖曳調整寬度，按兩下均分",
    "Drag to resize, double-click for equal columns",
  ],
  "rightPanel.evenColumnsHint": ["左右等宽", "左右等寬", "Equal columns"],
  "rightPanel.openInMainArea": ["在左侧打开", "在左側開啟", "Open on the left"],
  "rightPanel.openInMainAreaKeepTheRight": [
    "右侧的标签页会保留",
    "右側的分頁會保留",
    "The tab in the panel stays",
  ],
  "rightPanel.evenColumns": ["左右两栏等宽", "左右兩欄等寬", "Make both columns equally wide"],
} as const satisfies TextTable
