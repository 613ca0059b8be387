/*
 * Draws a list of sibling blocks and, by recursion, the tree beneath it. The ids are cut into
 * stretches, and each stretch is either mounted rows or one box of estimated height; drawnRows.ts
 * switches between the two through callbacks that a stretch registers after layout. A mounted row
 * reads its view by id, builds one row context from it, and hands that to the functions of its
 * block kind for marker, body and what follows below. Unfolded children go through RowList again,
 * so the lists under a row exist only while the row itself is mounted.
 */
import { memo, useLayoutEffect, useRef, useState } from "react"
import { lazyComponent } from "#core/navigation/dialogs/lazyComponents.tsx"
import { leaveComingCaret } from "#editor/nextWord/comingCaret.ts"
import { emptyTree, parseTreeKey } from "#model/blocks/block.ts"
import { isCollapsed } from "#model/blocks/treeReading.ts"
import { labelled } from "#model/i18n/punctuation.ts"
import { formatNumber, translate } from "#model/i18n/translate.ts"
import { cellContentAt } from "#model/kinds/table.ts"
import { holdsCaret } from "#model/ops/blockContent.ts"
import { outlineStore, setSelection } from "#model/store/outlineStore.ts"
import { classNames } from "#shared/lib/classNames.ts"
import { appShellKind, hasCoarsePointerOnly } from "#shared/lib/platform.ts"
import { checkboxDrag, startBulletDrag } from "../drag/blockDrag.tsx"
import { blockWords, controlLabel } from "../kinds/blockWords.ts"
import type { RowContext } from "../kinds/rowKind.ts"
import { rowKind, rowLayout } from "../kinds/rowKinds.tsx"
import { TextBox } from "../kinds/TextBox.tsx"
import { openBlockMenu } from "../menu/menuContext.ts"
import { useOutlineContext } from "../state/outlineContext.ts"
import { mayDraw, watchStretch } from "./drawnRows.ts"
import { useRowView } from "./paneRows.ts"
import { columnWidth, type RowSketch, sketchRows } from "./rowSketch.ts"
import { type Stretch, stretchesOf } from "./rowStretches.ts"
import { toggleFold } from "./toggleFold.ts"

interface RowsProps {
  readonly ids: readonly string[]
}

/** The rows of one list of children. */
export const RowList = ({ ids }: RowsProps) => {
  // The previous cut is handed to stretchesOf along with the new ids. StretchView is memoized and
  // compares ids by identity, so a stretch can skip rendering only if it gets the very same array
  // again.
  const last = useRef<readonly Stretch[]>([])
  last.current = stretchesOf(ids, last.current)
  return last.current.map(stretch => <StretchView key={stretch.key} ids={stretch.ids} />)
}

const StretchView = memo(({ ids }: RowsProps) => {
  const { pane, tree } = useOutlineContext()
  // Reads the store at the moment of the call instead of subscribing, so an edit alone doesn't
  // redraw an empty box. A tree that isn't in the store counts as empty.
  const sketchThem = (): RowSketch =>
    sketchRows(outlineStore.getState().trees.get(tree) ?? emptyTree, parseTreeKey(tree).part, ids)
  /** The placeholder for rows that aren't drawn; null while they are. */
  const [sketch, setSketch] = useState(() => (mayDraw(ids) ? null : sketchThem()))
  const [sketchedIds, setSketchedIds] = useState(ids)
  // When rows move into an undrawn stretch, it needs their height at once, or the visible rows
  // would jump.
  if (ids !== sketchedIds) {
    // Setting state while rendering makes React run the component again before it commits, so the
    // outdated height never reaches the page. The ids must be recorded here, or the condition
    // would stay true and the rendering would never end.
    setSketchedIds(ids)
    if (sketch) setSketch(sketchThem())
  }
  const element = useRef<HTMLDivElement>(null)
  const isDrawn = !sketch
  // A drawn stretch counts only its own ids, because the lists under its rows register stretches
  // themselves. With 20 ids and 480 rows in the sketch it counts 480 while empty, which alone
  // passes the limit of 400 for a long note, but 20 once drawn.
  const rows = sketch?.rows ?? ids.length
  // The registered object is a snapshot, so it is replaced whenever a value in it changes; the
  // cleanup from watchStretch takes the old one out first. Both branches below attach the ref, so
  // the element exists by the time this runs.
  useLayoutEffect(
    () =>
      watchStretch({
        pane,
        ids,
        rows,
        isDrawn,
        element: element.current!,
        // Also called by drawRow on stretches that are drawn already, where null is the current
        // state and serves to overrule a removal still in progress.
        draw: () => setSketch(null),
        // Makes a new sketch each time, so calling it on an empty stretch updates the height of
        // the box, as guessHeights does after a fold.
        clear: () => setSketch(sketchThem()),
      }),
    [pane, tree, ids, rows, isDrawn],
  )
  if (!sketch) {
    return (
      <div ref={element}>
        {ids.map(id => (
          <OutlineRow key={id} id={id} />
        ))}
      </div>
    )
  }
  // The box is a list item itself, as it stands in the list in place of the rows that would have
  // that role.
  return (
    <div ref={element} role="listitem" className="rows-undrawn" style={{ height: sketch.height }}>
      {sketch.text}
    </div>
  )
})

const BlockRefPanel = lazyComponent(
  async () => (await import("../references/BlockRefPanel.tsx")).BlockRefPanel,
)

/** A block with its children. */
const OutlineRow = memo(({ id }: { readonly id: string }) => {
  const view = useRowView(id)
  const { pane, tree, layout: noteLayout, scope } = useOutlineContext()
  // Lives in the row, so it would be lost if the stretch were removed. The expanded reference
  // button matches the elements that survey spares, which keeps an open panel mounted.
  const [hasReferences, setReferences] = useState(false)
  // The caret is in a block that can't hold it: then the block gets selected instead. In a table
  // the caret must be in an existing cell.
  const isCaretRefused =
    view?.isEditing && !(view.cell ? cellContentAt(view.block, view.cell) : holdsCaret(view.block))
  // The store can't be written during rendering, so the switch to a selection waits for this
  // effect. Until then the row context below already reports no editing, and no editor is asked
  // for in a block that can't hold the caret.
  useLayoutEffect(() => {
    if (!isCaretRefused) return
    setSelection({ anchor: id, head: id }, pane)
    leaveComingCaret()
  }, [isCaretRefused, id, pane])
  // Has to stay below the hooks: a mounted row can lose its view, and React needs the same hooks
  // to be called in every render.
  if (!view) return null

  const { block, kids, refCount } = view
  // The block that the pane is zoomed into shows its children even if it is stored as collapsed,
  // and has no fold button.
  const isScope = id === scope
  const collapsed = !isScope && isCollapsed(block)
  const kind = rowKind(block.kind)
  const layout = rowLayout(block.kind, parseTreeKey(tree).part)
  // False for kinds that show their children themselves; otherwise these would appear a second
  // time in the list below.
  const isParent = kids.length > 0 && !kind.showsChildren
  const words = blockWords(block)
  // A refused caret also hides the cell, so a kind never gets a position that its table doesn't
  // have.
  const row: RowContext = {
    id,
    block,
    words,
    pane,
    editing: view.isEditing && !isCaretRefused,
    cell: isCaretRefused ? undefined : view.cell,
    active: view.selectionHead,
    markerClass: `row-marker ${layout.marker}`,
    textClass: classNames("row-text", layout.text, view.faint && "text-muted-foreground"),
    textRole: kind.role,
    height: kind.height?.(block, columnWidth()) ?? layout.height,
    openMenu: event => openBlockMenu(event, id),
    checkboxDrag: checkboxDrag(id),
  }
  // State attributes are either empty or undefined, since React would write false into a data
  // attribute as text and a selector for its presence would still match. A marker or body that is
  // absent or returns null falls back to Bullet or TextBox.
  return (
    <div
      role="listitem"
      className="outline-block"
      data-block-id={id}
      data-kind={block.kind}
      data-collapsed={collapsed ? "" : undefined}
      data-selected={view.selected ?? undefined}
    >
      <div
        className={classNames(
          "row",
          layout.row,
          isParent && "row-parent",
          refCount > 0 && "row-referenced",
          kind.height && "row-wide",
        )}
        data-block-row=""
        data-selection-head={view.selectionHead ? "" : undefined}
        data-editing={row.editing ? "" : undefined}
      >
        {kind.role?.role === "heading" && (
          <span aria-hidden className={`row-level ${layout.marker}`} data-heading-level="">
            H{kind.role["aria-level"]}
          </span>
        )}
        {isParent && !isScope && (
          <button
            type="button"
            tabIndex={-1}
            aria-expanded={!collapsed}
            aria-label={controlLabel(
              translate(collapsed ? "blockMenu.expand" : "blockMenu.collapse"),
              words,
            )}
            className={`row-fold ${layout.marker}`}
            onClick={() => toggleFold(id, pane)}
          />
        )}
        {kind.marker?.(row) ?? (
          <Bullet
            {...row}
            number={view.number}
            isFolded={isParent && collapsed}
            isGrip={
              !view.number &&
              (kind.bullet === "grip" || (noteLayout === "document" && kind.bullet !== "dot"))
            }
          />
        )}
        {row.editing && kind.hasHandle && appShellKind() && (
          <button
            type="button"
            tabIndex={-1}
            data-block-handle=""
            aria-label={controlLabel(translate("blockRow.menuDragToMove"), words)}
            className={`row-handle ${layout.marker}`}
          />
        )}
        {kind.body?.(row) ?? <TextBox row={row} before={kind.inside?.(row)} />}
        {refCount > 0 && (
          <ReferenceCount
            count={refCount}
            isOpen={hasReferences}
            onToggle={
              pane.startsWith("blockref:") ? undefined : () => setReferences(!hasReferences)
            }
          />
        )}
      </div>
      {hasReferences && (
        <BlockRefPanel id={id} host={pane} count={refCount} onClose={() => setReferences(false)} />
      )}
      {kind.below?.(row)}
      {isParent && !collapsed && (
        <div role="list" data-children="">
          <RowList ids={kids} />
        </div>
      )}
    </div>
  )
})

interface ReferenceCountProps {
  readonly count: number
  readonly isOpen: boolean
  /** Undefined if the list of references can't be opened. */
  readonly onToggle: (() => void) | undefined
}

/**
 * In panes whose name starts with "blockref:" the row passes no onToggle, so the count is plain
 * text there and opens no further panel.
 */
const ReferenceCount = ({ count, isOpen, onToggle }: ReferenceCountProps) => {
  if (!onToggle) {
    return (
      <span
        data-ref-count={count}
        className="row-references"
        title={translate("messages.references", { count })}
      >
        {formatNumber(count)}
      </span>
    )
  }
  return (
    <button
      type="button"
      data-ref-count={count}
      aria-expanded={isOpen}
      aria-label={labelled(
        translate(isOpen ? "refs.blockRefsClose" : "refs.blockRefsOpen"),
        formatNumber(count),
      )}
      className="row-references"
      onClick={onToggle}
    >
      {formatNumber(count)}
    </button>
  )
}

interface BulletProps extends RowContext {
  /**
   * 0 if the block has no number. Then the label has no prefix, data-number is left out and the
   * button is empty; 3 gives "3." in both the label and the button.
   */
  readonly number: number
  /** Whether the block has hidden children. */
  readonly isFolded: boolean
  /** Whether there is only a grip to drag the block by, and no dot. */
  readonly isGrip: boolean
}

/** The bullet before the text: a dot, or the number in a numbered list. */
const Bullet = ({ id, words, markerClass, openMenu, number, isFolded, isGrip }: BulletProps) => (
  <button
    type="button"
    tabIndex={-1}
    aria-label={`${number ? `${number}. ` : ""}${controlLabel(translate("blockMenu.zoomIn"), words)}`}
    title={hasCoarsePointerOnly() ? undefined : translate("blockRow.bulletHint")}
    data-bullet={isGrip ? "grip" : ""}
    data-number={number || undefined}
    data-folded={isFolded ? "" : undefined}
    className={`${markerClass} row-bullet`}
    onMouseDown={event => startBulletDrag(event, id)}
    onContextMenu={openMenu}
  >
    {number ? <span>{number}.</span> : null}
  </button>
)
