import { useEffect, useRef, useState } from "react"
import { type GraphCanvasProps, useGraphCanvas } from "../shared/useGraphCanvas.tsx"
import type { FlatLayout } from "../shared/viewHandover.ts"
import { FlyHint, type FlyHintState } from "./FlyHint.tsx"
import { GraphCanvas3D } from "./graphCanvas3D.ts"

interface GlobalCanvas3DProps extends GraphCanvasProps {
  /** The flat graph that is to take its place. */
  readonly flattenTo: FlatLayout | null
  readonly onFlattened: (layout: FlatLayout) => void
  readonly flying: boolean
  readonly onFlyEnd: () => void
}

/** The graph of all notes in space, on the page. */
const GlobalCanvas3D = (props: GlobalCanvas3DProps) => {
  const { snapshot, flattenTo, flying, handoff } = props
  const latest = useRef(props)
  latest.current = props
  const [hint, setHint] = useState<FlyHintState>({ mode: "off", change: 0 })
  const [isDeserted, setDeserted] = useState(false)
  const [scene, element, hasFailed] = useGraphCanvas(
    props,
    ({ hooks, ...place }) =>
      new GraphCanvas3D({
        ...place,
        slot: handoff,
        hooks: {
          ...hooks,
          onFlattened: layout => latest.current.onFlattened(layout),
          onFly: mode =>
            setHint(last => (last.mode === mode ? last : { mode, change: last.change + 1 })),
          onDeserted: setDeserted,
          onFlyEnd: () => latest.current.onFlyEnd(),
        },
      }),
    { isDeep: true, hint: <FlyHint {...hint} isDeserted={isDeserted} /> },
  )
  useEffect(() => {
    // A flat graph may work where this one doesn't.
    if (hasFailed && flattenTo) latest.current.onFlattened(flattenTo)
    else scene?.flatten(flattenTo)
  }, [scene, hasFailed, flattenTo, snapshot])
  useEffect(() => scene?.setFlying(flying), [scene, flying])
  return element
}

export default GlobalCanvas3D
