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
} as const satisfies TextTable
