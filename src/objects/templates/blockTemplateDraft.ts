/** Blocks that the user wants to save as a template. */
import type { BlockSpec, TreeView } from "#model/blocks/block.ts"
import { specsFromTree } from "#model/blocks/blockSpecs.ts"
import { topLevelBlocks } from "#model/blocks/treeReading.ts"
import { collapseSpace, contentDisplayText } from "#model/content/contentText.ts"
import { translate } from "#model/i18n/translate.ts"
import { currentBlocks, resolvePane } from "#model/store/outlineState.ts"
import { outlineStore } from "#model/store/outlineStore.ts"
import { createStateStore } from "#model/store/stateStore.ts"

export interface BlockTemplateDraft {
  readonly specs: readonly BlockSpec[]
  readonly name: string
}

/**
 * A draft in here is what the naming dialog works on, and null means that there is none.
 */
export const blockTemplateDraftStore = createStateStore<{
  readonly draft: BlockTemplateDraft | null
}>({ draft: null })

/**
 * Counted in code points, not in UTF-16 units: 40 emoji are cut to 30 whole ones.
 */
const longestName = 30

/**
 * Removes the collapsed flag at every depth and builds new specs, so the blocks in the outline
 * stay folded as they were. A block without children gets no children key at all.
 */
const unfolded = (specs: readonly BlockSpec[]): BlockSpec[] =>
  specs.map(({ collapsed: _, children, ...spec }) => ({
    ...spec,
    ...(children && { children: unfolded(children) }),
  }))

export const draftBlockTemplate = (
  tree: TreeView,
  ids: readonly string[],
  fallbackName: string,
): BlockTemplateDraft => {
  // A single tab is skipped, since it can't exist without the block that holds the tabs.
  const kept = topLevelBlocks(
    tree,
    ids.filter(id => tree.blocks.has(id) && tree.blocks.get(id)!.kind !== "tab"),
  )
  const first = tree.blocks.get(kept[0] ?? "")
  const { objects } = outlineStore.getState()
  // The lookup gives a link the present title of its note. For an unknown note the label in the
  // link is used, such as "Call Tom".
  const text = first
    ? collapseSpace(contentDisplayText(first.content, id => objects.get(id)?.title))
    : ""
  // Spreading the text keeps an emoji from being cut in half. An empty name also has to fall back,
  // hence || and not ??.
  return {
    specs: unfolded(specsFromTree(tree, kept)),
    name: [...text].slice(0, longestName).join("") || fallbackName,
  }
}

/** Opens a dialog that asks for the name. False if there is nothing to save. */
export const saveBlockTemplate = (pane: string, ids: readonly string[]): boolean => {
  const shown = resolvePane(outlineStore.getState(), pane)
  if (!shown || !ids.length) return false
  const draft = draftBlockTemplate(shown.tree, ids, translate("templateKinds.newBlock"))
  // Ids may be given and still leave nothing, for example if a single tab is selected. The store
  // then keeps its earlier state.
  if (!draft.specs.length) return false
  blockTemplateDraftStore.setState({ draft })
  return true
}

export const saveBlockTemplateFromCurrent = (): boolean => {
  const current = currentBlocks(outlineStore.getState())
  return current !== null && saveBlockTemplate(current.pane, current.ids)
}
