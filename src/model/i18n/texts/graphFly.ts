import type { TextTable } from "../textRow.ts"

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
    "按 W A S D 飞行，空格上升，Shift 下降，拖动画面环顾。点击空白处，改用鼠标转向。按 Esc 退出。",
    "按 W A S D 飛行，空白鍵上升，Shift 下降，拖曳畫面環顧。點一下空白處，改用滑鼠轉向。按 Esc 離開。",
    "Fly with W A S D, rise with Space, sink with Shift, and drag to look around. Click an empty spot to steer with the mouse. Esc ends the flight.",
  ],
  "graphFly.hintLocked": [
    "按 W A S D 飞行，空格上升，Shift 下降，移动鼠标环顾。点击打开准星中的笔记，双击飞到它面前。按 Esc 松开鼠标，再按一次退出。",
    "按 W A S D 飛行，空白鍵上升，Shift 下降，移動滑鼠環顧。點一下開啟準星中的筆記，點兩下飛到它面前。按 Esc 放開滑鼠，再按一次離開。",
    "Fly with W A S D, rise with Space, sink with Shift, and look around with the mouse. Click to open the note in the crosshair, or double-click to fly to it. Esc frees the mouse, and Esc again ends the flight.",
  ],
} as const satisfies TextTable
