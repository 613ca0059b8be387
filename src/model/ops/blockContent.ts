import type { Block, BlockProps, TreeView } from "../blocks/block.ts"
import { type BlockKind, isUnitKind, kindCaps, kindHolds } from "../blocks/blockKinds.ts"
import type { TreeDraft } from "../blocks/treeDraft.ts"
import { childrenOf, nextSibling } from "../blocks/treeReading.ts"
import {
  contentMarkupText,
  isContentEmpty,
  joinContent,
  type TitleOf,
  textToContent,
} from "../content/contentText.ts"
import type { InlineContent } from "../content/inlineContent.ts"
import { isTaskLinkBlock } from "../tasks/taskModel.ts"

const isBareText = (content: InlineContent): boolean =>
  content.length < 2 && content.every(node => node.type === "text" && !node.marks?.length)

/** Converts content to the form that a kind needs: code is plain text, with its links written out. */
export const contentForKind = (
  kind: string | null | undefined,
  titleOf: TitleOf,
  ...contents: InlineContent[]
): InlineContent => {
  if (!kindHolds(kind, "code")) return joinContent(...contents)
  const [only] = contents
  if (contents.length === 1 && isBareText(only!)) return only!
  return textToContent(contents.map(content => contentMarkupText(content, titleOf)).join(""))
}

export const isPlainEmpty = ({ kind, content }: Block): boolean => !kind && isContentEmpty(content)

/** An empty line, which can also be one of a list. */
export const isEmptyLine = ({ kind, content }: Block): boolean =>
  kindHolds(kind, "text") && isContentEmpty(content)

/** Whether the block's text is never joined with that of others, as in pictures, tables and tasks. */
export const isUnit = (block: Block): boolean => isUnitKind(block.kind) || isTaskLinkBlock(block)

/**
 * Whether the caret can stand in the block. Other blocks are selected as a whole, and
 * letters are then commands.
 */
export const holdsCaret = (block: Block): boolean =>
  kindHolds(block.kind, "text", "code", "caption") && !isTaskLinkBlock(block)

/** The line to write in: for a heading of a template, the empty line under it. */
export const lineToWriteIn = (tree: TreeView, id: string): string => {
  const line = tree.blocks.get(id)
  if (!line || line.collapsed || !kindCaps(line.kind).sectionHeading) return id
  // Enter on an empty line moves it out from under its heading, so it may be the next sibling.
  const below = childrenOf(tree, id)[0] ?? nextSibling(tree, id)
  return below && isPlainEmpty(tree.blocks.get(below)!) ? below : id
}

/**
 * The first line to write in: a text if there is one, else a caption. On a table, which holds no caret,
 * letters would be commands.
 */
export const firstLineOf = (tree: TreeView, parent: string | null = null): string | undefined => {
  const ids = childrenOf(tree, parent)
  const writable = ids.filter(id => holdsCaret(tree.blocks.get(id)!))
  const first = writable.find(id => !isUnit(tree.blocks.get(id)!)) ?? writable[0] ?? ids[0]
  return first && lineToWriteIn(tree, first)
}

export const blockOfKind = (tree: TreeView, id: string, kind: BlockKind): Block | null => {
  const block = tree.blocks.get(id)
  return block?.kind === kind ? block : null
}

/** Props with one member set, or without it when the value is undefined. */
export const propsWith = (
  props: BlockProps | undefined,
  name: string,
  value: unknown,
): BlockProps => {
  if (value !== undefined) return { ...props, [name]: value }
  const { [name]: _removed, ...others } = props ?? {}
  return others
}

/** The props, or undefined if they are empty. */
export const propsOrNone = (props: BlockProps): BlockProps | undefined =>
  Object.keys(props).length ? props : undefined

/** Sets one member of the props, or takes it away when the value is undefined. */
export const setProp = (
  tree: TreeDraft,
  { id, props }: Block,
  name: string,
  value: unknown,
  now: number,
): boolean => tree.edit(id, { props: propsOrNone(propsWith(props, name, value)) }, now)
