import {
  type Block,
  type BlockTree,
  extraParts,
  normalizePart,
  treeKey,
} from "#model/blocks/block.ts"
import { kindHolds } from "#model/blocks/blockKinds.ts"
import { childrenOf } from "#model/blocks/treeReading.ts"
import { contentToText, linkText, type TitleOf } from "#model/content/contentText.ts"
import type { InlineContent } from "#model/content/inlineContent.ts"
import { translate } from "#model/i18n/translate.ts"
import { tableCellsOf } from "#model/kinds/table.ts"
import { outlineStore } from "#model/store/outlineStore.ts"

/** Leaves out the text of referenced blocks, which is counted in their own places. */
const ownText = (content: InlineContent, titleOf: TitleOf): string =>
  contentToText(
    content.map(node => (node.type === "blockRef" ? { type: "hardBreak" } : node)),
    attrs => linkText(attrs, titleOf) || (attrs.title ?? ""),
  )

const textsOf = (block: Block, titleOf: TitleOf): string[] => {
  const cells = tableCellsOf(block)
  if (cells) return cells.flatMap(row => row.map(cell => ownText(cell, titleOf)))
  const text = ownText(block.content, titleOf)
  const name = block.props?.title || block.props?.name
  const hasName =
    kindHolds(block.kind, "caption") && typeof name === "string" && name.trim() !== text.trim()
  return hasName ? [text, name] : [text]
}

/** With `rootId` it only counts that block and its children. */
export const countWords = (
  tree: BlockTree,
  rootId: string | null = null,
  titleOf: TitleOf = () => undefined,
): number => {
  let words = 0
  const waiting = rootId ? [rootId] : [...childrenOf(tree, null)]
  for (let id = waiting.pop(); id !== undefined; id = waiting.pop()) {
    const block = tree.blocks.get(id)
    if (block) for (const text of textsOf(block, titleOf)) words += countTextWords(text)
    waiting.push(...childrenOf(tree, id))
  }
  return words
}

/** The number of words as a text, for the note's menu and for native shells. */
export const wordCountLabel = (objectId: string, pane: string): string => {
  const { trees, panes, objects } = outlineStore.getState()
  const count = (key: string, rootId: string | null = null) => {
    const tree = trees.get(key)
    return tree ? countWords(tree, rootId, id => objects.get(id)?.title) : 0
  }
  const shown = panes.get(pane)
  if (shown?.objectId === objectId && shown.scope) {
    const words = count(treeKey(objectId, normalizePart(shown.part)), shown.scope)
    return translate("wordCount.block", { words, count: words })
  }
  const body = count(objectId)
  const parts = extraParts.reduce((sum, part) => sum + count(treeKey(objectId, part)), 0)
  return parts > 0
    ? translate("wordCount.all", { body, all: body + parts, count: body })
    : translate("wordCount.body", { body, count: body })
}

const keycaps = /[#*0-9]\uFE0F?\u20E3/gu

const eastAsian =
  "(?=\\p{L})[\\p{Script=Han}\\p{Script=Hiragana}\\p{Script=Katakana}\\p{Script=Hangul}]"
const letterOrDigit = `(?!${eastAsian})[\\p{L}\\p{Nd}]`
// Words in Persian and Indian scripts contain invisible joiners.
const run = `${letterOrDigit}(?:${letterOrDigit}|[\\p{M}\u200c\u200d])*`
const words = new RegExp(`${eastAsian}|${run}(?:['’״׳-]${run}|(?<=\\p{Nd})\\.\\p{Nd}+)*`, "gu")

/** Scripts that have no spaces between words. */
const unspaced = /[\p{Script=Thai}\p{Script=Lao}\p{Script=Khmer}\p{Script=Myanmar}]+/gu

let segmenter: Intl.Segmenter | undefined

/** Adds spaces between the words, which the browser finds in its dictionaries. */
const spaceWords = (run: string): string => {
  segmenter ??= new Intl.Segmenter("th", { granularity: "word" })
  return ` ${Array.from(segmenter.segment(run), ({ segment }) => segment).join(" ")} `
}

/**
 * Each East Asian character counts as a word. "don't", "well-known" and "3.14" are one word each.
 */
export const countTextWords = (text: string): number =>
  text.replace(keycaps, "").replace(unspaced, spaceWords).match(words)?.length ?? 0
