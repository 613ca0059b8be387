/*
 * Names the fly mode of the graph, its movements and its on-screen hints in Simplified Chinese,
 * Traditional Chinese and English. Short rows label single actions, while the two long hints
 * explain the controls for a free and for a captured mouse.
 */
import type { TextTable } from "../textRow.ts"

/**
 * The hints spell out W A S D, Space, Shift and Esc as fixed text, so a changed key binding means
 * editing three strings in both. They differ in what Esc does: in `hintFree` one press leaves the
 * mode, while in `hintLocked` the first press frees the mouse and the second leaves.
 */
export const graphFlyTexts = {
  "graphFly.group": ["图谱飞行模式", "圖譜飛行模式", "Graph fly mode"],
  "graphFly.toggle": ["进入或退出飞行模式", "進入或離開飛行模式", "Enter or leave fly mode"],
  "graphFly.toggleContext": ["在全局图谱中", "在全域圖譜中", "In the graph"],
  "graphFly.inFly": ["飞行模式中", "飛行模式中", "In fly mode"],
  "graphFly.move": ["前后左右移动", "前後左右移動", "Move forward, back and sideways"],
  "graphFly.upDown": ["上升或下降", "上升或下降", "Rise or sink"],
  "graphFly.look": ["环顾", "環顧", "Look around"],
  "graphFly.boost": ["加速", "加速", "Go faster"],
  "graphFly.command": ["在图谱中飞行", "在圖譜中飛行", "Fly through the graph"],
  "graphFly.hintFree": [
    "W A S D 飞行，空格上升，Shift 下降，拖动环顾。点击空白处用鼠标转向，按 Esc 退出。",
    "W A S D 飛行，空白鍵上升，Shift 下降，拖曳環顧。點一下空白處用滑鼠轉向，按 Esc 離開。",
    "W A S D to fly, Space to rise, Shift to sink, drag to look around. Click an empty spot to steer with the mouse. Esc to leave.",
  ],
  "graphFly.hintLocked": [
    "W A S D 飞行，空格上升，Shift 下降，鼠标环顾。点击打开准星中的笔记，双击飞过去。按 Esc 松开鼠标，再按退出。",
    "W A S D 飛行，空白鍵上升，Shift 下降，滑鼠環顧。點一下開啟準星中的筆記，點兩下飛過去。按 Esc 放開滑鼠，再按離開。",
    "W A S D to fly, Space to rise, Shift to sink, the mouse to look around. Click opens the note in the crosshair, double-click flies there. Esc frees the mouse, Esc again to leave.",
  ],
} as const satisfies TextTable
