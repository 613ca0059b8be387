import { PersistentMap } from "#shared/lib/persistentMap.ts"
import type { InlineContent } from "../content/inlineContent.ts"
import { limits } from "../limits.ts"
import type { BlockKind } from "./blockKinds.ts"

/** A line of an outline: a paragraph, or something with a structure of its own, such as a table. */
export interface Block {
  readonly id: string
  /** Null at the top level. */
  readonly parentId: string | null
  /** The order among the siblings, as a text. Empty only until the new block has its place. */
  readonly sortKey: string
  readonly content: InlineContent
  /** Whether the children are hidden. */
  readonly collapsed: boolean
  readonly createdAt: number
  readonly lastUpdated: number
  /**
   * Absent for a plain text block. A newer version may have stored a kind that is unknown here: it is
   * kept, and treated as text.
   */
  readonly kind?: BlockKind
  /** Settings of the kind. */
  readonly props?: BlockProps
}

export type BlockProps = Readonly<Record<string, unknown>>

/** The most bytes that a character takes, as Chinese ones do. */
const longestCharacter = 3

export const isValueTooLong = (json: string): boolean =>
  json.length > limits.value ||
  (json.length * longestCharacter > limits.value &&
    new TextEncoder().encode(json).length > limits.value)

/** The parent key of top-level blocks. */
export const rootKey = "__root__"

/** The part of a tree that is needed to read it. A `BlockTree` and a `TreeDraft` both have it. */
export interface TreeView {
  readonly blocks: ReadonlyMap<string, Block>
  /** Ordered child ids by parent id; an absent list means no children. */
  readonly children: ReadonlyMap<string, readonly string[]>
}

/** One outline body of an object. Changed only by tree operations, through a `TreeDraft`. */
export interface BlockTree extends TreeView {
  readonly blocks: PersistentMap<Block>
  readonly children: PersistentMap<readonly string[]>
  /**
   * The tree is shown, but nothing of it is stored: it is a placeholder, or a part made from its
   * skeleton. The first edit drops this mark, and all blocks are saved.
   */
  readonly isUnwritten?: true
}

export const emptyTree: BlockTree = {
  blocks: PersistentMap.empty(),
  children: PersistentMap.from([[rootKey, []]]),
}

/**
 * A block with its children, as templates, paste, import and conversion carry them
 * from one outline to another.
 */
export interface BlockSpec {
  readonly id?: string
  readonly content: InlineContent
  readonly kind?: BlockKind
  readonly props?: BlockProps
  readonly collapsed?: boolean
  readonly children?: readonly BlockSpec[]
}

/** Where an operation puts the caret. Offsets count in the text form of the content. */
export interface CaretFocus {
  readonly id: string
  readonly at: "start" | "end" | number
}

/** The visible blocks from one to another, in either direction. */
export interface BlockRange {
  readonly anchor: string
  readonly head: string
}

export type ObjectPart = "notes" | "agency" | "reference"

export const objectParts: readonly ObjectPart[] = ["notes", "agency", "reference"]

/** The parts of a note from the top of its page to the bottom. Find goes through them in this order. */
export const findPartOrder: readonly ObjectPart[] = ["agency", "notes", "reference"]

/** The parts beyond the main body. */
export const extraParts: readonly ObjectPart[] = ["agency", "reference"]

export const isPartName = (name: unknown): name is ObjectPart =>
  objectParts.includes(name as ObjectPart)

export const normalizePart = (name: unknown): ObjectPart => (isPartName(name) ? name : "notes")

export const treeKey = (objectId: string, part: ObjectPart): string =>
  part === "notes" ? objectId : `${objectId}#${part}`

export const parseTreeKey = (key: string): { objectId: string; part: ObjectPart } => {
  const at = key.lastIndexOf("#")
  const part = at < 0 ? null : key.slice(at + 1)
  return isPartName(part) ? { objectId: key.slice(0, at), part } : { objectId: key, part: "notes" }
}
