/*
 * Runs outline operations on small trees and compares what comes out with an expected drawing.
 * `parse` turns the drawing into block specs and a caret, the action of a case builds an operation
 * from that caret, `applyTreeOp` changes the draft in place, and `draw` writes the draft and the
 * returned hint back in the same notation. One string comparison thus covers nesting, kinds,
 * closed blocks and the caret. Ids are not drawn, so the test about which of two lines survives
 * reads them from the tree. Moving blocks between two trees does not go through `applyTreeOp` and
 * has a test of its own.
 */
import { expect, test } from "vitest"
import type { BlockSpec } from "../blocks/block.ts"
import type { BlockKind } from "../blocks/blockKinds.ts"
import { specsFromTree, treeFromSpecs } from "../blocks/blockSpecs.ts"
import { TreeDraft } from "../blocks/treeDraft.ts"
import { childrenOf, documentOrder } from "../blocks/treeReading.ts"
import { contentPlainText, sliceContent } from "../content/contentText.ts"
import type { InlineContent } from "../content/inlineContent.ts"
import { applyTreeOp } from "./applyTreeOp.ts"
import { moveToOtherTree } from "./outlineMoves.ts"
import type { OpHint, TreeOp, TreeOpOf } from "./treeOp.ts"

/*
 * Outlines are drawn in one line: "a todo:b(c d) _1 x+(y)" is a line a, a to-do b with two children,
 * an empty line and a closed x; "@z" is a link to z, "|" the caret. A block's id is its text.
 */

const parse = (drawing: string): { specs: BlockSpec[]; caret: { id: string; at: number } } => {
  // `readLevel` fills in this object while it reads, at whatever depth the caret stands. With two
  // carets in a drawing the later one would win.
  const caret = { id: "", at: 0 }
  // Brackets are tokens of their own, and everything else up to a space or bracket is one block:
  // "b+(c)" gives "b+", "(", "c" and ")". A block's text therefore can't hold spaces.
  const tokens = drawing.match(/[()]|[^\s()]+/g) ?? []
  // All levels take tokens from the front of the same array. A level stops before its closing
  // bracket and leaves it there, and the caller removes it after the recursive call. Brackets must
  // balance: a stray ")" at the top would end the reading, and the rest of the drawing would be
  // dropped without an error.
  const readLevel = (): BlockSpec[] => {
    const specs: BlockSpec[] = []
    while (tokens.length && tokens[0] !== ")") {
      const [, kind, marked = "", closed] = /^(?:(\w+):)?(.*?)(\+?)$/.exec(tokens.shift()!)!
      // Without its caret the text serves as id: "he|llo" is the block "hello" with the caret at
      // 2. A bare "|" leaves nothing and gets the id "_". A second empty block in the same drawing
      // needs a different id, such as "_1", because ids have to be unique in a tree.
      const id = marked.replace("|", "") || "_"
      if (marked.includes("|")) Object.assign(caret, { id, at: marked.indexOf("|") })
      // Every id that starts with an underscore gives empty content, so "_" and "_1" are two empty
      // blocks, and `draw` writes both as "_".
      const content: InlineContent = id.startsWith("@")
        ? [{ type: "wikiLink", attrs: { id: id.slice(1) } }]
        : id && !id.startsWith("_")
          ? [{ type: "text", text: id }]
          : []
      const hasChildren = tokens[0] === "("
      if (hasChildren) tokens.shift()
      const children = hasChildren ? readLevel() : []
      if (hasChildren) tokens.shift()
      specs.push({
        id,
        content,
        ...(kind && { kind: kind as BlockKind }),
        children,
        collapsed: !!closed,
      })
    }
    return specs
  }
  return { specs: readLevel(), caret }
}

const draw = (tree: TreeDraft, hint: OpHint): string => {
  // A hint can also be a plain boolean, null or a selection, and then no caret is drawn. An
  // expected outline without "|" thus says that the operation placed no caret, not that it changed
  // nothing: a successful indent has none either.
  const focus = hint && typeof hint === "object" && "id" in hint ? hint : null
  const drawLevel = (specs: readonly BlockSpec[]): string =>
    specs
      .map(({ id, content, kind, collapsed, children = [] }) => {
        let text = contentPlainText(content)
        if (focus?.id === id) {
          // The words "start" and "end" are found in the table, while a numeric offset misses it
          // and goes through `Number`. An offset of 1 in "abc" is drawn as "a|bc".
          const at = { start: 0, end: text.length }[focus!.at] ?? Number(focus!.at)
          text = `${text.slice(0, at)}|${text.slice(at)}`
        }
        // Links are written out after the caret is in, because a link counts as one placeholder
        // character in caret offsets. Each pass replaces the first placeholder that is left, which
        // keeps the links in order.
        for (const node of content) {
          if (node.type === "wikiLink") text = text.replace("\ufffc", `@${node.attrs.id}`)
        }
        // The plus is written only together with brackets, so a closed block without children
        // looks the same as an open one. A case can't check that state.
        const under = children.length ? `${collapsed ? "+" : ""}(${drawLevel(children)})` : ""
        return `${kind ? `${kind}:` : ""}${text || "_"}${under}`
      })
      .join(" ")
  return drawLevel(specsFromTree(tree, childrenOf(tree, null), true))
}

/**
 * The parts of a split that depend on the caret: the block and its content on either side. Pasting
 * needs the same three, joining and inserting media take just the id, and actions that name their
 * blocks ignore the caret.
 */
type Caret = Pick<TreeOpOf<"split">, "id" | "before" | "after">
type Action = (caret: Caret) => TreeOp

const enter: Action = caret => ({ type: "split", ...caret })
const backspace: Action = ({ id }) => ({ type: "mergeIntoPrevious", id })
/**
 * Ids in a drawing are just texts, so those of inserted blocks could clash with the outline's.
 * Putting "image:_" into "a | b" is such a case, as the empty line has the id "_" too.
 */
const withoutIds = (specs: readonly BlockSpec[]): BlockSpec[] =>
  specs.map(({ id: _, children = [], ...spec }) => ({ ...spec, children: withoutIds(children) }))
const paste =
  (blocks: string): Action =>
  caret => ({ type: "paste", ...caret, blocks: withoutIds(parse(blocks).specs) })
const put =
  (blocks: string): Action =>
  ({ id }) => ({ type: "insertMedia", id, blocks: withoutIds(parse(blocks).specs), writeOn: true })
/**
 * The ids are passed on in the order written, which need not be document order: indenting "c b"
 * still has to give "a(x b c) d". In "a(b c x d y)", outdenting "b c d" hands x to c and y to d,
 * the nearest moved block above each.
 */
const on =
  (type: "indent" | "outdent" | "moveUp" | "moveDown" | "delete" | "toggleTodo", ids: string) =>
  (): TreeOp => ({ type, ids: ids.split(" ") })
const typeOver =
  (ids: string): Action =>
  () => ({ type: "writeOver", ids: ids.split(" "), content: [{ type: "text", text: "new" }] })
const become =
  (kind: BlockKind, ids: string): Action =>
  () => ({ type: "setKind", ids: ids.split(" "), kind })
/**
 * Written order doesn't count here either: dropping "d a" into b puts a before d.
 */
const drop =
  (ids: string, place: "before" | "after" | "child", targetId: string): Action =>
  () => ({ type: "moveBlocks", ids: ids.split(" "), place, targetId })
/**
 * With "toggle" the operation chooses the direction itself: the cases expect it to open everything
 * as soon as one block is closed, and to close everything otherwise.
 */
const fold =
  (mode: "all" | "level", collapsed: boolean | "toggle"): Action =>
  () => ({ type: "fold", mode, collapsed })

/** What happens, the outline before, the action, the outline after, and the zoomed block. */
const cases: [string, string, Action, string, string?][] = [
  ["Enter parts a line", "he|llo", enter, "he |llo"],
  ["Enter goes on above the children", "he|llo(x)", enter, "he(|llo x)"],
  ["Enter skips closed children", "he|llo+(x)", enter, "he+(x) |llo"],
  ["Enter before a line makes room above it", "quote:|a", enter, "_ quote:|a"],
  ["Enter goes on with to-dos", "done:a|", enter, "done:a todo:|"],
  ["Enter ends a list", "todo:a todo:|", enter, "todo:a |"],
  ["Enter on an empty line moves it out", "a(b | c)", enter, "a(b) |(c)"],
  ["Enter on an empty top line adds one", "a |", enter, "a _ |"],
  ["Enter in the zoomed line goes inside", "a+(b|b+(c)) d", enter, "a+(b(|b c)) d", "bb"],
  ["Enter in a caption leaves it", "image:a|b", enter, "image:ab |"],

  ["Backspace joins lines", "a |bc(d) e", backspace, "a|bc(d) e"],
  ["Backspace joins a first child", "a(|b(c d) e)", backspace, "a|b(c d e)"],
  ["Backspace joins the line that is seen", "a+(x) |b(c)", backspace, "a|b(x c)"],
  ["Backspace removes an empty line, not the next", "a(_) h2:|b(c)", backspace, "a h2:|b(c)"],
  ["Backspace removes a divider", "a divider:_1 |b", backspace, "a |b"],
  ["Backspace removes an empty line under one", "a divider:_1 |", backspace, "a| divider:_"],
  ["Backspace removes the divider that is first", "divider:_1 |", backspace, "|"],
  ["Backspace never hides text in a divider", "divider:_1(|b)", backspace, "divider:_(b)"],
  ["Backspace leaves media alone", "image:a |b", backspace, "image:a b"],
  ["Backspace leaves tasks alone", "task:@t |b", backspace, "task:@t b"],
  ["Backspace writes links into code", "code:a |@x", backspace, "code:a|[[Titlex]]"],
  ["Backspace stays in the zoomed block", "a(b(|c))", backspace, "a(b|c)", "b"],
  ["Backspace keeps out of what is hidden", "a(b) |c", backspace, "a(b) c", "c"],

  ["typing over lines leaves the first one's kind", "a h2:b c d", typeOver("b c"), "a h2:new| d"],
  ["typing over a branch takes it along", "a(b(c)) d", typeOver("a b c"), "new| d"],
  ["typing over a line leaves those under it", "a(b c)", typeOver("a"), "new|(b c)"],
  [
    "typing over lines leaves what isn't selected",
    "a b(c(x y) z)",
    typeOver("a b c"),
    "new| x y z",
  ],
  ["typing over a picture makes a line", "image:a b+(x) c", typeOver("a b"), "new| c"],
  ["typing over the zoomed line stays inside", "a(b c) d", typeOver("a b"), "new|(c) d", "a"],

  ["Tab takes a run under the line above", "a+(x) b c d", on("indent", "c b"), "a(x b c) d"],
  ["Tab needs a line above", "a(b c)", on("indent", "b"), "a(b c)"],
  ["Tab puts nothing into tabs", "tabs:a b", on("indent", "b"), "tabs:a b"],
  ["Tab leaves the zoomed line", "a b(c)", on("indent", "b"), "a b(c)", "b"],
  ["Shift+Tab takes the lines below along", "a(b c(x) d)", on("outdent", "c"), "a(b) c(x d)"],
  ["Shift+Tab on several", "a(b c x d y)", on("outdent", "b c d"), "a b c(x) d(y)"],
  ["Shift+Tab stays in the zoomed block", "a(b(c))", on("outdent", "c"), "a(b(c))", "b"],

  [
    "code that isn't code any more keeps its links",
    "code:a code:@x",
    become("h2", "a @x"),
    "h2:a h2:@x",
  ],

  ["moving up swaps", "a b c d", on("moveUp", "c b"), "b c a d"],
  ["moving down swaps", "a b c d", on("moveDown", "a b"), "c a b d"],
  ["moving up goes into an uncle", "a code:x b(c d)", on("moveUp", "c"), "a(c) code:x b(d)"],
  ["moving down goes into an uncle", "a(b) c+(d)", on("moveDown", "b"), "a c(b d)"],
  ["only neighbours move together", "a b c d", on("moveDown", "a c"), "a b c d"],

  ["dropping inside opens", "a b+(c) d", drop("d a", "child", "b"), "b(a d c)"],
  ["dropping below", "a b(c) d", drop("a", "after", "c"), "b(c a) d"],
  ["nothing drops into itself", "a(b)", drop("a", "after", "b"), "a(b)"],
  ["nothing drops into tabs", "tabs:a b", drop("b", "child", "a"), "tabs:a b"],

  ["deleting goes back a line", "a(b) c(d) e", on("delete", "c d"), "a(b|) e"],
  ["deleting the first goes on", "a b", on("delete", "a"), "|b"],
  ["deleting all leaves a line", "a b", on("delete", "a b"), "|"],
  ["a tab keeps a line", "tabs:a+(tab:t(b))", on("delete", "b"), "tabs:a+(tab:t(|))", "t"],

  ["pasting joins both ends", "he|llo", paste("a b(c)"), "hea b(c|llo)"],
  ["pasted media stands alone", "he|llo", paste("image:i x y"), "he image:i x y|llo"],
  ["pasting into an empty line", "a |", paste("image:i"), "a image:i|"],
  ["pasted tabs stay closed", "|", paste("tabs:t+(tab:u(v))"), "tabs:t+(tab:u(v)) |"],
  ["no text is pasted into a divider", "he|llo", paste("a divider:_1"), "hea divider:_ |llo"],
  ["no text is pasted into a task", "he|llo", paste("a task:@t"), "hea task:@t |llo"],
  ["a pasted task keeps its link", "|hello", paste("task:@t"), "_ task:@t |hello"],
  [
    "behind a pasted table an empty line comes before the next one",
    "a| b",
    paste("x table:t"),
    "ax table:t | b",
  ],
  ["or a new one", "a(b|) c", paste("embed:t"), "a(b embed:t |) c"],
  ["also in front of a divider", "| divider:_1", paste("table:t"), "table:t | divider:_"],
  ["and in the zoomed line", "a |(c) d", paste("table:t"), "a table:t(| c) d", "_"],
  ["pasting goes before open children", "a|(x)", paste("b c(y) d"), "ab(c(y) d| x)"],

  ["a picture comes above the empty line", "a | b", put("image:_"), "a image:_ | b"],
  ["also above that of a list", "todo:a todo:|(b)", put("image:_"), "todo:a image:_ todo:|(b)"],
  ["and behind a text", "numbered:a| b", put("image:_"), "numbered:a image:_ | b"],

  ["to-dos are ticked together", "todo:a b", on("toggleTodo", "a b"), "todo:a todo:b"],
  ["ticked when all are open", "todo:a todo:b", on("toggleTodo", "a b"), "done:a done:b"],

  ["closing the deepest level", "a(b(c)) d(e)", fold("level", true), "a(b+(c)) d(e)"],
  ["opening a level", "tabs:t+(u) a+(b+(c))", fold("level", false), "tabs:t+(u) a(b+(c))"],
  ["closing all", "a(b(c)) d(e)", fold("all", "toggle"), "a+(b+(c)) d+(e)"],
  ["opening all when one is closed", "a+(b(c)) d(e)", fold("all", "toggle"), "a(b(c)) d(e)"],

  [
    "headings get their level",
    "h1:a(h2:b(h1:c) d) e(f) g h4:h",
    () => ({ type: "normalizeHeadings" }),
    "h2:a(h3:b(h1:c) d) h2:e(f) g h4:h",
  ],
]

test.each(cases)("%s", (_title, before, action, expected, zoomed) => {
  const { specs, caret } = parse(before)
  const tree = new TreeDraft(treeFromSpecs(specs, 1))
  // The content is cut before the operation runs, as an editor would hand it over. For "he|llo"
  // the action gets the id "hello" with "he" before and "llo" after.
  const content = tree.blocks.get(caret.id)?.content ?? []
  const op = action({
    id: caret.id,
    before: sliceContent(content, 0, caret.at),
    after: sliceContent(content, caret.at, Number.POSITIVE_INFINITY),
  })
  const hint = applyTreeOp(tree, op, {
    scope: zoomed ?? null,
    now: 2,
    titleOf: id => `Title${id}`,
  })
  expect(draw(tree, hint)).toBe(expected)
})

test("an empty line of a list goes instead of the written one behind it", () => {
  const tree = new TreeDraft(treeFromSpecs(parse("todo:_ todo:b").specs, 1))
  applyTreeOp(
    tree,
    { type: "mergeIntoPrevious", id: "b" },
    { scope: null, now: 2, titleOf: () => "" },
  )
  expect(documentOrder(tree)).toEqual(["b"])
})

test("blocks move to another part with all that is under them, once", () => {
  const source = treeFromSpecs(parse("a b(c(d)) tabs:t+(tab:u(v))").specs, 1)
  const target = treeFromSpecs(parse("x").specs, 1)
  // c already goes along under b, and u is a tab, which can't leave its container. So b is the one
  // block placed after x, and c and d follow as its subtree.
  const move = moveToOtherTree(source, target, ["c", "b", "u"], 2, null)!
  expect(draw(new TreeDraft(move.source.tree), null)).toBe("a tabs:t+(tab:u(v))")
  expect(draw(new TreeDraft(move.target.tree), null)).toBe("x b(c(d))")
  // The target now holds b, and a tree can't hold an id twice, so the second move is refused as a
  // whole.
  expect(moveToOtherTree(source, move.target.tree, ["b"], 2, null)).toBeNull()
  // The edits were made on drafts: the source passed in still has its seven blocks, a, b, c, d, t,
  // u and v.
  expect(documentOrder(source)).toHaveLength(7)
})
