import { createContext, type ReactNode, use, useEffect, useLayoutEffect, useState } from "react"
import { lazyComponentKeepLoaded } from "#core/navigation/dialogs/lazyComponents.tsx"
import { createStateStore, type StateStore } from "#model/store/stateStore.ts"
import { useStateStore } from "#model/store/useOutlineStore.ts"
import { type Loan, TriggerSlot, useLentTrigger } from "./lentTrigger.tsx"

export interface Hint {
  readonly label: string
  /** The keys that do the same. */
  readonly keys?: string | undefined
  readonly detail?: ReactNode
  readonly side?: "top" | "right" | "bottom" | "left" | undefined
}

/** The hints that may show, by the elements that they belong to. */
export interface WantedHints {
  readonly hints: ReadonlyMap<Loan, Hint>
}

const HintLayer = lazyComponentKeepLoaded(async () => (await import("./HintLayer.tsx")).HintLayer)

const Wanted = createContext<StateStore<WantedHints> | null>(null)

const Hints = ({ wanted, delay }: { wanted: StateStore<WantedHints>; delay: number }) => {
  const hints = useStateStore(wanted, state => state.hints)
  return hints.size > 0 && <HintLayer hints={hints} delay={delay} />
}

/** Stands once above everything that has tooltips and sets how long a pointer must rest. */
export const TooltipProvider = ({ delay, children }: { delay: number; children: ReactNode }) => {
  const [wanted] = useState(() => createStateStore<WantedHints>({ hints: new Map() }))
  return (
    <Wanted value={wanted}>
      {children}
      <Hints wanted={wanted} delay={delay} />
    </Wanted>
  )
}

export interface HintTooltipProps extends Hint {
  /** The element that the hint belongs to. */
  readonly children: ReactNode
}

export const HintTooltip = ({ label, keys, detail, side, children }: HintTooltipProps) => {
  const wanted = use(Wanted)
  const trigger = useLentTrigger()
  const { loan, isWanted } = trigger
  const change = (edit: (hints: Map<Loan, Hint>) => void) =>
    wanted?.setState(({ hints }) => {
      const next = new Map(hints)
      edit(next)
      return { hints: next }
    })
  useLayoutEffect(() => {
    if (isWanted) change(hints => hints.set(loan, { label, keys, detail, side }))
  }, [isWanted, label, keys, detail, side])
  useEffect(() => () => change(hints => hints.delete(loan)), [])
  return <TriggerSlot trigger={trigger}>{children}</TriggerSlot>
}
