import { collapseSpace } from "../content/contentText.ts"
import { type Block, rootKey, type TreeView } from "./block.ts"
import { kindCaps } from "./blockKinds.ts"

const noIds: readonly string[] = []

/** The ids of the children in order. Null stands for the top level. */
export const childrenOf = (tree: TreeView, parentId: string | null): readonly string[] =>
  tree.children.get(parentId ?? rootKey) ?? noIds

export const hasChildren = (tree: TreeView, id: string): boolean => childrenOf(tree, id).length > 0

export const siblingsOf = (tree: TreeView, id: string): readonly string[] => {
  const block = tree.blocks.get(id)
  return block ? childrenOf(tree, block.parentId) : noIds
}

/** The index among the siblings, or -1 for a block that doesn't exist. */
export const indexInParent = (tree: TreeView, id: string): number => {
  const siblings = siblingsOf(tree, id)
  // Order keys rise, so a long list is searched by halves. `indexOf` finds blocks with broken keys.
  const key = tree.blocks.get(id)?.sortKey ?? ""
  let [low, high] = [0, siblings.length - 1]
  while (low < high) {
    const middle = (low + high) >> 1
    if (tree.blocks.get(siblings[middle]!)!.sortKey < key) low = middle + 1
    else high = middle
  }
  return siblings[low] === id ? low : siblings.indexOf(id)
}

const siblingAt = (tree: TreeView, id: string, distance: 1 | -1): string | null => {
  const index = indexInParent(tree, id)
  return (index >= 0 && siblingsOf(tree, id)[index + distance]) || null
}

export const previousSibling = (tree: TreeView, id: string): string | null =>
  siblingAt(tree, id, -1)

export const nextSibling = (tree: TreeView, id: string): string | null => siblingAt(tree, id, 1)

/** The ids of all blocks around a block, from its parent to the top. */
export const ancestorsOf = (tree: TreeView, id: string): string[] => {
  const ancestors: string[] = []
  let parentId = tree.blocks.get(id)?.parentId
  while (parentId) {
    ancestors.push(parentId)
    parentId = tree.blocks.get(parentId)?.parentId
  }
  return ancestors
}

export const isAncestor = (tree: TreeView, ancestorId: string, id: string): boolean => {
  let parentId = tree.blocks.get(id)?.parentId
  while (parentId && parentId !== ancestorId) parentId = tree.blocks.get(parentId)?.parentId
  return parentId === ancestorId
}

/**
 * Visits the given blocks and what is under them, parents first. `visit` says whether to go on into
 * the block's children, past them, or to end the walk.
 */
export const walkBlocks = (
  tree: TreeView,
  start: readonly string[],
  visit: (id: string) => "into" | "past" | "end",
): void => {
  const open: { ids: readonly string[]; next: number }[] = [{ ids: start, next: 0 }]
  while (open.length) {
    const level = open.at(-1)!
    const id = level.ids[level.next++]
    if (id === undefined) {
      open.pop()
      continue
    }
    const step = visit(id)
    if (step === "end") return
    if (step === "into") open.push({ ids: childrenOf(tree, id), next: 0 })
  }
}

export const blocksUnder = (tree: TreeView, start: readonly string[]): string[] => {
  const ids: string[] = []
  walkBlocks(tree, start, id => {
    ids.push(id)
    return "into"
  })
  return ids
}

/** The block and everything under it, parents first. */
export const subtreeIds = (tree: TreeView, id: string): string[] =>
  tree.blocks.has(id) ? blocksUnder(tree, [id]) : []

export const descendantIds = (tree: TreeView, id: string): string[] =>
  tree.blocks.has(id) ? blocksUnder(tree, childrenOf(tree, id)) : []

/** All blocks in order, even hidden ones. */
export const documentOrder = (tree: TreeView): string[] => blocksUnder(tree, childrenOf(tree, null))

/** Whether the block's children are hidden. Tabs hide theirs: the open one has a pane of its own. */
export const isCollapsed = ({ kind, collapsed }: Pick<Block, "kind" | "collapsed">): boolean =>
  collapsed || kind === "tabs"

/** Whether the block hides its children in a pane. The block that the pane is zoomed into never does. */
const isClosed = (tree: TreeView, id: string, scope: string | null): boolean => {
  const block = tree.blocks.get(id)
  return block !== undefined && id !== scope && isCollapsed(block)
}

/** A pane that is zoomed into a tab shows only the tab's children. */
const isShownAsScope = (tree: TreeView, scope: string): boolean =>
  tree.blocks.get(scope)?.kind !== "tab"

/**
 * The ids of the blocks that a pane shows, from top to bottom. `scope` is the
 * block that it is zoomed into.
 */
export const visibleBlockIds = (tree: TreeView, scope: string | null): string[] => {
  if (scope !== null && !tree.blocks.has(scope)) return []
  const ids: string[] = []
  walkBlocks(tree, scope === null ? childrenOf(tree, null) : [scope], id => {
    if (id !== scope || isShownAsScope(tree, id)) ids.push(id)
    return isClosed(tree, id, scope) ? "past" : "into"
  })
  return ids
}

/** Whether a pane that is zoomed into `scope` may show and edit the block. */
export const isInScope = (tree: TreeView, scope: string | null, id: string | null): boolean => {
  if (id === null || !tree.blocks.has(id)) return false
  if (scope === null) return true
  return id === scope ? isShownAsScope(tree, id) : isAncestor(tree, scope, id)
}

/** Whether the block is among `visibleBlockIds`, without listing them. */
export const isVisible = (tree: TreeView, scope: string | null, id: string): boolean => {
  if (!isInScope(tree, scope, id)) return false
  for (let at = id; at !== scope; ) {
    const parentId = tree.blocks.get(at)!.parentId
    if (parentId === null) break
    if (isClosed(tree, parentId, scope)) return false
    at = parentId
  }
  return true
}

export const lastVisibleDescendant = (
  tree: TreeView,
  id: string,
  scope: string | null = null,
): string => {
  let last = id
  while (!isClosed(tree, last, scope) && hasChildren(tree, last))
    last = childrenOf(tree, last).at(-1)!
  return last
}

export const previousVisibleBlock = (tree: TreeView, id: string): string | null => {
  const previous = previousSibling(tree, id)
  return previous ? lastVisibleDescendant(tree, previous) : (tree.blocks.get(id)?.parentId ?? null)
}

export const nextAfterSubtree = (tree: TreeView, id: string): string | null => {
  for (let at: string | null | undefined = id; at; at = tree.blocks.get(at)?.parentId) {
    const next = nextSibling(tree, at)
    if (next) return next
  }
  return null
}

export const nextVisibleBlock = (
  tree: TreeView,
  id: string,
  scope: string | null = null,
): string | null =>
  (!isClosed(tree, id, scope) && childrenOf(tree, id)[0]) || nextAfterSubtree(tree, id)

/** The block itself when it is visible, else the nearest one above it that is. */
export const nearestVisibleAncestor = (
  tree: TreeView,
  id: string,
  scope: string | null,
): string | null =>
  [id, ...ancestorsOf(tree, id)].find(candidate => isVisible(tree, scope, candidate)) ?? null

/**
 * The listed blocks that exist and lie under no other listed one, in document order. Edits of a
 * selection act on these. Only child lists that hold or lead to one of them are read.
 */
export const topLevelBlocks = (tree: TreeView, ids: readonly string[]): string[] => {
  const listed = new Set(ids.filter(id => tree.blocks.has(id)))
  const leading = new Set<string>()
  const found: string[] = []
  for (const id of listed) {
    const ancestors = ancestorsOf(tree, id)
    if (ancestors.some(ancestor => listed.has(ancestor))) continue
    found.push(id)
    for (const ancestor of ancestors) leading.add(ancestor)
  }
  if (found.length < 2) return found
  const wanted = new Set(found)
  const ordered: string[] = []
  walkBlocks(tree, childrenOf(tree, null), id => {
    if (wanted.has(id)) ordered.push(id)
    if (ordered.length === wanted.size) return "end"
    return leading.has(id) ? "into" : "past"
  })
  return ordered
}

/** Whether the first block stands above the second in the document. */
export const comesBefore = (tree: TreeView, id: string, otherId: string): boolean => {
  const path = [id, ...ancestorsOf(tree, id)].reverse()
  const otherPath = [otherId, ...ancestorsOf(tree, otherId)].reverse()
  const fork = path.findIndex((step, depth) => step !== otherPath[depth])
  if (fork < 0) return path.length < otherPath.length
  const [step, otherStep] = [path[fork]!, otherPath[fork]]
  return otherStep !== undefined && indexInParent(tree, step) < indexInParent(tree, otherStep)
}

export const hasBodyContent = (
  block: Pick<Block, "content"> & { readonly kind?: string | undefined },
): boolean => {
  const { bodyContent } = kindCaps(block.kind)
  return bodyContent === "text" ? hasWords(block) : bodyContent === "always"
}

const hasWords = ({ content }: Pick<Block, "content">): boolean =>
  content.some(node => node.type !== "text" || /\S/.test(node.text))

/** Whether the block says anything at all. So does a heading, though it is no content of a note. */
export const saysSomething = (block: Parameters<typeof hasBodyContent>[0]): boolean =>
  hasBodyContent(block) || hasWords(block)

const someHasContent = (tree: TreeView, start: readonly string[]): boolean => {
  let found = false
  walkBlocks(tree, start, id => {
    found = hasBodyContent(tree.blocks.get(id)!)
    return found ? "end" : "into"
  })
  return found
}

export const subtreeHasContent = (tree: TreeView, id: string): boolean =>
  someHasContent(tree, childrenOf(tree, id))

export const treeHasContent = (tree: TreeView | undefined): boolean =>
  tree !== undefined && someHasContent(tree, childrenOf(tree, null))

interface OutlineSummaryEntry {
  /** The heading above the text, or an empty text. */
  readonly label: string
  readonly text: string
}

/** The short preview of a note: the first text of each of its first top-level blocks. */
export const summarizeOutline = (
  tree: TreeView | undefined,
  textOf: (block: Block) => string,
  max = 3,
): OutlineSummaryEntry[] => {
  const firstText = (start: readonly string[]): string => {
    let text = ""
    walkBlocks(tree!, start, id => {
      const block = tree!.blocks.get(id)!
      if (hasBodyContent(block)) text = collapseSpace(textOf(block))
      return text ? "end" : "into"
    })
    return text
  }
  const entries: OutlineSummaryEntry[] = []
  for (const id of tree ? childrenOf(tree, null) : []) {
    if (entries.length >= max) break
    const block = tree!.blocks.get(id)!
    const isHeading = kindCaps(block.kind).sectionHeading
    const text = firstText(isHeading ? childrenOf(tree!, id) : [id])
    const label = isHeading ? textOf(block).split(/[:：]/)[0]!.trim() : ""
    if (text) entries.push({ label, text })
  }
  return entries
}
