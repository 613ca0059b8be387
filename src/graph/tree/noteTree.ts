/** Reads a note as a tree of its headings and of the notes that it links to. */

import type { Block, BlockTree } from "#model/blocks/block.ts"
import { kindHolds } from "#model/blocks/blockKinds.ts"
import { childrenOf } from "#model/blocks/treeReading.ts"
import { wikiLinkMarkup } from "#model/content/contentText.ts"
import type { InlineContent } from "#model/content/inlineContent.ts"
import { translate } from "#model/i18n/translate.ts"
import { tableCellsOf } from "#model/kinds/table.ts"
import { isLive, type ObjectRecord } from "#model/objects/objectRecord.ts"

/**
 * Turns the blocks of a note into a tree of headings and links, reduces that tree to a heading
 * level, and writes it as Markdown. buildNoteTree fills mutable drafts and returns them as
 * read-only nodes. foldToLevel then gives a ShownTree, in which some branches are left out and
 * others are only folded. defaultTreeLevel tries the levels in the same way to find a first view
 * for large notes.
 */
export interface TreeNode {
  readonly id: string
  readonly label: string
  readonly kind: "root" | "heading" | "link"
  /** The level of a heading, from 2 to 4. The title has level 1. */
  readonly level?: number
  /** The block that contains the heading or the link. */
  readonly blockId?: string
  /** The id of the linked object. */
  readonly targetId?: string
  /** The linked object has been deleted. */
  readonly missing?: boolean
  readonly children: readonly TreeNode[]
}

/**
 * A node under construction, whose children can still be added.
 */
type Draft = TreeNode & { readonly children: TreeNode[] }

type Objects = ReadonlyMap<string, ObjectRecord>

/**
 * Prefers the label written in the link, then the current title, then the title stored with the
 * link. Empty texts are passed over as well.
 */
const linkLabel = (
  { id, label, title }: { id: string; label?: string; title?: string },
  objects: Objects,
): string => label || objects.get(id)?.title || title || translate("mediaBlock.objectNotFound")

const headingText = (content: InlineContent, objects: Objects): string =>
  content
    .map(node => {
      if (node.type === "text") return node.text
      if (node.type === "hardBreak") return " "
      return node.type === "wikiLink"
        ? linkLabel(node.attrs, objects)
        : translate("tree.blockReference")
    })
    .join("")

/**
 * Gives 1 to 4 for h1 to h4, and 0 for every other block.
 */
const headingLevel = ({ kind }: Block): number => Number(/^h([1-4])$/.exec(kind ?? "")?.[1] ?? 0)

export const buildNoteTree = (
  { id, title }: Pick<ObjectRecord, "id" | "title">,
  tree: BlockTree,
  objects: Objects,
): TreeNode => {
  /** Adds the links of the content as nodes. Returns the first one. */
  const addLinks = (content: InlineContent, parent: Draft, blockId: string, cell = "") => {
    // The index counts all content and not just links. In "see [[A]] or [[B]]" the links have the
    // indexes 1 and 3, so two links to the same object still get different ids.
    const links = content.flatMap((node, index): Draft[] => {
      if (node.type !== "wikiLink") return []
      const target = objects.get(node.attrs.id)
      return [
        {
          id: `link:${blockId}:${cell}:${index}`,
          label: linkLabel(node.attrs, objects),
          kind: "link",
          blockId,
          targetId: node.attrs.id,
          missing: !target || !isLive(target),
          children: [],
        },
      ]
    })
    parent.children.push(...links)
    return links[0]
  }

  const linksOfBlock = (block: Block, parent: Draft) => {
    const { id: blockId } = block
    if (kindHolds(block.kind, "code")) return undefined
    const cells = tableCellsOf(block)
    if (!cells) return addLinks(block.content, parent, blockId)
    // All cells are read before the search starts, so every link of the table is added, although
    // only the first is returned.
    return cells
      .flatMap((row, y) => row.map((cell, x) => addLinks(cell, parent, blockId, `${y}:${x}`)))
      .find(link => link !== undefined)
  }

  const walk = (blockId: string | null, parent: Draft): void => {
    // The open headings among these siblings, with levels rising from first to last. Each call has
    // its own list, so a heading inside a nested block doesn't end a section outside it.
    const headings: { level: number; node: Draft }[] = []
    for (const childId of childrenOf(tree, blockId)) {
      const block = tree.blocks.get(childId)
      if (!block) continue
      const level = headingLevel(block)
      // Closes sections of the same or a deeper level. After h2 A and h3 B, an h2 C closes both
      // and becomes a sibling of A.
      while (level > 0 && headings.length && headings.at(-1)!.level >= level) headings.pop()
      let section = headings.at(-1)?.node ?? parent
      if (level > 0) {
        const heading: Draft = {
          id: `heading:${childId}`,
          label: headingText(block.content, objects) || translate("tree.emptyHeading"),
          kind: "heading",
          level: Math.max(level, 2),
          blockId: childId,
          children: [],
        }
        section.children.push(heading)
        // Keeps the real level, while the node itself has at least 2. So an h2 after an h1 still
        // goes below it, though both nodes have level 2.
        headings.push({ level, node: heading })
        section = heading
      }
      const link = linksOfBlock(block, section)
      // Blocks below a line with links belong to its first link: under "[[A]] and [[B]]", an
      // indented [[C]] becomes a child of A.
      walk(childId, level > 0 ? section : (link ?? section))
    }
  }

  const root: Draft = { id, label: title, kind: "root", children: [] }
  walk(null, root)
  return root
}

const countTreeNodes = ({ children }: TreeNode): number =>
  children.reduce((sum, child) => sum + countTreeNodes(child), 1)

/**
 * Parents come before their children, in the order of the note.
 */
export const treeNodes = (node: TreeNode): TreeNode[] => [node, ...node.children.flatMap(treeNodes)]

// Shows a tree down to one level of headings

export type Folded = ReadonlySet<string>

/** The visible part of a tree, with the ids of its folded nodes. */
export interface ShownTree {
  readonly root: TreeNode
  readonly folded: Folded
}

/** Folds the tree below a level. 0 shows all levels. */
export const foldToLevel = (root: TreeNode, level: number): ShownTree => {
  const folded = new Set<string>()
  if (level === 0) return { root, folded }
  const isKept = (node: TreeNode) => node.kind === "heading" && (node.level ?? 0) <= level
  const shorten = (node: TreeNode): TreeNode => {
    // Where headings of the level exist, links and deeper headings beside them are left out of the
    // copy.
    const kept = node.children.filter(isKept)
    if (kept.length) return { ...node, children: kept.map(shorten) }
    // Otherwise the branch stays complete but folded. The headings inside are folded too, so
    // unfolding shows one step at a time.
    for (const below of treeNodes(node)) {
      if (below.children.length && (below === node || below.kind === "heading"))
        folded.add(below.id)
    }
    return node
  }
  return { root: shorten(root), folded }
}

/** The levels at which folding hides something. */
const expandableLevels = (root: TreeNode): number[] => {
  const count = countTreeNodes(root)
  // Level 1 is always tried. Nodes without a level add nothing.
  const levels = new Set([1, ...treeNodes(root).flatMap(({ level }) => level ?? [])])
  return [...levels]
    .sort((a, b) => a - b)
    .filter(level => {
      const shown = foldToLevel(root, level)
      return shown.folded.size > 0 || countTreeNodes(shown.root) < count
    })
}

/** With more nodes a tree is no overview any more. */
const readableNodes = 40

/**
 * Up to 40 nodes are shown in full. From 41 on, it is the lowest level above 1 that hides
 * something, or all if there is none.
 */
export const defaultTreeLevel = (root: TreeNode): number =>
  countTreeNodes(root) > readableNodes ? (expandableLevels(root).find(level => level > 1) ?? 0) : 0

interface Lookups {
  readonly titleOf: (id: string) => string | undefined
  readonly isTag: (id: string) => boolean
}

/**
 * A line break would end the list item, so "A \n B" becomes "A B".
 */
const singleLine = (text: string): string => text.replace(/\s*[\r\n]+\s*/g, " ").trim()

/** The visible part of the tree as Markdown. */
export const treeToMarkdown = (
  { root, folded }: ShownTree,
  { titleOf, isTag }: Lookups,
): string => {
  const markupOf = ({ label, targetId }: TreeNode): string => {
    const text = singleLine(label)
    if (!targetId) return text
    const title = singleLine(titleOf(targetId) ?? text)
    // A tag is written with # only if its title has no space and the link has no label of its own.
    // Otherwise a link keeps both.
    if (isTag(targetId) && title === text && !/\s/.test(title)) return `#${title}`
    return wikiLinkMarkup({ id: targetId, ...(text !== title && { label: text }) }, () => title)
  }
  // A folded node keeps its own line, but nothing below it is written.
  const linesOf = (node: TreeNode, depth: number): string[] =>
    folded.has(node.id)
      ? []
      : node.children.flatMap(child => [
          `${"  ".repeat(depth)}- ${markupOf(child)}`,
          ...linesOf(child, depth + 1),
        ])
  return [`# ${singleLine(root.label)}`, ...linesOf(root, 0), ""].join("\n")
}
