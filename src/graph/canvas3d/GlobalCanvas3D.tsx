import { useEffect, useRef, useState } from "react"
import { commandTable } from "#core/navigation/keys/commandTable.ts"
import { combinationLabel, platformKeys } from "#core/navigation/keys/shortcutKeys.ts"
import { storedText } from "#data/prefs/localValues.ts"
import { translate } from "#model/i18n/translate.ts"
import { classNames } from "#shared/lib/classNames.ts"
import { currentPlatform } from "#shared/lib/platform.ts"
import { type GraphCanvasProps, useGraphCanvas } from "../shared/useGraphCanvas.tsx"
import type { FlatLayout } from "../shared/viewHandover.ts"
import type { FlyMode } from "./flyControl.ts"
import { GraphCanvas3D } from "./graphCanvas3D.ts"

const seenFlag = storedText("plenk-os:graph-fly-hint")

const texts = { free: "graphFly.hintFree", locked: "graphFly.hintLocked" } as const

/** How long the hint is shown, in milliseconds. The first time it stays longer. */
const hintTime = { first: 10_000, later: 5000 }

const showsFirst = (): boolean => {
  const stored = seenFlag.tryRead()
  if (!stored.ok || stored.text) return false
  seenFlag.write("1")
  return true
}

interface FlyHintState {
  readonly mode: FlyMode
  /** Rises with every change of the mode. Each one shows the hint again. */
  readonly change: number
}

interface FlyHintProps extends FlyHintState {
  /** Whether there are no more notes ahead to fly to. */
  readonly isDeserted: boolean
}

const flyKeyCaps = (): string =>
  platformKeys(commandTable.graphFlyMove, currentPlatform())
    .map(keys => combinationLabel(keys))
    .join(" ")

/** Shows for a while how to fly, and how to come back for users who have left the notes behind. */
const FlyHint = ({ mode, change, isDeserted }: FlyHintProps) => {
  const [faded, setFaded] = useState(0)
  useEffect(() => {
    if (mode === "off") return
    const time = showsFirst() ? hintTime.first : hintTime.later
    const timer = setTimeout(() => setFaded(change), time)
    return () => clearTimeout(timer)
  }, [mode, change])
  const hasRead = faded === change
  const isLost = isDeserted && hasRead
  return (
    <div
      role="status"
      className="pointer-events-none absolute inset-x-0 bottom-16 mx-auto w-fit max-w-[min(90%,36rem)]"
    >
      {mode !== "off" && (
        <p
          key={String(isLost)}
          data-fly-hint={isLost ? "deserted" : mode}
          className={classNames(
            "rounded-xl bg-popover px-3.5 py-2 text-center text-balance text-compact text-popover-foreground shadow-raised transition-opacity duration-700",
            // Shown after a moment, since a quick turn may bring notes back into view.
            isLost && "animate-[fade-in_160ms_800ms_backwards]",
            hasRead && !isLost && "opacity-0",
          )}
        >
          {translate(isLost ? "graphFly.hintDeserted" : texts[mode], {
            keys: flyKeyCaps(),
          })}
        </p>
      )}
    </div>
  )
}

interface GlobalCanvas3DProps extends GraphCanvasProps {
  /** The layout of the flat graph that will replace the deep graph. */
  readonly flattenTo: FlatLayout | null
  readonly onFlattened: (layout: FlatLayout) => void
  readonly flying: boolean
  readonly onFlyEnd: () => void
}

/** The graph of all notes in space, as a component. */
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
    // A flat graph may work even if the deep graph doesn't.
    if (hasFailed && flattenTo) latest.current.onFlattened(flattenTo)
    else scene?.flatten(flattenTo)
  }, [scene, hasFailed, flattenTo, snapshot])
  useEffect(() => scene?.setFlying(flying), [scene, flying])
  return element
}

export default GlobalCanvas3D
