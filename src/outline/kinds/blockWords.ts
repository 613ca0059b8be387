import type { Block } from "#model/blocks/block.ts"
import { contentSearchText } from "#model/content/contentText.ts"
import type { InlineContent } from "#model/content/inlineContent.ts"
import { labelled } from "#model/i18n/punctuation.ts"
import { tableCellsOf } from "#model/kinds/table.ts"
import { outlineStore } from "#model/store/outlineStore.ts"
import { textOf } from "#shared/lib/textOf.ts"

/** Long enough to recognise the block. */
const longest = 80

const wordsIn = (content: InlineContent): string => {
  const { objects } = outlineStore.getState()
  return contentSearchText(content, id => objects.get(id)?.title)
}

/**
 * A short text that names the block in labels for screen readers; empty when nothing is written in
 * it.
 */
export const blockWords = (block: Block): string => {
  const head = tableCellsOf(block)?.[0]
  const words = head
    ? head.map(wordsIn).filter(Boolean).join(", ")
    : wordsIn(block.content) || textOf(block.props?.name)
  return words.length > longest ? `${words.slice(0, longest)}…` : words
}

/** The label of a control that stands in every row: what it does, and with which block. */
export const controlLabel = (action: string, words: string): string =>
  words ? labelled(action, words) : action
