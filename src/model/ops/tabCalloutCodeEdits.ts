import { clamp } from "#shared/lib/clamp.ts"
import { sameValue } from "#shared/lib/sameValue.ts"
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
import { blockOfKind, propsOrNone, propsWith } from "./blockProps.ts"
import type { OpHandlers } from "./treeOp.ts"

const moveTabToIndex = (tree: TreeDraft, tab: Block, to: number, now: number): boolean => {
  const tabs = siblingsOf(tree, tab.id)
  if (!tab.parentId || !(to in tabs) || tabs[to] === tab.id) return false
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
  const icon = written?.trim() || undefined
  if (!block || icon === block.props?.icon) return false
  const props = propsOrNone(propsWith(block.props, "icon", icon))
  tree.update(block.id, { props, lastUpdated: now })
  return true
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
    const index = after ? tabs.indexOf(after) + 1 : 0
    const { id } = createBlock(tree, now, textToContent(title))
    tree.update(id, { kind: "tab" })
    placeBlock(tree, now, id, tabsId, index || tabs.length)
    addBlock(tree, now, { parentId: id, index: 0 })
    tree.update(tabsId, { collapsed: true, lastUpdated: now })
    return true
  },

  renameTab: (tree, { id, name }, { now }) => {
    const tab = blockOfKind(tree, id, "tab")
    const content = textToContent(collapseSpace(name))
    if (!tab || !content.length || sameValue(tab.content, content)) return false
    tree.update(id, { content, lastUpdated: now })
    return true
  },

  removeTab: (tree, { id }) => {
    const tabsId = blockOfKind(tree, id, "tab")?.parentId
    if (!tabsId || !blockOfKind(tree, tabsId, "tabs")) return false
    if (childrenOf(tree, tabsId).length < 2) return false
    deleteSubtree(tree, id)
    return true
  },

  moveTab: (tree, { id, delta }, { now }) => {
    const tab = blockOfKind(tree, id, "tab")
    if (!tab) return false
    return moveTabToIndex(tree, tab, indexInParent(tree, id) + delta, now)
  },

  moveTabTo: (tree, { id, to }, { now }) => {
    const tab = blockOfKind(tree, id, "tab")
    if (!tab) return false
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
    const stored = callout === "note" ? undefined : callout
    const props = propsOrNone(propsWith(block.props, "callout", stored))
    tree.update(id, { props, lastUpdated: now })
    return true
  },

  setCalloutIcon: (tree, { id, icon }, { now }) =>
    setIcon(tree, blockOfKind(tree, id, "callout"), icon, now),

  setCodeLang: (tree, { id, lang }, { now }) => {
    const block = blockOfKind(tree, id, "code")
    if (!block || lang === block.props?.lang) return false
    tree.update(id, { props: propsWith(block.props, "lang", lang), lastUpdated: now })
    return true
  },

  setCodeView: (tree, { id, view }, { now }) => {
    const block = blockOfKind(tree, id, "code")
    if (!block || view === codeViewOf(block.props)) return false
    const stored = view === "diagram" ? undefined : view
    tree.update(id, { props: propsWith(block.props, "codeView", stored), lastUpdated: now })
    return true
  },

  exitCode: (tree, { id }, { now, scope }) => {
    const block = blockOfKind(tree, id, "code")
    if (!block) return null
    const text = contentPlainText(block.content)
    const lastBreak = text.lastIndexOf("\n")
    if (lastBreak >= 0 && /^[ \t]*$/.test(text.slice(lastBreak + 1))) {
      tree.update(id, { content: textToContent(text.slice(0, lastBreak)), lastUpdated: now })
    }
    return addBlock(tree, now, spotBelow(tree, id, scope))
  },
}
