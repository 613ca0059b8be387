/*
 * Changes the kind of blocks and fits their content and props to the new kind. The operations pass
 * through one conversion and then write the result to the draft, leaving units such as tables and
 * task links as they are. Some answer with a place for the caret, others only with whether
 * something changed.
 */
import type { Block, BlockProps } from "../blocks/block.ts"
import { type BlockKind, isUnitKind, kindCaps, kindHolds } from "../blocks/blockKinds.ts"
import type { TreeDraft } from "../blocks/treeDraft.ts"
import { addBlock, spotFollowing } from "../blocks/treeEditing.ts"
import { joinContent, linesToContent, type TitleOf } from "../content/contentText.ts"
import { isTaskLinkBlock } from "../tasks/taskModel.ts"
import { contentForKind, isUnit, propsOrNone, propsWith } from "./blockContent.ts"
import type { OpHandlers } from "./treeOp.ts"

/** The members of a block after a change of its kind; null makes it plain text. */
const changeKind = (
  block: Block,
  kind: BlockKind | null,
  titleOf: TitleOf,
): Pick<Block, "kind" | "content" | "props"> => {
  let { content, props } = block
  const [wasCode, isCode] = [block.kind, kind].map(kind => kindHolds(kind, "code"))
  // From code to code neither branch runs, so content and props such as the language stay.
  if (isCode && !wasCode) {
    content = contentForKind(kind, titleOf, content)
  } else if (wasCode && !isCode) {
    // Code may hold links, when another device has inserted one while the
    // block was made into code here.
    content = joinContent(
      ...content.map(node => (node.type === "text" ? linesToContent(node.text) : [node])),
    )
    props = undefined
  }
  // Only the callout's own members go; if nothing else is left, props become undefined and not an
  // empty object.
  if (block.kind === "callout" && kind !== "callout" && props) {
    props = propsOrNone(propsWith(propsWith(props, "callout", undefined), "icon", undefined))
  }
  return { kind: kind || undefined, content, props }
}

const setKind = (
  tree: TreeDraft,
  now: number,
  ids: readonly string[],
  kind: BlockKind | null,
  titleOf: TitleOf,
  lang?: string,
): boolean => {
  let changed = false
  for (const id of isUnitKind(kind) ? [] : ids) {
    const block = tree.blocks.get(id)
    if (!block || isUnit(block)) continue
    // A block that is code already still needs an edit when another language is given, so this is
    // worked out before the check for an equal kind.
    const newLang = kind === "code" && lang && lang !== block.props?.lang ? lang : undefined
    if ((block.kind ?? null) === (kind || null) && !newLang) continue
    const members = changeKind(block, kind, titleOf)
    const props: BlockProps | undefined = newLang
      ? propsWith(members.props, "lang", newLang)
      : members.props
    // The edit stands first, since `||` would skip it once an earlier block has changed.
    changed = tree.edit(id, { ...members, props }, now) || changed
  }
  return changed
}

export const blockKindOps: OpHandlers<
  "setKind" | "applyMarkdownKind" | "makeDivider" | "toggleTodo"
> = {
  setKind: (tree, { ids, kind, titles, lang }, { now, titleOf }) => {
    // An empty or absent given title falls back to the title from the context.
    const given = new Map(Object.entries(titles ?? {}))
    return setKind(tree, now, ids, kind, id => given.get(id) || titleOf(id), lang)
  },

  applyMarkdownKind: (tree, { id, kind, content, props }, { now, titleOf }) => {
    const block = tree.blocks.get(id)
    if (!block || isUnit(block)) return null
    const members = changeKind(block, kind, titleOf)
    // The order matters: the operation's content replaces the converted one, and its props, if
    // given, replace the old ones as a whole.
    tree.edit(
      id,
      {
        ...members,
        content: contentForKind(kind, titleOf, content),
        ...(props && { props: { ...props } }),
      },
      now,
    )
    return { id, at: "start" }
  },

  makeDivider: (tree, { id }, { now, scope, titleOf }) => {
    const block = tree.blocks.get(id)
    if (!block || isUnit(block)) return null
    // The text is dropped, and a new block is added after the divider.
    tree.edit(id, { ...changeKind(block, "divider", titleOf), content: [] }, now)
    return addBlock(tree, now, spotFollowing(tree, id, scope))
  },

  toggleTodo: (tree, { ids }, { now, titleOf }) => {
    const blocks = ids.flatMap(id => tree.blocks.get(id) ?? [])
    const todos = blocks.filter(block => kindCaps(block.kind).toggleTodo && !isTaskLinkBlock(block))
    const allOpen = todos.every(({ kind }) => kind === "todo")
    const taken = todos.map(({ id }) => id)
    return setKind(tree, now, taken, allOpen ? "done" : "todo", titleOf)
  },
}
