/*
 * Cuts a list of children into stretches and lets each switch between rows and an empty box of
 * estimated height. mayDraw settles the first state; afterwards the callbacks given to
 * watchStretch change it.
 */
import { memo, useLayoutEffect, useRef, useState } from "react"
import { emptyTree, parseTreeKey } from "#model/blocks/block.ts"
import { outlineStore } from "#model/store/outlineStore.ts"
import { useOutlineContext } from "../state/outlineContext.ts"
import { mayDraw, watchStretch } from "./drawnRows.ts"
import { OutlineRow } from "./OutlineRow.tsx"
import { type RowSketch, sketchRows } from "./rowSketch.ts"
import { type Stretch, stretchesOf } from "./rowStretches.ts"

interface RowsProps {
  readonly ids: readonly string[]
}

/** The rows of one child list. */
export const RowList = ({ ids }: RowsProps) => {
  const last = useRef<readonly Stretch[]>([])
  last.current = stretchesOf(ids, last.current)
  return last.current.map(stretch => <StretchView key={stretch.key} ids={stretch.ids} />)
}

const StretchView = memo(({ ids }: RowsProps) => {
  const { pane, tree } = useOutlineContext()
  // Takes the tree from the store when called, without subscribing to it, so a sketch shows the
  // state at that moment.
  const sketchThem = (): RowSketch =>
    sketchRows(outlineStore.getState().trees.get(tree) ?? emptyTree, parseTreeKey(tree).part, ids)
  /** Null while the rows themselves are drawn. */
  const [sketch, setSketch] = useState(() => (mayDraw(ids) ? null : sketchThem()))
  const [sketchedIds, setSketchedIds] = useState(ids)
  // Rows moved into an undrawn stretch need their room at once, or what is in sight jumps.
  if (ids !== sketchedIds) {
    // Comes first so that the repeated render finds equal ids and stops; React repeats it before
    // anything is committed.
    setSketchedIds(ids)
    if (sketch) setSketch(sketchThem())
  }
  const element = useRef<HTMLDivElement>(null)
  const isDrawn = !sketch
  useLayoutEffect(
    () =>
      watchStretch({
        pane,
        ids,
        isDrawn,
        element: element.current!,
        draw: () => setSketch(null),
        // Builds a fresh sketch even if the stretch is empty already, which is how a wrong height
        // gets corrected.
        clear: () => setSketch(sketchThem()),
      }),
    [pane, tree, ids, isDrawn],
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
  return (
    <div ref={element} className="rows-undrawn" style={{ height: sketch.height }}>
      {sketch.text}
    </div>
  )
})
