/** Lines of an imported text that are known again when the text is imported another time. */
import { blockIdFor } from "#exchange/deterministicIds.ts"
import type { BlockSpec } from "#model/blocks/block.ts"
import { contentDisplayText } from "#model/content/contentText.ts"
import type { InlineContent } from "#model/content/inlineContent.ts"

export interface ImportedLine extends Omit<BlockSpec, "children"> {
  /** Made of what the line says; `id` is there where links lead to it. */
  readonly textId: string
  readonly text: string
  readonly children: readonly ImportedLine[]
}

type TitleOf = (objectId: string) => string | undefined

export const lineText = (content: InlineContent, titleOf: TitleOf): string =>
  contentDisplayText(content, id => titleOf(id) ?? "").trim()

/** `count`: how many lines above say the same. */
export const textIdOf = (
  objectId: string,
  text: string,
  props: BlockSpec["props"],
  count = 0,
): string => {
  const context = { objectId, part: "notes", templateLabel: "import", salt: String(count) }
  return blockIdFor(context, JSON.stringify([text, props?.assetId, props?.src]))
}

export const importedLines = (
  objectId: string,
  specs: readonly BlockSpec[],
  titleOf: TitleOf,
): ImportedLine[] => {
  const counts = new Map<string, number>()
  const toLine = ({ children = [], ...spec }: BlockSpec): ImportedLine => {
    const text = lineText(spec.content, titleOf)
    const first = textIdOf(objectId, text, spec.props)
    const count = counts.get(first) ?? 0
    counts.set(first, count + 1)
    const textId = count === 0 ? first : textIdOf(objectId, text, spec.props, count)
    return { ...spec, textId, text, children: children.map(toLine) }
  }
  return specs.map(toLine)
}

const wordsOf = (text: string): string[] =>
  text.toLowerCase().match(/[\p{sc=Han}\p{sc=Hiragana}\p{sc=Katakana}]|[\p{L}\p{N}]+/gu) ?? []

/** At least half of the words are still there. */
export const isLaterVersion = (text: string, earlier: string): boolean => {
  const left = new Map<string, number>()
  for (const word of wordsOf(text)) left.set(word, (left.get(word) ?? 0) + 1)
  const words = wordsOf(earlier)
  const kept = words.filter(word => {
    const count = left.get(word) ?? 0
    left.set(word, count - 1)
    return count > 0
  })
  return kept.length > 0 && kept.length * 2 >= words.length
}
