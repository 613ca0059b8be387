/*
 * Checks the batched tree operations against slow versions that move one block at a time, on 30000
 * random trees. For each tree, two drafts get the same operation, one through `applyTreeOp` and
 * one through `lit`, and their results and shapes must agree. The selection functions are then
 * compared with answers worked out from the list of visible blocks. The random numbers start from
 * a fixed seed, so a failing run can be repeated.
 */
import { expect, test } from "vitest"
import { TreeDraft } from "../blocks/treeDraft.ts"
import { emptyTree, type BlockSpec, type BlockTree } from "../blocks/block.ts"
import { treeFromSpecs } from "../blocks/blockSpecs.ts"
import * as R from "../blocks/treeReading.ts"
import { placeBlock, detachBlock, deleteSubtree, createBlock } from "../blocks/treeEditing.ts"
import { isContainerKind } from "../blocks/blockKinds.ts"
import { selectionRange, widenSelectAll, subtreeSelection } from "../blocks/treeSelection.ts"
import { applyTreeOp } from "../ops/applyTreeOp.ts"
import { tabsSpec } from "../kinds/calloutsAndTabs.ts"

let seed = 1
/**
 * The mask keeps the seed at 31 bits and thus not negative. Seed 1 becomes 1103527590, which gives
 * about 0.514, and `below(4)` makes 2 of that.
 */
const rnd = () => { seed = (seed * 1103515245 + 12345) & 0x7fffffff; return seed / 0x7fffffff }
const below = (n: number) => Math.floor(rnd() * n)
/**
 * The depth `d` ends the recursion, since blocks at depth 4 get no children.
 */
const spec = (d = 0): BlockSpec => {
  if (d < 3 && rnd() < 0.08) return tabsSpec(["a", "b"])
  const children = d < 4 && rnd() < 0.6 ? Array.from({ length: below(4) }, () => spec(d + 1)) : []
  // `collapsed` is only set together with children, so a leaf doesn't start out collapsed.
  return { content: rnd() < 0.8 ? [{ type: "text", text: "x" }] : [], ...(rnd()<0.2&&{kind:"divider"}), ...(children.length && { children, collapsed: rnd() < 0.2 }) }
}
/**
 * Nested triples of id, collapsed state and children. Sort keys are left out, as the two ways may
 * choose different ones for the same order.
 */
const shape = (t: any, p: string | null = null): any => R.childrenOf(t, p).map(id => [id, t.blocks.get(id)!.collapsed, shape(t, id)])
/**
 * Keeps the picked blocks that have no picked ancestor, in document order. If a parent and its
 * child are both picked, only the parent is left, and it takes the child along.
 */
const naiveTop = (t: any, ids: string[]) => {
  const s = new Set(ids.filter(i => t.blocks.has(i)))
  return R.documentOrder(t).filter(i => s.has(i) && ![...s].some(a => R.isAncestor(t, a, i)))
}
const cont = (t: any, id: string) => isContainerKind(t.blocks.get(id)?.kind)
/**
 * The siblings after the block become its last children, so that the order of the document stays
 * the same. With a, b and c under p, outdenting b puts c into b and b right after p. A container
 * doesn't take them in.
 */
const outdentOne = (t: TreeDraft, id: string) => {
  const p = t.blocks.get(id)!.parentId
  if (p === null) return
  const sib = R.siblingsOf(t, id), i = sib.indexOf(id)
  const later = cont(t, id) ? [] : sib.slice(i + 1)
  for (const l of later) { detachBlock(t, l); placeBlock(t, 1, l, id, R.childrenOf(t, id).length) }
  // Opened, or the siblings just taken in would be hidden.
  if (later.length) t.update(id, { collapsed: false })
  detachBlock(t, id)
  placeBlock(t, 1, id, t.blocks.get(p)!.parentId, R.indexInParent(t, p) + 1)
}
/**
 * Each entry edits the draft and returns what `applyTreeOp` should return. `delete` gives the
 * place for the cursor, null for none, or "new" when it had to create a block.
 */
const lit: Record<string, (t: TreeDraft, ids: string[], scope: string | null) => unknown> = {
  indent: (t, ids, scope) => {
    const b = naiveTop(t, ids)
    if (!b.length || b.includes(scope!)) return false
    // The first block decides for all: if it has nothing to move into, nothing is moved.
    const p0 = R.previousSibling(t, b[0]!)
    if (!p0 || cont(t, p0)) return false
    // The previous sibling is looked up anew for each block. With b and c picked after a, b moves
    // into a, so c then finds a before it and lands behind b.
    for (const id of b) { const p = R.previousSibling(t, id); if (!p || cont(t, p)) continue
      detachBlock(t, id); placeBlock(t, 1, id, p, R.childrenOf(t, p).length); t.update(p, { collapsed: false }) }
    return true
  },
  outdent: (t, ids, scope) => {
    const b = naiveTop(t, ids)
    if (!b.length || t.blocks.get(b[0]!)!.parentId === null) return false
    // The scope itself and its direct children stay, since outdenting would take them out of the
    // scope.
    if (scope && b.some(i => i === scope || t.blocks.get(i)!.parentId === scope)) return false
    // With a and b picked under p, a first takes b in as a child, and b's own turn then puts it
    // right after a.
    for (const id of b) outdentOne(t, id)
    return true
  },
  delete: (t, ids, scope) => {
    const b = naiveTop(t, ids).filter(i => t.blocks.get(i)!.kind !== "tab")
    if (!b.length) return null
    // The neighbours, and whether the scope goes too, must be read before the blocks are deleted.
    const prev = R.previousVisibleBlock(t, b[0]!), next = R.nextAfterSubtree(t, b.at(-1)!)
    const gone = scope !== null && b.some(i => i === scope || R.isAncestor(t, i, scope))
    const first = scope && R.childrenOf(t, scope)[0] === b[0]
    for (const i of b) deleteSubtree(t, i)
    // A tab that is the scope is not left empty. If its first block went, the cursor stays in the
    // tab, at the start of what follows.
    if (scope && !gone && t.blocks.get(scope)!.kind === "tab") {
      if (!R.hasChildren(t, scope)) { const n = createBlock(t, 1, []); placeBlock(t, 1, n.id, scope, 0); return "new" }
      if (first) return { id: next && R.isInScope(t, scope, next) ? next : R.childrenOf(t, scope)[0], at: "start" }
    }
    // A neighbour counts only if it still exists and lies in the scope. The scope no longer
    // matters once it was deleted itself.
    const ok = (i: string | null) => i && t.blocks.has(i) && (gone || R.isInScope(t, scope, i))
    if (ok(prev)) return { id: prev, at: "end" }
    if (ok(next)) return { id: next, at: "start" }
    if (scope && t.blocks.has(scope)) return { id: scope, at: "end" }
    if (R.childrenOf(t, null).length) return null
    const n = createBlock(t, 1, []); placeBlock(t, 1, n.id, null, 0); return "new"
  },
}
test("batched edits equal the literal ones", () => {
  const count: Record<string, number> = {}
  for (let run = 0; run < 30000; run++) {
    const tree: BlockTree = treeFromSpecs(Array.from({ length: 1 + below(4) }, () => spec()), 0)
    const all = R.documentOrder(tree)
    const start = below(all.length)
    const ids = rnd() < 0.5 ? all.slice(start, start + 1 + below(5)) : all.filter(() => rnd() < 0.25)
    const scope = rnd() < 0.6 ? null : all[below(all.length)]!
    for (const type of ["indent", "outdent", "delete"] as const) {
      // Picks that hold a container are not compared for outdent.
      if (type === "outdent" && ids.some(i => isContainerKind(tree.blocks.get(i)!.kind))) continue
      const a = new TreeDraft(tree), b = new TreeDraft(tree)
      const ra = applyTreeOp(a, { type, ids } as any, { scope, now: 1, titleOf: () => undefined })
      const rb = lit[type]!(b, ids, scope)
      // A block made here needn't have the id of the one that `applyTreeOp` makes, so these runs
      // are not compared.
      if (rb !== "new") {
        // The run and its input stand on both sides, so that a failure shows which case it was.
        expect([run, type, ids, scope, ra, shape(a)]).toEqual([run, type, ids, scope, rb, shape(b)])
        // Sort keys must rise strictly among siblings, which `shape` can't show.
        const ks = (t: any) => [...t.children.values()].every((l: any) => l.every((id: string, i: number) => !i || t.blocks.get(l[i - 1])!.sortKey < t.blocks.get(id)!.sortKey))
        expect(ks(a)).toBe(true)
      }
      count[type + (ra ? "" : "-")] = (count[type + (ra ? "" : "-")] ?? 0) + 1
    }
    // selections
    const vis = R.visibleBlockIds(tree, scope)
    const anchor = all[below(all.length)]!, head = all[below(all.length)]!
    const [i, j] = [vis.indexOf(anchor), vis.indexOf(head)]
    // An end that is hidden or outside the scope has index -1, and then nothing is selected.
    const range = i < 0 || j < 0 ? [] : vis.slice(Math.min(i, j), Math.max(i, j) + 1)
    expect(selectionRange(tree, { anchor, head }, scope)).toEqual(range)
    expect(R.topLevelBlocks(tree, ids)).toEqual(naiveTop(tree, ids))
    // Compares the blocks covered, so swapped ends count as the same selection.
    const same = (r: any) => { const x = selectionRange(tree, r, scope); return x.length === range.length && x.every((v, k) => v === range[k]) }
    const top = naiveTop(tree, range)
    let want: any = null
    if (top.length) {
      const sub = (id: string) => ({ anchor: id, head: R.visibleBlockIds(tree, id).at(-1) ?? id })
      expect(subtreeSelection(tree, top[0]!)).toEqual(sub(top[0]!))
      const anc = R.ancestorsOf(tree, top[0]!).find(a => top.every(t => R.isAncestor(tree, a, t)))
      // Widening goes in steps: a single block to its subtree, then to an ancestor that holds all
      // selected blocks, then to all that is visible. Null means that there is nothing more to
      // take in.
      if (top.length === 1 && !same(sub(top[0]!))) want = sub(top[0]!)
      else if (anc && R.isInScope(tree, scope, anc)) want = sub(anc)
      else { const allv = { anchor: vis[0]!, head: vis.at(-1)! }; want = same(allv) ? null : allv }
    }
    expect(widenSelectAll(tree, range, scope)).toEqual(want)
  }
  console.log(count)
})
