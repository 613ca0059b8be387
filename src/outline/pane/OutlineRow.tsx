import { type MouseEvent, memo, useLayoutEffect, useState } from "react"
import { leaveExpectedCaret } from "#editor/surface/typeAhead.ts"
import { type Block, parseTreeKey } from "#model/blocks/block.ts"
import { isAncestor, isVisible } from "#model/blocks/treeReading.ts"
import { translate } from "#model/i18n/translate.ts"
import { holdsCaret } from "#model/ops/blockContent.ts"
import { editingState, resolvePane } from "#model/store/outlineState.ts"
import { type AfterEdit, dispatch, outlineStore, setSelection } from "#model/store/outlineStore.ts"
import { keepFocus } from "#shared/controls/keepFocus.ts"
import { classNames } from "#shared/lib/classNames.ts"
import { appShellKind } from "#shared/lib/platform.ts"
import { handledKinds } from "../drag/handledKinds.ts"
import { leaveField } from "../selection/rowElements.ts"
import { openBlockMenu } from "../state/blockMenuAnchor.ts"
import { kindWidgetFor, ownerOf } from "../state/blockRegistries.ts"
import { nestedBodies } from "../state/nestedBodies.ts"
import { useOutlineContext } from "../state/outlineContext.ts"
import { useRowView } from "./paneRows.ts"
import { RowList } from "./RowList.tsx"
import { RowMarker } from "./RowMarker.tsx"
import { RowTextBox } from "./RowTextBox.tsx"
import { rowLayout } from "./rowLayout.ts"
import { isHeading } from "./rowView.ts"
import { extendSelectionTo } from "./startEditing.ts"

/** One block, and under it the blocks that it holds. */
export const OutlineRow = memo(({ id }: { readonly id: string }) => {
  const view = useRowView(id)
  const { pane, tree, layout: noteLayout } = useOutlineContext()
  const [hasReferences, setReferences] = useState(false)
  const isCaretRefused = view?.isEditing && !takesCaret(view.block)
  useLayoutEffect(() => {
    if (!isCaretRefused) return
    setSelection({ anchor: id, head: id }, pane)
    leaveExpectedCaret()
  }, [isCaretRefused, id, pane])
  if (!view) return null

  const { block, kids, refCount } = view
  const { kind, collapsed } = block
  const isEditing = view.isEditing && !isCaretRefused
  const layout = rowLayout(kind, parseTreeKey(tree).part)
  const isParent = kids.length > 0 && kind !== "tabs"
  const openMenu = (event: MouseEvent) => openBlockMenu(event, id)
  const markerClass = `row-marker ${layout.marker}`
  const context = { id, block, editing: isEditing, markerClass, openMenu }
  const owner = ownerOf(block)
  const { References, Tabs } = nestedBodies
  return (
    <div
      className="outline-block"
      data-block-id={id}
      data-kind={kind}
      data-collapsed={collapsed ? "" : undefined}
      data-selected={view.selected ? "" : undefined}
    >
      <div
        className={classNames(
          "row",
          layout.row,
          isParent && "row-parent",
          refCount > 0 && "row-referenced",
        )}
        data-block-row=""
        data-selection-head={view.selectionHead ? "" : undefined}
        data-editing={isEditing ? "" : undefined}
      >
        {isHeading(kind) && (
          <span aria-hidden className={`row-level ${layout.marker}`} data-heading-level="">
            {kind!.toUpperCase()}
          </span>
        )}
        {isParent && (
          <button
            type="button"
            tabIndex={-1}
            aria-label={translate(collapsed ? "blockMenu.expand" : "blockMenu.collapse")}
            className={`row-fold ${layout.marker}`}
            onMouseDown={keepFocus}
            onClick={() => toggleFold(id, pane)}
          />
        )}
        {kindWidgetFor(kind)?.marker?.(context) ?? (
          <RowMarker
            {...context}
            number={view.number}
            isFolded={isParent && collapsed}
            isDocument={noteLayout === "document"}
          />
        )}
        {isEditing && handledKinds.has(kind) && appShellKind() && (
          <button
            type="button"
            tabIndex={-1}
            data-block-handle=""
            aria-label={translate("blockRow.menuDragToMove")}
            className={`row-handle ${layout.marker}`}
            onMouseDown={keepFocus}
          />
        )}
        {owner ? (
          owner.body(context)
        ) : kind === "tabs" && Tabs ? (
          <Tabs id={id} />
        ) : kind === "divider" ? (
          <Divider id={id} pane={pane} openMenu={openMenu} />
        ) : (
          <RowTextBox id={id} pane={pane} view={view} isEditing={isEditing} layout={layout}>
            {kindWidgetFor(kind)?.inside?.(context)}
          </RowTextBox>
        )}
        {refCount > 0 && (
          <ReferenceCount
            count={refCount}
            isOpen={hasReferences}
            onToggle={
              References && !pane.startsWith("blockref:")
                ? () => setReferences(!hasReferences)
                : undefined
            }
          />
        )}
      </div>
      {References && hasReferences && refCount > 0 && (
        <References id={id} host={pane} count={refCount} onClose={() => setReferences(false)} />
      )}
      {kindWidgetFor(kind)?.below?.(context)}
      {isParent && !collapsed && (
        <div data-children="">
          <RowList ids={kids} />
        </div>
      )}
    </div>
  )
})

/**
 * A caret that would be hidden moves up to the folded block, so that one can go on writing: also the
 * one on the other side, where the same note may be open.
 */
const toggleFold = (id: string, pane: string): void => {
  const { editing } = outlineStore.getState()
  const moveCaret: AfterEdit = (_result, _pane, next) => {
    const written = editing && resolvePane(next, editing.pane)
    if (!written || !isAncestor(written.tree, id, editing.id)) return null
    if (isVisible(written.tree, written.scope, editing.id)) return null
    return editingState({ id, caret: "end", pane: editing.pane })
  }
  dispatch({ type: "toggleCollapse", id }, moveCaret, pane)
}

/** A table holds the caret in one of its cells. */
const takesCaret = (block: Block): boolean =>
  block.kind === "table"
    ? Boolean(outlineStore.getState().editing?.cell)
    : holdsCaret(block) && !ownerOf(block)

interface DividerProps {
  readonly id: string
  readonly pane: string
  readonly openMenu: (event: MouseEvent) => void
}

const Divider = ({ id, pane, openMenu }: DividerProps) => {
  const select = (event: MouseEvent) => {
    event.preventDefault()
    leaveField()
    const isExtended = event.shiftKey && event.button === 0 && extendSelectionTo(pane, id)
    if (!isExtended) setSelection({ anchor: id, head: id }, pane)
  }
  // biome-ignore lint/a11y/noStaticElementInteractions: The keyboard reaches it by the selection.
  return <div className="row-divider" onMouseDown={select} onContextMenu={openMenu} />
}

interface ReferenceCountProps {
  readonly count: number
  readonly isOpen: boolean
  /** Absent where the list of references can't be opened. */
  readonly onToggle: (() => void) | undefined
}

const ReferenceCount = ({ count, isOpen, onToggle }: ReferenceCountProps) => {
  if (!onToggle) {
    return (
      <span
        data-ref-count={count}
        className="row-references"
        title={translate("messages.references", { count })}
      >
        {count}
      </span>
    )
  }
  return (
    <button
      type="button"
      data-ref-count={count}
      aria-expanded={isOpen}
      aria-label={translate(isOpen ? "refs.blockRefsClose" : "refs.blockRefsOpen")}
      className="row-references"
      onMouseDown={keepFocus}
      onClick={onToggle}
    >
      {count}
    </button>
  )
}
