/*
 * Applies the edits of tabs, callouts and code blocks to a tree draft. A block of the wrong kind
 * yields false or null before anything is written. Both ways of moving a tab end in one
 * index-based move, and the icons of tabs and callouts share one setter. The handlers that may add
 * a line to write in pass on what addBlock returns.
 */
import { clamp } from "#shared/lib/clamp.ts"
import type { Block } from "../blocks/block.ts"
import { codeViewOf } from "../blocks/codeLanguages.ts"
import type { TreeDraft } from "../blocks/treeDraft.ts"
import {
  addBlock,
  createBlock,
  deleteSubtree,
  detachBlock,
  placeBlock,
  spotBelow,
} from "../blocks/treeEditing.ts"
import { childrenOf, hasChildren, indexInParent, siblingsOf } from "../blocks/treeReading.ts"
import { collapseSpace, contentPlainText, textToContent } from "../content/contentText.ts"
import { calloutOf, isCalloutType } from "../kinds/calloutsAndTabs.ts"
import { blockOfKind, setProp } from "./blockContent.ts"
import type { OpHandlers } from "./treeOp.ts"

const moveTabToIndex = (tree: TreeDraft, tab: Block, to: number, now: number): boolean => {
  const tabs = siblingsOf(tree, tab.id)
  // The `in` test refuses a negative, fractional or too large index, and a move to the tab's own
  // place is no change.
  if (!tab.parentId || !(to in tabs) || tabs[to] === tab.id) return false
  // Detaching comes first, so that `to` is the final position: with a, b, c, moving a to 2 leaves
  // b, c and then gives b, c, a.
  detachBlock(tree, tab.id)
  placeBlock(tree, now, tab.id, tab.parentId, to)
  return true
}

/** Tabs and callouts show an emoji of the user's choice; an empty text takes it away. */
const setIcon = (
  tree: TreeDraft,
  block: Block | null,
  written: string | null,
  now: number,
): boolean => {
  // An `||` is needed here, since a text of spaces trims to an empty string and must clear the
  // icon just as null does.
  return block !== null && setProp(tree, block, "icon", written?.trim() || undefined, now)
}

export const tabCalloutCodeOps: OpHandlers<
  | "addTab"
  | "renameTab"
  | "removeTab"
  | "moveTab"
  | "moveTabTo"
  | "setTabIcon"
  | "fillTab"
  | "setCallout"
  | "setCalloutIcon"
  | "setCodeLang"
  | "setCodeView"
  | "exitCode"
> = {
  addTab: (tree, { tabsId, name, after }, { now }) => {
    const title = collapseSpace(name)
    if (!title || !blockOfKind(tree, tabsId, "tabs")) return false
    const tabs = childrenOf(tree, tabsId)
    // An unknown `after` gives -1 + 1 = 0, the same as none at all, and 0 then falls back to the
    // end. With a, b, c, placing after b gives 2.
    const index = after ? tabs.indexOf(after) + 1 : 0
    const { id } = createBlock(tree, now, textToContent(title))
    tree.update(id, { kind: "tab" })
    placeBlock(tree, now, id, tabsId, index || tabs.length)
    addBlock(tree, now, { parentId: id, index: 0 })
    tree.update(tabsId, { collapsed: true, lastUpdated: now })
    return true
  },

  renameTab: (tree, { id, name }, { now }) => {
    const content = textToContent(collapseSpace(name))
    if (!blockOfKind(tree, id, "tab") || !content.length) return false
    return tree.edit(id, { content }, now)
  },

  removeTab: (tree, { id }) => {
    const tabsId = blockOfKind(tree, id, "tab")?.parentId
    if (!tabsId || !blockOfKind(tree, tabsId, "tabs")) return false
    // The last tab can't be removed, so the block keeps at least one.
    if (childrenOf(tree, tabsId).length < 2) return false
    deleteSubtree(tree, id)
    return true
  },

  moveTab: (tree, { id, delta }, { now }) => {
    const tab = blockOfKind(tree, id, "tab")
    if (!tab) return false
    // The sum isn't clamped: a step past either end is refused, where moveTabTo goes to the
    // nearest end.
    return moveTabToIndex(tree, tab, indexInParent(tree, id) + delta, now)
  },

  moveTabTo: (tree, { id, to }, { now }) => {
    const tab = blockOfKind(tree, id, "tab")
    if (!tab) return false
    // The count includes the tab itself, so among three tabs a `to` of 9 becomes 2.
    const last = siblingsOf(tree, id).length - 1
    return moveTabToIndex(tree, tab, clamp(to, 0, last), now)
  },

  setTabIcon: (tree, { id, icon }, { now }) =>
    setIcon(tree, blockOfKind(tree, id, "tab"), icon, now),

  fillTab: (tree, { id }, { now }) =>
    blockOfKind(tree, id, "tab") && !hasChildren(tree, id)
      ? addBlock(tree, now, { parentId: id, index: 0 })
      : null,

  setCallout: (tree, { id, callout }, { now }) => {
    const block = blockOfKind(tree, id, "callout")
    if (!block || !isCalloutType(callout) || callout === calloutOf(block.props)) return false
    // A note is written as undefined instead of by its name.
    return setProp(tree, block, "callout", callout === "note" ? undefined : callout, now)
  },

  setCalloutIcon: (tree, { id, icon }, { now }) =>
    setIcon(tree, blockOfKind(tree, id, "callout"), icon, now),

  setCodeLang: (tree, { id, lang }, { now }) => {
    const block = blockOfKind(tree, id, "code")
    return block !== null && setProp(tree, block, "lang", lang, now)
  },

  setCodeView: (tree, { id, view }, { now }) => {
    const block = blockOfKind(tree, id, "code")
    if (!block || view === codeViewOf(block.props)) return false
    return setProp(tree, block, "codeView", view === "diagram" ? undefined : view, now)
  },

  exitCode: (tree, { id }, { now, scope }) => {
    const block = blockOfKind(tree, id, "code")
    if (!block) return null
    const text = contentPlainText(block.content)
    const lastBreak = text.lastIndexOf("\n")
    // One blank last line goes together with its break: "a\n  " becomes "a". Without a break
    // nothing is cut, as slice(0, -1) would take a character of the code.
    if (lastBreak >= 0 && /^[ \t]*$/.test(text.slice(lastBreak + 1))) {
      tree.edit(id, { content: textToContent(text.slice(0, lastBreak)) }, now)
    }
    return addBlock(tree, now, spotBelow(tree, id, scope))
  },
}
