/*
 * Draws a line found by the server from the hit itself until the outline store holds its block,
 * and from then on as an editable outline limited to that line. The drawn hit starts loading the
 * body of its note. Once the tree in the store contains the block, the store selector turns true
 * and the outline replaces the drawing. Whether a line is gone is read from the same trees,
 * together with the loading state of the body.
 */
import { type MouseEvent, useEffect } from "react"
import type { ServerHit } from "#data/api/readEndpoints.ts"
import { loadBody, useIsBodyLoading } from "#data/bodies/bodyLoading.ts"
import { useNoteLayout } from "#data/objects/noteLayouts.ts"
import { expectCaret } from "#editor/nextWord/comingCaret.ts"
import { existingNote } from "#editor/nextWord/typedText.ts"
import { InlineContentView } from "#editor/view/InlineContentView.tsx"
import { blockFromRow, blockRowFromServer } from "#exchange/rowMappers.ts"
import { normalizePart, treeKey } from "#model/blocks/block.ts"
import { contentPlainText } from "#model/content/contentText.ts"
import { useOutlineStore } from "#model/store/useOutlineStore.ts"
import { blockWords } from "#outline/kinds/blockWords.ts"
import type { RowContext } from "#outline/kinds/rowKind.ts"
import { rowKind, rowLayout } from "#outline/kinds/rowKinds.tsx"
import { TextBox } from "#outline/kinds/TextBox.tsx"
import { OutlinePane } from "#outline/pane/OutlinePane.tsx"
import { columnWidth } from "#outline/pane/rowSketch.ts"
import { isPlainPress } from "#outline/pane/startEditing.ts"
import { outlineContext } from "#outline/state/outlineContext.ts"
import { classNames } from "#shared/lib/classNames.ts"
import { textLanguageHint } from "#shared/lib/textLanguageHint.ts"

interface FoundLineProps {
  readonly row: ServerHit
  readonly pane: string
}

/**
 * The line as the server sent it. A press fetches its note, and puts the caret here. Only its links can be
 * used before that.
 */
const SentLine = ({ row, pane }: FoundLineProps) => {
  const { id, object_id: objectId } = row
  // The hit is turned into an ordinary block, so the row kinds that draw outlines can draw it as
  // well.
  const block = blockFromRow(blockRowFromServer(row))
  const part = normalizePart(row.part)
  const kind = rowKind(block.kind)
  const layout = rowLayout(block.kind, part)
  const noteLayout = useNoteLayout(objectId)
  // The row kinds expect the context of a live row. This one describes a row at rest: not edited,
  // not active, without a cell and with a menu that does nothing.
  const context: RowContext = {
    id,
    block,
    pane,
    words: blockWords(block),
    editing: false,
    cell: undefined,
    active: false,
    markerClass: `row-marker ${layout.marker}`,
    textClass: classNames("row-text", layout.text),
    textRole: kind.role,
    height: kind.height?.(block, columnWidth()) ?? layout.height,
    openMenu: () => {},
  }
  const marker = kind.marker?.(context)
  // A body from the kind replaces the whole text box. Without one, what the kind draws inside is
  // put before the text, and a kind with neither gets plain inline content.
  const body = kind.body?.(context)
  const media = kind.inside?.(context)
  // Loading starts as soon as the line is shown, not only with a press. If it fails, the line
  // simply stays as the server sent it.
  useEffect(() => {
    loadBody(objectId, "line").catch(() => {})
  }, [objectId])
  const write = (event: MouseEvent) => {
    // A press on a link, or one that isn't plain, keeps its usual effect.
    if (!isPlainPress(event) || (event.target as Element).closest("a")) return
    event.preventDefault()
    const to = { pane, id, caret: { x: event.clientX, y: event.clientY } }
    // The caret is announced before the loading is asked for, so the expectation already stands
    // when the outline takes the place of this line.
    expectCaret(existingNote(objectId, part), { to })
    loadBody(objectId).catch(() => {})
  }
  return (
    <div className="found-line">
      {/* biome-ignore lint/a11y/noStaticElementInteractions: The link above it leads there by keyboard. */}
      <div className={classNames("row", layout.row)} onMouseDown={write}>
        <outlineContext.Provider
          value={{ pane, objectId, tree: treeKey(objectId, part), layout: noteLayout }}
        >
          {marker ? (
            <div inert className="contents">
              {marker}
            </div>
          ) : (
            <span
              aria-hidden
              data-bullet={noteLayout === "document" ? "grip" : undefined}
              className={`${context.markerClass} row-bullet`}
            />
          )}
          {body || media ? (
            <div inert className="contents">
              {body ?? <TextBox row={context} before={media} />}
            </div>
          ) : (
            <div
              data-block-text=""
              lang={textLanguageHint(contentPlainText(block.content))}
              className={context.textClass}
            >
              <InlineContentView content={block.content} />
            </div>
          )}
        </outlineContext.Provider>
      </div>
    </div>
  )
}

/** A line that the server has found, as an outline that can be edited right there. */
export const FoundLine = ({ row, pane }: FoundLineProps) => {
  const { id, object_id: objectId } = row
  const part = normalizePart(row.part)
  // Undefined while the note has no tree, false if its tree lacks the block. Both lead to the line
  // as sent.
  const isHere = useOutlineStore(({ trees }) => trees.get(treeKey(objectId, part))?.blocks.has(id))
  if (!isHere) return <SentLine row={row} pane={pane} />
  return <OutlinePane nested pane={pane} objectId={objectId} part={part} scope={id} />
}

/** Whether the line was deleted or moved since the server found it. */
export const useIsGone = ({ id, object_id: objectId, part }: ServerHit): boolean => {
  const isLoading = useIsBodyLoading(objectId)
  // A note without a tree doesn't count as missing, since nothing is known about its lines yet.
  // While the body loads, a missing block isn't taken as gone either.
  const isMissing = useOutlineStore(({ trees }) => {
    const tree = trees.get(treeKey(objectId, normalizePart(part)))
    return tree !== undefined && !tree.blocks.has(id)
  })
  return isMissing && !isLoading
}
