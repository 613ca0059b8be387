import { type MouseEvent, useEffect } from "react"
import type { ServerHit } from "#data/api/readEndpoints.ts"
import { loadBody, useIsBodyLoading } from "#data/bodies/bodyLoading.ts"
import { useNoteLayout } from "#data/objects/noteLayouts.ts"
import { expectCaret } from "#editor/typedAhead/comingCaret.ts"
import { existingNote } from "#editor/typedAhead/typedText.ts"
import { InlineContentView } from "#editor/view/InlineContentView.tsx"
import { blockFromRow, blockRowFromServer } from "#exchange/rowMappers.ts"
import { normalizePart, treeKey } from "#model/blocks/block.ts"
import { useOutlineStore } from "#model/store/useOutlineStore.ts"
import { rowLayout } from "#outline/kinds/rowKinds.tsx"
import { OutlinePane } from "#outline/pane/OutlinePane.tsx"
import { isPlainPress } from "#outline/pane/startEditing.ts"
import { classNames } from "#shared/lib/classNames.ts"

interface FoundLineProps {
  readonly row: ServerHit
  readonly pane: string
}

/** The line as the server sent it. A press fetches its note, and puts the caret here. */
const SentLine = ({ row, pane }: FoundLineProps) => {
  const { id, object_id: objectId } = row
  const block = blockFromRow(blockRowFromServer(row))
  const part = normalizePart(row.part)
  const layout = rowLayout(block.kind, part)
  const isDocument = useNoteLayout(objectId) === "document"
  useEffect(() => {
    loadBody(objectId, "line").catch(() => {})
  }, [objectId])
  const write = (event: MouseEvent) => {
    if (!isPlainPress(event) || (event.target as Element).closest("a")) return
    event.preventDefault()
    const to = { pane, id, caret: { x: event.clientX, y: event.clientY } }
    expectCaret(event.currentTarget, existingNote(objectId, part), { to })
    loadBody(objectId).catch(() => {})
  }
  return (
    <div className="found-line">
      {/* biome-ignore lint/a11y/noStaticElementInteractions: The link above it leads there by keyboard. */}
      <div className={classNames("row", layout.row)} onMouseDown={write}>
        <span
          aria-hidden
          data-bullet={isDocument ? "grip" : undefined}
          className={`row-marker row-bullet ${layout.marker}`}
        />
        <div data-block-text="" className={classNames("row-text", layout.text)}>
          <InlineContentView content={block.content} />
        </div>
      </div>
    </div>
  )
}

/** A line that the server has found, as an outline that can be edited right there. */
export const FoundLine = ({ row, pane }: FoundLineProps) => {
  const { id, object_id: objectId } = row
  const part = normalizePart(row.part)
  const isHere = useOutlineStore(({ trees }) => trees.get(treeKey(objectId, part))?.blocks.has(id))
  if (!isHere) return <SentLine row={row} pane={pane} />
  return <OutlinePane nested pane={pane} objectId={objectId} part={part} scope={id} />
}

/** Whether the line was deleted or moved since the server found it. */
export const useIsGone = ({ id, object_id: objectId, part }: ServerHit): boolean => {
  const isLoading = useIsBodyLoading(objectId)
  const isMissing = useOutlineStore(({ trees }) => {
    const tree = trees.get(treeKey(objectId, normalizePart(part)))
    return tree !== undefined && !tree.blocks.has(id)
  })
  return isMissing && !isLoading
}
