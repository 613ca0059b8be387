/**
 * Earlier versions of a note in the form that the server sends, and how they differ from the
 * present.
 */
import type { HistoryPoint } from "#exchange/historyPoint.ts"
import {
  type Block,
  type BlockSpec,
  normalizePart,
  type ObjectPart,
  objectParts,
  treeKey,
} from "#model/blocks/block.ts"
import { type BlockKind, isUnitKind, knownKind } from "#model/blocks/blockKinds.ts"
import { bySortKey } from "#model/blocks/orderKeys.ts"
import { blocksUnder, childrenOf, saysSomething } from "#model/blocks/treeReading.ts"
import type { InlineContent } from "#model/content/inlineContent.ts"
import { repairContent } from "#model/content/storedContent.ts"
import { formatInTimeZone } from "#model/dates/dayLabels.ts"
import type { MessageKey } from "#model/i18n/messages.ts"
import { currentLanguage, translate } from "#model/i18n/translate.ts"
import type { OutlineState } from "#model/store/outlineState.ts"
import { groupBy } from "#shared/lib/groupBy.ts"
import { isRecord } from "#shared/lib/isRecord.ts"
import { sameValue } from "#shared/lib/sameValue.ts"
import { textOf } from "#shared/lib/textOf.ts"

interface PastText {
  readonly content: InlineContent
  /** Missing for plain text. */
  readonly kind?: string
}

interface PastBlock extends PastText {
  readonly id: string
  readonly parentId: string | null
  readonly part: ObjectPart
  readonly sortKey: string
}

export interface HistorySnapshot {
  readonly title: string | null
  readonly blocks: readonly PastBlock[]
}

/** A version that was set aside because two devices had changed the same text. */
export type HistoryConflict = { readonly id: string; readonly at: string } & (
  | {
      readonly target: "object"
      readonly title: string
      /** Only the properties that differ. */
      readonly properties: Readonly<Record<string, unknown>>
    }
  | ({
      readonly target: "block"
      /** The present text of the block; missing if the block was deleted. */
      readonly current?: PastText
    } & PastText)
)

type Answer = Readonly<Record<string, unknown>>

const records = (value: unknown): readonly Answer[] =>
  Array.isArray(value) ? value.filter(isRecord) : []

const readText = ({ content, kind }: Answer): PastText => ({
  content: repairContent(content ?? []),
  ...(typeof kind === "string" && kind !== "text" && { kind }),
})

export const readHistoryPoints = ({ points }: Answer): readonly HistoryPoint[] =>
  records(points).map(({ at, kind, blocks, object }) => ({
    at: textOf(at),
    kind: textOf(kind),
    blocks: typeof blocks === "number" ? blocks : 0,
    object: object === true,
  }))

export const readHistorySnapshot = ({ object, blocks }: Answer): HistorySnapshot => ({
  title: isRecord(object) && typeof object.title === "string" ? object.title : null,
  blocks: records(blocks).map(block => ({
    ...readText(block),
    id: textOf(block.id),
    parentId: textOf(block.parentId) || null,
    part: normalizePart(block.part),
    sortKey: textOf(block.sortKey),
  })),
})

export const readConflicts = ({ conflicts }: Answer): readonly HistoryConflict[] =>
  records(conflicts).map(conflict => {
    const { title, properties, current } = conflict
    const place = { id: textOf(conflict.id), at: textOf(conflict.at) }
    if (conflict.target === "object") {
      const values = isRecord(properties) ? properties : {}
      return { ...place, target: "object", title: textOf(title), properties: values }
    }
    return {
      ...place,
      target: "block",
      ...readText(conflict),
      ...(isRecord(current) && { current: readText(current) }),
    }
  })

export interface PastNode {
  readonly block: PastBlock
  readonly children: readonly PastNode[]
}

/** Builds the outlines of a snapshot. Blocks whose parent is missing are at the top. */
export const buildPartTrees = (
  blocks: readonly PastBlock[],
): ReadonlyMap<ObjectPart, readonly PastNode[]> => {
  const ids = new Set(blocks.map(({ id }) => id))
  const isTop = ({ parentId }: PastBlock) => parentId === null || !ids.has(parentId)
  const children = groupBy(
    blocks.filter(block => !isTop(block)),
    ({ parentId }) => parentId,
  )
  const toNodes = (siblings: readonly PastBlock[]): readonly PastNode[] =>
    siblings
      .toSorted(bySortKey)
      .map(block => ({ block, children: toNodes(children.get(block.id) ?? []) }))
  const roots = groupBy(blocks.filter(isTop), ({ part }) => part)
  return new Map(
    objectParts.flatMap(part => {
      const top = roots.get(part)
      return top ? [[part, toNodes(top)] as const] : []
    }),
  )
}

/**
 * The chosen blocks as new ones. A snapshot doesn't have the pictures and files of a note, so only
 * what was written with them is taken.
 */
export const copyPastBlocks = (
  nodes: readonly PastNode[],
  chosen: ReadonlySet<string>,
): readonly BlockSpec[] =>
  nodes.flatMap(({ block, children }) => {
    const below = copyPastBlocks(children, chosen)
    const kind = isUnitKind(block.kind) ? undefined : knownKind(block.kind)
    const isEmpty = isUnitKind(block.kind) && !block.content.length
    if (isEmpty || !chosen.has(block.id)) return below
    return {
      content: block.content,
      ...(kind && { kind }),
      ...(below.length > 0 && { children: below }),
    }
  })

/** The loaded blocks of a note. */
export const presentBlocks = (
  { trees }: Pick<OutlineState, "trees">,
  objectId: string,
): ReadonlyMap<string, Block> =>
  new Map(objectParts.flatMap(part => [...(trees.get(treeKey(objectId, part))?.blocks ?? [])]))

/** Blocks of a snapshot that were deleted or changed since. */
export const changedBlockIds = (
  past: readonly PastBlock[],
  present: ReadonlyMap<string, Pick<Block, "content" | "kind">>,
): ReadonlySet<string> => {
  const isSame = ({ id, content, kind }: PastBlock) => {
    const block = present.get(id)
    return block && (block.kind ?? "text") === (kind ?? "text") && sameValue(block.content, content)
  }
  return new Set(past.filter(block => !isSame(block)).map(({ id }) => id))
}

/**
 * The blocks that a restore would remove, as the snapshot doesn't have them. In the order of the
 * note.
 */
export const goneBlocks = (
  past: readonly Pick<PastBlock, "id">[],
  { trees }: Pick<OutlineState, "trees">,
  objectId: string,
): readonly Block[] => {
  const kept = new Set(past.map(({ id }) => id))
  return objectParts.flatMap(part => {
    const tree = trees.get(treeKey(objectId, part))
    if (!tree) return []
    return blocksUnder(tree, childrenOf(tree, null)).flatMap(id => {
      const block = tree.blocks.get(id)!
      return kept.has(id) || !saysSomething(block) ? [] : [block]
    })
  })
}

const kindKeys: Readonly<Record<string, MessageKey>> = {
  import: "history.kindImport",
  merge: "history.kindMerge",
  restore: "history.kindRestore",
}

export const historyPointLabel = ({ kind, blocks, object }: HistoryPoint): string => {
  if (Object.hasOwn(kindKeys, kind)) return translate(kindKeys[kind]!)
  if (!blocks) return translate("history.editedObject")
  return translate(object ? "history.editedBoth" : "history.editedBlocks", { count: blocks })
}

export const formatHistoryTime = (at: string): string => {
  const time = Date.parse(at)
  if (Number.isNaN(time)) return at
  const isThisYear = new Date(time).getFullYear() === new Date().getFullYear()
  return formatInTimeZone(
    time,
    {
      ...(!isThisYear && { year: "numeric" }),
      month: "short",
      day: "numeric",
      hour: "2-digit",
      minute: "2-digit",
    },
    currentLanguage(),
  )
}

const kindLabels: Readonly<Partial<Record<BlockKind, MessageKey>>> = {
  image: "history.mediaImage",
  file: "history.mediaFile",
  audio: "history.mediaFile",
  video: "history.mediaFile",
  diagram: "history.mediaDiagram",
}

/** The label for blocks of which only the kind can be shown. Tabs show their text instead. */
export const kindLabel = (kind: string): MessageKey | null => {
  const known = knownKind(kind)
  if (!isUnitKind(known) || known === "tab") return null
  return kindLabels[known!] ?? "history.mediaOther"
}
