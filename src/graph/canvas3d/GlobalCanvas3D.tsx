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

/** In milliseconds; who flies for the first time has longer to read it. */
const hintTime = { first: 10_000, later: 5000 }

const showsFirst = (): boolean => {
  const stored = seenFlag.tryRead()
  if (!stored.ok || stored.text) return false
  seenFlag.write("1")
  return true
}

interface FlyHintState {
  readonly mode: FlyMode
  /** Counts the changes, each of which shows the hint again. */
  readonly change: number
}

interface FlyHintProps extends FlyHintState {
  /** There is no note to fly on to. */
  readonly isDeserted: boolean
}

const flyKeyCaps = (): string =>
  platformKeys(commandTable.graphFlyMove, currentPlatform())
    .map(keys => combinationLabel(keys))
    .join(" ")

/** Says for a while how one flies, and to whoever has left the notes behind how to come back. */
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
            // Whoever turns round quickly has notes before him again.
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
