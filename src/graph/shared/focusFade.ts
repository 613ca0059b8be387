/** Notes and links that have nothing to do with the one that is looked at step back. */
import { mixToward } from "./focusMotion.ts"
import type { SceneLink, SceneNode } from "./sceneGraph.ts"

const dimmed = 0.2

const fadeToward = (fade: number, target: number, kept: number): number =>
  Math.abs(fade - target) > 0.004 ? mixToward(fade, target, kept) : target

/** `frames` is the time in sixtieths of a second. Answers whether anything fades. */
export const fadeNodes = (
  nodes: readonly SceneNode[],
  emphasised: SceneNode | null,
  second: SceneNode | null,
  frames: number,
): boolean => {
  const kept = 0.9 ** frames
  let isFading = false
  for (const node of nodes) {
    const isClear =
      !emphasised || node === emphasised || node === second || emphasised.near.has(node)
    const target = isClear ? 1 : dimmed
    if (node.fade === target) continue
    node.fade = fadeToward(node.fade, target, kept)
    isFading = true
  }
  return isFading
}

export const fadeLinks = (
  links: readonly SceneLink[],
  emphasised: SceneNode | null,
  frames: number,
): boolean => {
  const kept = 0.9 ** frames
  let isFading = false
  for (const link of links) {
    const isClear = !emphasised || link.source === emphasised || link.target === emphasised
    const target = isClear ? 1 : dimmed
    if (link.fade === target) continue
    link.fade = fadeToward(link.fade, target, kept)
    isFading = true
  }
  return isFading
}
