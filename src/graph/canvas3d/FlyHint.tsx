/*
 * Shows the text for the current fly mode and fades it out after a timer. A change of `mode` or
 * `change` restarts the timer, and a stored flag gives the first showing more time.
 */
import { useEffect, useState } from "react"
import { storedText } from "#data/prefs/localValues.ts"
import { translate } from "#model/i18n/translate.ts"
import { classNames } from "#shared/lib/classNames.ts"
import type { FlyMode } from "./flyControl.ts"

const seenFlag = storedText("plenk-os:graph-fly-hint")

const texts = { free: "graphFly.hintFree", locked: "graphFly.hintLocked" } as const

/** In milliseconds; who flies for the first time has longer to read it. */
const hintTime = { first: 10_000, later: 5000 }

/**
 * Asking uses up the first time, since it sets the flag. If the storage can't be read, the answer
 * is false.
 */
const showsFirst = (): boolean => {
  const stored = seenFlag.tryRead()
  if (!stored.ok || stored.text) return false
  seenFlag.write("1")
  return true
}

export interface FlyHintState {
  readonly mode: FlyMode
  /** Counts the changes, each of which shows the hint again. */
  readonly change: number
}

/** Says for a while how one flies. */
export const FlyHint = ({ mode, change }: FlyHintState) => {
  // Holds the number of the change that has faded, not a boolean. After change 3 has faded, change
  // 4 differs from it, so the hint is visible again without a reset.
  const [faded, setFaded] = useState(0)
  useEffect(() => {
    // Returns before `showsFirst`, so the longer first showing isn't spent while nothing is shown.
    if (mode === "off") return
    const time = showsFirst() ? hintTime.first : hintTime.later
    const timer = setTimeout(() => setFaded(change), time)
    return () => clearTimeout(timer)
  }, [mode, change])
  return (
    <div
      role="status"
      className="pointer-events-none absolute inset-x-0 bottom-16 mx-auto w-fit max-w-[min(90%,36rem)]"
    >
      {mode !== "off" && (
        <p
          data-fly-hint={mode}
          className={classNames(
            "rounded-xl bg-popover px-3.5 py-2 text-center text-balance text-compact text-popover-foreground shadow-raised transition-opacity duration-700",
            faded === change && "opacity-0",
          )}
        >
          {translate(texts[mode])}
        </p>
      )}
    </div>
  )
}
