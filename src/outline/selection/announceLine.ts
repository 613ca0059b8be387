/**
 * Tells users of screen readers what others see beside the line with the caret or selection: its
 * level, and whether it is folded or done. This is read when the user reaches the line and when the
 * line changes.
 */
import { labelText } from "#editor/surface/sharedEditor.ts"
import type { Block, BlockTree } from "#model/blocks/block.ts"
import { ancestorsOf, hasChildren, indexInParent, siblingsOf } from "#model/blocks/treeReading.ts"
import { joinItems } from "#model/i18n/punctuation.ts"
import { translate } from "#model/i18n/translate.ts"
import { type OutlineState, resolvePane } from "#model/store/outlineState.ts"
import { outlineStore } from "#model/store/outlineStore.ts"
import { announce } from "#shared/lib/announce.ts"
import { isDone, kindName } from "./selectedRow.ts"

interface Line {
  readonly tree: BlockTree
  readonly block: Block
  readonly level: number
  readonly isFolded: boolean
  readonly isDone: boolean
}

const lineIn = (state: OutlineState): Line | null => {
  const { editing, selection } = state
  const id = editing?.id ?? selection?.head
  const shown = resolvePane(state, editing?.pane ?? selection?.pane ?? "")
  const block = shown && id !== undefined ? shown.tree.blocks.get(id) : undefined
  if (!shown || !block) return null
  const { tree, scope } = shown
  return {
    tree,
    block,
    level: ancestorsOf(tree, block.id).length + 1,
    isFolded: block.collapsed && block.id !== scope && hasChildren(tree, block.id),
    isDone: isDone(block),
  }
}

/**
 * The new place in the list; null if neither the order of the siblings nor the parent has changed.
 */
const newPlace = ({ tree: before }: Line, { tree, block }: Line): string | null => {
  if (before.children === tree.children) return null
  const { id, parentId } = block
  const { length } = siblingsOf(tree, id)
  const isAmongOthers = before.blocks.get(id)!.parentId !== parentId
  const isMoved =
    siblingsOf(before, id).length === length &&
    indexInParent(before, id) !== indexInParent(tree, id)
  if (!isAmongOthers && !isMoved) return null
  return translate("blockSelection.moved", { place: indexInParent(tree, id) + 1, count: length })
}

/**
 * The changes since the last look, except for the text, which the screen reader reads by itself.
 */
const newsOf = (before: Line, now: Line): readonly string[] => {
  const news: string[] = []
  if (now.level !== before.level) news.push(levelOf(now))
  else news.push(newPlace(before, now) ?? "")
  if (now.isDone !== before.isDone) {
    news.push(translate(now.isDone ? "blockSelection.done" : "blockSelection.notDone"))
  }
  if (now.isFolded !== before.isFolded) {
    news.push(translate(now.isFolded ? "blockSelection.folded" : "blockSelection.unfolded"))
  }
  return news.filter(Boolean)
}

const levelOf = ({ level }: Line): string => translate("blockSelection.level", { level })

const labelOf = (line: Line): string =>
  joinItems(
    [
      kindName(line.block.kind),
      levelOf(line),
      line.isDone && translate("blockSelection.done"),
      line.isFolded && translate("blockSelection.folded"),
    ].filter(part => part !== false),
  )

/** Begins to announce changes, and returns a function that ends this. */
export const announceLine = (): (() => void) => {
  let last: Line | null = null
  const look = (state: OutlineState) => {
    const before = last
    const now = (last = lineIn(state))
    if (state.editing) labelText(now && !state.editing.cell ? labelOf(now) : null)
    if (!before || !now || before.block.id !== now.block.id) return
    const news = newsOf(before, now)
    if (news.length > 0) announce(joinItems(news))
  }
  look(outlineStore.getState())
  const fields = ["trees", "objects", "editing", "selection"] as const
  return outlineStore.subscribe((state, previous) => {
    if (fields.some(name => state[name] !== previous[name])) look(state)
  })
}
