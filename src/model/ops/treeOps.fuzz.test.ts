/*
 * Applies seeded sequences of random edits to a block tree and checks after each one that the tree
 * is whole, the content normalized, the times right and the inverse patches exact. argumentsOf
 * draws arguments from the current tree, tryEdit applies one edit and checks it, and the test
 * collects the changes, undoes them from last to first and redoes them in order. The generator in
 * `random` is shared state: the helpers, Math.random and the test all draw from it, so adding or
 * reordering a draw changes what a seed produces.
 */
import { afterEach, beforeEach, expect, test, vi } from "vitest"
import { diffMaps, type PersistentMap } from "#shared/lib/persistentMap.ts"
import { sameValue } from "#shared/lib/sameValue.ts"
import { createRandom } from "../../../harness/random.ts"
import { type Block, type BlockSpec, type BlockTree, rootKey } from "../blocks/block.ts"
import type { BlockKind } from "../blocks/blockKinds.ts"
import { treeFromSpecs } from "../blocks/blockSpecs.ts"
import { isValidSortKey } from "../blocks/orderKeys.ts"
import { applyTreePatches, type TreeChange, TreeDraft } from "../blocks/treeDraft.ts"
import { setLastHeard } from "../blocks/treeEditing.ts"
import { documentOrder, isVisible } from "../blocks/treeReading.ts"
import { contentPlainText, joinContent } from "../content/contentText.ts"
import type { InlineContent, InlineMark, InlineNode } from "../content/inlineContent.ts"
import { tabsSpec } from "../kinds/calloutsAndTabs.ts"
import { tableCellsOf, tableText } from "../kinds/table.ts"
import { applyTreeOp } from "./applyTreeOp.ts"
import type { TreeOp, TreeOpArguments, TreeOpType } from "./treeOp.ts"

/** More runs: `FUZZ_SEEDS=1000-3000 npx vitest run treeOps.fuzz`. */
const [firstSeed = 1, lastSeed = firstSeed] = (process.env.FUZZ_SEEDS ?? "1-8")
  .split("-")
  .map(Number)

/**
 * The value here only fills the variable until a test sets the generator for its seed. The helpers
 * read the variable when called, so they follow that change.
 */
let random = createRandom(0)
let lastId = 0

// The mock reads `random` at call time. It is installed before the test body replaces the
// generator, and would otherwise stay bound to the old one.
beforeEach(() => {
  vi.spyOn(Math, "random").mockImplementation(() => random.next())
  // Five parts joined by dashes satisfy the declared return type of randomUUID. The counter is
  // never reset, so no id comes up twice.
  vi.spyOn(crypto, "randomUUID").mockImplementation(() => `id-0-0-0-${++lastId}`)
})
afterEach(() => void vi.restoreAllMocks())

const below = (limit: number): number => random.below(limit)
const chance = (share: number): boolean => random.next() < share
const pick = <Item>(items: readonly Item[]): Item => random.pick(items)
/**
 * Makes from zero to `most` items. The + 1 lets `most` itself be drawn, because the limit is
 * excluded.
 */
const some = <Item>(most: number, make: () => Item): Item[] =>
  Array.from({ length: below(most + 1) }, make)

/**
 * Several words are edge cases: "foofoo" holds two matches side by side, "  " is blank without
 * being empty, and "İ" becomes two code units in lower case, which shifts offsets in a search that
 * ignores case.
 */
const words = ["a", "foo", "bar baz", "  ", "İzmir", "foofoo", "[[x]]", "https://example.org/a.png"]
const marks: readonly InlineMark[] = [
  { type: "bold" },
  { type: "code" },
  { type: "link", attrs: { href: "https://example.org/" } },
  { type: "highlight", attrs: { color: "#fef08a" } },
]

/**
 * Goes through joinContent because checkContent demands that joining a block's content once more
 * returns the very same array.
 */
const someContent = (): InlineContent =>
  joinContent(
    some(3, (): InlineNode => {
      if (chance(0.7)) {
        const text = pick(words)
        return chance(0.3) ? { type: "text", text, marks: [pick(marks)] } : { type: "text", text }
      }
      return pick<InlineNode>([
        { type: "hardBreak" },
        { type: "wikiLink", attrs: { id: pick(["x", "y"]) } },
        { type: "blockRef", attrs: { id: "b" } },
      ])
    }),
  )

/**
 * The cast is unchecked, so a misspelled kind in these lists still compiles.
 */
const kindsIn = (names: string) => names.split(" ") as BlockKind[]
const textKinds = kindsIn(
  "h1 h2 h3 h4 quote callout todo done divider numbered bullet task guideStep",
)
const mediaKinds = kindsIn("image file audio video bookmark tweet webembed embed query diagram")

/**
 * Blocks at depth 0, 1 and 2 may get children, so an outline starts at most four levels deep. The
 * chances below apply one after the other: 50% of blocks are plain, 30% (0.5 × 0.6) get a text
 * kind, 8% (0.2 × 0.4) are media, and tabs, tables and code share the remaining 12%. Tabs and
 * tables drop the children drawn here.
 */
const someSpec = (depth = 0): BlockSpec => {
  const children = depth < 3 && chance(0.4) ? some(3, () => someSpec(depth + 1)) : []
  const content = someContent()
  const under = children.length ? { children, collapsed: chance(0.3) } : {}
  if (chance(0.5)) return { content, ...under }
  if (chance(0.6)) return { content, kind: pick(textKinds), ...under }
  if (chance(0.4)) return { content, kind: pick(mediaKinds), props: { src: pick(words) }, ...under }
  if (chance(0.4)) return tabsSpec(["One", "Two"])
  if (chance(0.5)) {
    // One to three rows of two cells. The content is derived from the same cells, since
    // checkContent compares the two.
    const cells = Array.from({ length: 1 + below(3) }, () => [someContent(), someContent()])
    return { content: tableText(cells), kind: "table", props: { cells } }
  }
  const text = pick(words)
  // One run without marks, the only form of non-empty content that checkContent accepts for code.
  return { content: [{ type: "text", text }], kind: "code", props: { lang: "bash" }, ...under }
}
const someSpecs = (): BlockSpec[] => some(4, () => someSpec())

/** Random arguments for every operation: mostly sensible blocks, sometimes ones that don't exist. */
const argumentsOf = (tree: BlockTree): { [Type in TreeOpType]: () => TreeOpArguments[Type] } => {
  const ids = documentOrder(tree)
  const ofKind = (kind: string) => ids.filter(id => tree.blocks.get(id)!.kind === kind)
  // One id in fifty names no block, and so does each id drawn from an empty tree. Handlers must
  // cope with both.
  const anyId = (): string => (chance(0.02) || !ids.length ? "unknown" : pick(ids))
  // One draw in ten ignores the kind, as does each draw when the tree has no block of it, so
  // handlers also meet blocks they are not meant for.
  const idOf = (kind: string): string =>
    chance(0.1) || !ofKind(kind).length ? anyId() : pick(ofKind(kind))
  // Four times in ten the ids are scattered: any order, repeats possible, perhaps none. Otherwise
  // they are up to four neighbours in document order, like a real selection, which can hold a
  // parent together with its children. Near the end the run is cut short: with ten ids and a start
  // at 9 it has one.
  const anyIds = (): string[] => {
    if (chance(0.4)) return some(5, anyId)
    const from = below(ids.length)
    return ids.slice(from, from + 1 + below(4))
  }
  const anyIcon = () => pick([null, "★", " "])
  // A fraction and NaN are among the sizes, so that handlers also meet values that are no whole
  // pixels.
  const anySize = () => pick([null, 120, 480.4, Number.NaN])
  // Rows run from 0 to 2 while a generated table may have a single row, so a cell can lie outside
  // its table.
  const cell = () => ({ row: below(3), column: below(2) })
  const around = () => ({ id: anyId(), before: someContent(), after: someContent() })
  const kind = () => pick<BlockKind | null>([null, "code", ...textKinds])
  // The mapped return type makes the compiler ask for an entry here whenever an operation is
  // added. The entries are functions so that only the chosen operation draws from the generator.
  return {
    fold: () => ({
      ids: anyIds(),
      mode: pick(["targets", "all", "level"]),
      collapsed: pick([true, false, "toggle"]),
    }),
    // About one entry in ten names the block before it in document order as its parent; the first
    // block has none before it and keeps its own. Parents still come before their children, so
    // these entries never form a cycle.
    repairHierarchy: () => ({
      entries: ids.map((id, index) => ({
        id,
        parentId: index && chance(0.1) ? ids[index - 1]! : tree.blocks.get(id)!.parentId,
      })),
    }),
    normalizeHeadings: () => ({}),
    importBlocks: () => ({ blocks: someSpecs() }),
    setTableCell: () => ({ id: idOf("table"), ...cell(), content: someContent() }),
    fillTableCells: () => ({
      id: idOf("table"),
      ...cell(),
      cells: [
        [someContent(), []],
        [someContent(), someContent()],
      ],
    }),
    tableAxis: () => ({
      id: idOf("table"),
      axis: pick(["row", "column"]),
      index: below(3),
      remove: chance(0.5),
    }),
    setTableWidths: () => ({ id: idOf("table"), widths: pick([null, [1, 3], [0, 1]]) }),
    setTableHeader: () => ({
      id: idOf("table"),
      which: pick(["row", "column"]),
      on: chance(0.5),
    }),
    setTableCellColor: () => ({ id: idOf("table"), ...cell(), color: pick([null, "#fef08a"]) }),
    insertMedia: () => ({
      id: anyId(),
      blocks: some(2, () => ({ content: [], kind: pick(mediaKinds) })),
      place: pick([undefined, "replaceEmpty", "before", "after"]),
      writeOn: chance(0.5),
    }),
    insertTemplate: () => ({ id: anyId(), blocks: someSpecs() }),
    imageFromLink: () => ({ id: anyId(), src: pick(words) }),
    linkDisplay: () => ({
      id: anyId(),
      as: pick(["link", "video", "bookmark", "webembed"]),
      writeOn: chance(0.5),
    }),
    describeLink: () => ({ id: idOf("bookmark"), src: pick(words), meta: { title: pick(words) } }),
    linkToEmbed: () => ({ id: anyId(), objectId: "x" }),
    setEmbedView: () => ({ id: idOf("embed"), viewId: pick([null, "v1", "v2"]) }),
    setPreviewRows: () => ({ id: idOf("query"), rows: pick([undefined, 5, 7, 10]) }),
    setEmbedDisplay: () => ({ id: idOf("embed"), display: pick(["card", "expanded"]) }),
    setQuery: () => ({ id: idOf("query"), query: { layout: pick(["table", "list"]) } }),
    queryToEmbed: () => ({ id: idOf("query"), databaseId: "x" }),
    setFrameHeight: () => ({ id: idOf("webembed"), height: anySize() }),
    setPdfPreview: () => ({ id: idOf("file"), open: chance(0.5), height: anySize() }),
    setDiagram: () => ({ id: idOf("diagram"), save: { text: pick(words) } as never }),
    setImageWidth: () => ({ id: idOf("image"), width: anySize() }),
    leaveMedia: () => ({ id: idOf("image") }),
    appendBlock: () => ({}),
    commitTask: () => ({ id: idOf("task"), objectId: "x" }),
    // Both sides are empty in at least 40% of the draws, because split drops a kind or outdents
    // only then, and random content would seldom get there.
    split: () => {
      const empty = { id: anyId(), before: [], after: [] }
      return { ...(chance(0.4) ? empty : around()), bulletAsPlain: chance(0.5) }
    },
    mergeIntoPrevious: () => ({ id: anyId() }),
    indent: () => ({ ids: anyIds() }),
    outdent: () => ({ ids: anyIds() }),
    moveUp: () => ({ ids: anyIds() }),
    moveDown: () => ({ ids: anyIds() }),
    toggleCollapse: () => ({ id: anyId() }),
    delete: () => ({ ids: anyIds() }),
    setContent: () => ({ id: anyId(), content: someContent() }),
    writeOver: () => ({ ids: anyIds(), content: someContent() }),
    paste: () => ({ ...around(), blocks: someSpecs() }),
    insertAfter: () => ({ afterId: anyId(), blocks: someSpecs() }),
    // `from` is at most 2 and `to` at least 3, so the range is never reversed, but it may reach
    // past the end of a short text.
    moveText: () => ({
      id: anyId(),
      from: below(3),
      to: 3 + below(3),
      targetId: anyId(),
      at: below(5),
      copies: below(2) === 1,
    }),
    applyTemplate: () => ({ blocks: someSpecs() }),
    swapTemplate: () => ({ blocks: someSpecs(), known: [someSpecs()] }),
    setKind: () => ({ ids: anyIds(), kind: kind(), lang: pick([undefined, "go"]) }),
    applyMarkdownKind: () => ({ id: anyId(), kind: kind() ?? "quote", content: someContent() }),
    addTab: () => ({ tabsId: idOf("tabs"), name: pick(words), after: idOf("tab") }),
    renameTab: () => ({ id: idOf("tab"), name: pick(words) }),
    removeTab: () => ({ id: idOf("tab") }),
    moveTab: () => ({ id: idOf("tab"), delta: pick([-1, 1]) }),
    moveTabTo: () => ({ id: idOf("tab"), to: below(3) }),
    setTabIcon: () => ({ id: idOf("tab"), icon: anyIcon() }),
    fillTab: () => ({ id: idOf("tab") }),
    setCallout: () => ({ id: idOf("callout"), callout: pick(["note", "tip", "other"]) }),
    setCalloutIcon: () => ({ id: idOf("callout"), icon: anyIcon() }),
    setCodeLang: () => ({ id: idOf("code"), lang: pick(["go", "mermaid"]) }),
    setCodeView: () => ({ id: idOf("code"), view: pick(["code", "both", "diagram"]) }),
    exitCode: () => ({ id: idOf("code") }),
    makeDivider: () => ({ id: anyId() }),
    toggleTodo: () => ({ ids: anyIds() }),
    toggleHighlight: () => ({ ids: anyIds(), color: pick([undefined, "#bbf7d0"]) }),
    moveBlocks: () => ({
      ids: anyIds(),
      targetId: anyId(),
      place: pick(["before", "after", "child"]),
    }),
    linkMention: () => ({ id: anyId(), text: "foo", targetId: "x" }),
    linkMentions: () => ({ items: some(3, () => ({ id: anyId(), text: "a" })), targetId: "y" }),
    // `expected` is cut from the current text so that it agrees with the position. String.replace
    // would expand "$&" to the matched text, so this replacement shows whether a handler inserts
    // it literally.
    replaceMatch: () => {
      const id = anyId()
      const text = contentPlainText(tree.blocks.get(id)?.content ?? [])
      const from = below(text.length)
      return { id, from, to: from + 1, expected: text.slice(from, from + 1), replacement: "$&" }
    },
    replaceAllMatches: () => ({ query: "foo", replacement: pick(["", "b"]), matchCase: false }),
  }
}

/**
 * Checks the child lists against the blocks: each parent exists, each block names the parent that
 * lists it, no block is listed twice, and the sort keys rise strictly within a list. Top-level
 * blocks have no parentId and belong under rootKey.
 */
const checkTree = (tree: BlockTree): void => {
  const listed = new Set<string>()
  for (const [parent, ids] of tree.children) {
    expect(parent === rootKey || tree.blocks.has(parent), `parent ${parent}`).toBe(true)
    let lastKey = ""
    for (const id of ids) {
      const block = tree.blocks.get(id)
      expect(block?.parentId ?? rootKey, `parent of ${id}`).toBe(parent)
      expect(listed.has(id), `${id} twice`).toBe(false)
      listed.add(id)
      // Storage knows the order by these keys alone.
      const key = block!.sortKey
      expect(isValidSortKey(key) && key > lastKey, `${lastKey} before ${key}`).toBe(true)
      lastKey = key
    }
  }
  // Equal sizes prove that no block is missing from the lists. Two blocks that are each other's
  // parent would still pass, so the next line also demands that a walk from the root reaches every
  // block.
  expect(listed.size).toBe(tree.blocks.size)
  expect(documentOrder(tree).length, "reachable blocks").toBe(tree.blocks.size)
}

const checkContent = (block: Block): void => {
  const { kind, content } = block
  // toBe compares identity: joinContent has to hand back the same array when there is nothing to
  // join.
  expect(joinContent(content), "runs joined").toBe(content)
  if (kind === "code") {
    expect(content.length).toBeLessThan(2)
    for (const node of content) expect(node).toEqual({ type: "text", text: expect.any(String) })
  }
  // A table stores its text twice, in the cells and as content, and an edit to one must update the
  // other.
  const cells = kind === "table" && tableCellsOf(block)
  if (cells) expect(content).toEqual(tableText(cells))
}

/**
 * Drops `collapsed` as well as the time, so two versions that are equal after this differ at most
 * in those two.
 */
const withoutTimes = ({ lastUpdated, collapsed, ...members }: Block) => members

const checkChange = (op: TreeOp, before: BlockTree, after: BlockTree, now: number): void => {
  diffMaps(before.blocks, after.blocks, (id, old, block) => {
    if (!block) return
    checkContent(block)
    if (!old) return
    // An edit that changes nothing must keep the old block object, or the change would list a
    // block that is the same as before.
    expect(sameValue(old, block), `${id} is an equal copy`).toBe(false)
    // A fold is no edit of the block. One last changed at 5 and folded at 12 keeps 5, while new
    // content or a new parent at 12 gives it 12.
    const isFold = sameValue(withoutTimes(old), withoutTimes(block))
    // An empty list item that Enter makes plain text keeps its time; tabs count as changed by a new one.
    if (op.type !== "split" && op.type !== "addTab")
      expect(block.lastUpdated).toBe(isFold ? old.lastUpdated : now)
  })
}

/**
 * Compares the entries that differ after passing both through `shown`, so a caller can hide
 * members that may differ. For a key that one map lacks, `shown` gets undefined.
 */
const expectSameMap = <V>(
  a: PersistentMap<V>,
  b: PersistentMap<V>,
  shown: (value: V | undefined) => unknown = value => value,
): void => diffMaps(a, b, (key, before, after) => expect(shown(after), key).toEqual(shown(before)))

/**
 * `shown` applies to the blocks alone; the child lists have to match in full.
 */
const expectSameTree = (a: BlockTree, b: BlockTree, shown?: (block?: Block) => unknown): void => {
  expectSameMap(a.blocks, b.blocks, shown)
  expectSameMap(a.children, b.children)
}

/**
 * Lets undefined through, so a missing block still differs from a present one.
 */
const withoutFold = (block?: Block) => block && { ...block, collapsed: null }

/**
 * Runs one operation on a fresh draft. `hint` is what the handler returned, and `change` is null
 * when the draft ends up with no difference.
 */
const edit = (tree: BlockTree, op: TreeOp, scope: string | null, now: number) => {
  const draft = new TreeDraft(tree)
  const hint = applyTreeOp(draft, op, { scope, now, titleOf: id => `Title ${id}` })
  return { hint, change: draft.finish() }
}

/** Runs one random edit, checks its effect, and returns the change, if there was one. */
const tryEdit = (tree: BlockTree, now: number): TreeChange | null => {
  const choices = argumentsOf(tree)
  const type = pick(Object.keys(choices) as TreeOpType[])
  const op = { type, ...choices[type]() } as TreeOp
  // Three edits in ten happen zoomed into a random block, which then acts as the top of the
  // visible outline.
  const scope = chance(0.3) && tree.blocks.size ? pick(documentOrder(tree)) : null
  try {
    const { hint, change } = edit(tree, op, scope, now)
    if (!change) return null
    // A falsy hint means that the handler refused, and a refusal must leave the tree alone. Paste
    // and delete are exempt from this rule.
    if (type !== "paste" && type !== "delete") expect(hint, "refused, but changed").toBeTruthy()
    checkTree(change.tree)
    checkChange(op, tree, change.tree, now)
    // Undoing right away must restore everything, folds and times included, so no `shown` is
    // passed here.
    expectSameTree(applyTreePatches(change.tree, change.inversePatches), tree)
    // An operation that names no block yields an empty list, which counts as visible below.
    const targets = "ids" in op ? (op.ids ?? []) : "id" in op ? [op.id] : []
    // The caret is checked only if the zoomed block survived the edit and the targets were visible
    // before it. A caret in a hidden place says nothing when the edit itself began in one.
    const isZoomed = scope === null || change.tree.blocks.has(scope)
    const isSeen = isZoomed && targets.every(id => isVisible(tree, scope, id))
    if (isSeen && hint && typeof hint === "object" && "id" in hint) {
      expect(isVisible(change.tree, scope, hint.id), "the caret's block is shown").toBe(true)
    }
    return change
  } catch (error) {
    // The random parents can ask for a hierarchy that the repair rejects. That is a valid outcome,
    // and the unfinished draft is simply dropped.
    if (type === "repairHierarchy" && String(error).includes("errors.repair")) return null
    // Together with the seed in the test name, the edit number leads back to the failing step.
    // JSON.stringify prints NaN as null and leaves out undefined members, so the printed operation
    // can differ from the one that ran.
    throw new Error(`edit ${now} in ${scope}: ${JSON.stringify(op)}`, { cause: error })
  }
}

/**
 * Both ends are included: "1-8" gives eight tests, and a single number such as "5" gives one.
 */
const seeds = Array.from({ length: lastSeed - firstSeed + 1 }, (_, index) => firstSeed + index)

test.each(seeds)("any edits keep an outline whole and can be undone and redone, seed %i", seed => {
  // Has to come before the first draw, or the starting outline would not depend on the seed.
  random = createRandom(seed)
  // Every other outline is written offline from the hundredth edit on.
  setLastHeard(() => (seed % 2 ? null : 100))
  // An empty line and up to eight more blocks with their children, all written at time 0. Edits
  // count from 1, so their times differ from those of the start.
  const start = treeFromSpecs([{ content: [] }, ...someSpecs(), ...someSpecs()], 0)
  const changes: TreeChange[] = []
  let tree = start
  // `now` is both the clock and the number of the edit. A refused edit uses up its number and
  // leaves the tree as it was.
  for (let now = 1; now <= 300; now++) {
    const change = tryEdit(tree, now)
    if (change) changes.push(change)
    tree = change?.tree ?? tree
  }
  const end = tree
  // Folds are no steps, and undo must work around them.
  const foldSome = () => {
    const fold = { type: "fold", mode: "level", collapsed: "toggle" } as const
    // The change is not recorded, so the patches that follow meet folds they know nothing about.
    // Should a fold stamp a time, the 0 passed here would show up in the final comparison, which
    // hides only `collapsed`.
    if (chance(0.2)) tree = edit(tree, fold, null, 0).change?.tree ?? tree
  }
  // Each inverse patch fits only the tree its edit produced, hence the reverse order. toReversed
  // returns a copy, and `changes` stays in order for the redo.
  for (const { inversePatches } of changes.toReversed()) {
    tree = applyTreePatches(tree, inversePatches)
    foldSome()
  }
  expectSameTree(tree, start, withoutFold)
  for (const { patches } of changes) {
    tree = applyTreePatches(tree, patches)
    foldSome()
  }
  expectSameTree(tree, end, withoutFold)
})
