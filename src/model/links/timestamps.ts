import type { Block, TreeView } from "../blocks/block.ts"
import { isVideoFileBlock } from "./mediaFiles.ts"

/** "1:02:03" or "2:03", not inside a longer run of digits and colons. */
const timestamp = /(?<![\d:])(?:(\d{1,2}):([0-5]\d)|(\d{1,2})):([0-5]\d)(?![\d:])/g

export interface TimestampRun {
  readonly text: string
  /** Present when the run is a time stamp. */
  readonly seconds?: number
}

/** The text in runs that together give it again. */
export const splitTimestamps = (text: string): TimestampRun[] => {
  const runs: TimestampRun[] = []
  let end = 0
  for (const match of text.matchAll(timestamp)) {
    const [stamp, hours = 0, minutes, shortMinutes, seconds] = match
    if (match.index > end) runs.push({ text: text.slice(end, match.index) })
    runs.push({
      text: stamp,
      seconds: +hours * 3600 + +(minutes ?? shortMinutes!) * 60 + +seconds!,
    })
    end = match.index + stamp.length
  }
  if (end < text.length || !runs.length) runs.push({ text: text.slice(end) })
  return runs
}

export const hasTimestamp = (text: string): boolean => text.search(timestamp) >= 0

const isVideoBlock = (block: Block | undefined): boolean =>
  block?.kind === "video" || isVideoFileBlock(block)

/** The video that the time stamps of a block belong to: the nearest one above it. */
export const videoAncestor = (tree: TreeView, blockId: string): string | null => {
  const block = tree.blocks.get(blockId)
  if (isVideoBlock(block)) return null
  let parentId = block?.parentId
  while (parentId) {
    const parent = tree.blocks.get(parentId)
    if (isVideoBlock(parent)) return parentId
    parentId = parent?.parentId
  }
  return null
}
