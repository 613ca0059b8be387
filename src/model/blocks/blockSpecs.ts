import { sameValue } from "#shared/lib/sameValue.ts"
import { isContentEmpty, textToContent } from "../content/contentText.ts"
import type { InlineContent } from "../content/inlineContent.ts"
import { type BlockSpec, type BlockTree, emptyTree, type TreeView } from "./block.ts"
import type { BlockKind } from "./blockKinds.ts"
import { TreeDraft } from "./treeDraft.ts"
import { insertSpecs } from "./treeEditing.ts"
import { childrenOf, hasChildren, walkBlocks } from "./treeReading.ts"

export const emptySpec: BlockSpec = { content: [] }

export const blankSpecs: readonly BlockSpec[] = [emptySpec]

/** A heading with an empty line under it to write on. */
export const headingSpec = (kind: BlockKind, content: string | InlineContent): BlockSpec => ({
  content: typeof content === "string" ? textToContent(content) : content,
  kind,
  children: [emptySpec],
})

export const treeFromSpecs = (specs: readonly BlockSpec[], now: number): BlockTree => {
  const draft = new TreeDraft(emptyTree)
  insertSpecs(draft, now, specs, null, 0)
  return draft.finish()?.tree ?? emptyTree
}

export const specsFromTree = (
  tree: TreeView,
  ids: readonly string[],
  keepIds = false,
): BlockSpec[] =>
  ids.flatMap(id => {
    const block = tree.blocks.get(id)
    if (!block) return []
    const parent = hasChildren(tree, id)
    return {
      ...(keepIds && { id }),
      content: block.content,
      ...(block.kind && { kind: block.kind }),
      ...(block.props && { props: block.props }),
      ...(parent && block.collapsed && { collapsed: true }),
      ...(parent && { children: specsFromTree(tree, childrenOf(tree, id), keepIds) }),
    }
  })

/** Whether two outlines say the same; ids and folds don't count. */
export const sameSpecs = (a: readonly BlockSpec[] = [], b: readonly BlockSpec[] = []): boolean =>
  a.length === b.length &&
  a.every((spec, index) => {
    const other = b[index]!
    return (
      (spec.kind ?? null) === (other.kind ?? null) &&
      sameValue(spec.content, other.content) &&
      sameValue(spec.props, other.props) &&
      sameSpecs(spec.children, other.children)
    )
  })

/** Nothing, or one plain empty line. */
export const isBlankSpecs = (specs: readonly BlockSpec[]): boolean =>
  specs.length === 0 ||
  (specs.length === 1 &&
    !specs[0]!.kind &&
    !specs[0]!.content.length &&
    !specs[0]!.children?.length)

export const isBlankTree = (tree: TreeView): boolean => {
  const top = childrenOf(tree, null)
  return top.length < 2 && isBlankSpecs(specsFromTree(tree, top))
}

/** Where the caret goes in a note that was just filled from a template. */
export const firstEmptyBlock = (tree: TreeView): string | null => {
  const top = childrenOf(tree, null)
  let found: string | null = null
  walkBlocks(tree, top, id => {
    const { kind, content } = tree.blocks.get(id)!
    if (!kind && !content.length) found = id
    return found ? "end" : "into"
  })
  return found ?? top[0] ?? null
}

/** The empty line at the end of a pane, if there is one. A click below the outline puts the caret there. */
export const lastEmptyTailBlock = (tree: TreeView, scope: string | null): string | null => {
  const last = childrenOf(tree, scope !== null && tree.blocks.has(scope) ? scope : null).at(-1)
  const block = last === undefined ? undefined : tree.blocks.get(last)
  if (!block || block.kind || hasChildren(tree, block.id)) return null
  return isContentEmpty(block.content) ? block.id : null
}

const lowerHeading: ReadonlyMap<string, BlockKind> = new Map([
  ["h1", "h2"],
  ["h2", "h3"],
  ["h3", "h4"],
])

/** Puts all headings one level lower if one is at the top level, which belongs to the note's title. */
export const demoteHeadings = (specs: readonly BlockSpec[]): readonly BlockSpec[] => {
  const hasTopHeading = (list: readonly BlockSpec[]): boolean =>
    list.some(spec => spec.kind === "h1" || hasTopHeading(spec.children ?? []))
  const demote = (list: readonly BlockSpec[]): readonly BlockSpec[] =>
    list.map(spec => {
      const kind = lowerHeading.get(spec.kind ?? "")
      return {
        ...spec,
        ...(kind && { kind }),
        ...(spec.children && { children: demote(spec.children) }),
      }
    })
  return hasTopHeading(specs) ? demote(specs) : specs
}
