import { useEffect } from "react"
import { type GraphCanvasProps, useGraphCanvas } from "../shared/useGraphCanvas.tsx"
import type { FlatLayout } from "../shared/viewHandover.ts"
import { GraphCanvas2D } from "./graphCanvas2D.ts"

interface GlobalCanvasProps extends GraphCanvasProps {
  /** The note that a local graph is about. */
  readonly center?: string | undefined
  /** Beside a local graph: the note in the main area. */
  readonly current?: string | null | undefined
  readonly layout: FlatLayout
}

/** The flat graph on the page. */
const GlobalCanvas = (props: GlobalCanvasProps) => {
  const { snapshot, center, current, layout, handoff } = props
  const [scene, element] = useGraphCanvas(
    props,
    place => new GraphCanvas2D({ ...place, layout, center, slot: handoff }),
  )
  useEffect(() => scene?.setLayout(layout), [scene, layout])
  useEffect(() => {
    if (center !== undefined) scene?.mark(current ?? null)
  }, [scene, center, current, snapshot])
  return element
}

export default GlobalCanvas
