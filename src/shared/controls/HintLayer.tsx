import { Tooltip } from "radix-ui"
import { useEffect, useState } from "react"
import { flushSync } from "react-dom"
import { onKeyLayer } from "#shared/lib/keyLayers.ts"
import type { Hint, WantedHints } from "./HintTooltip.tsx"
import { KeyCap } from "./KeyCap.tsx"
import { type Loan, TriggerStandIn } from "./lentTrigger.tsx"

/** A press or a closing dialog also focuses; only someone at the keyboard wants the hint. */
const isFocusedByKey = (element: Element | null): boolean =>
  element?.matches(":focus-visible") === true

/**
 * Radix would take the Escape key for the hint alone, and whoever meant the dialog or the zen mode
 * would have to press it twice. So a hint is gone before the key gets there, and never fades out.
 */
const useHintState = (element: Element | null) => {
  // The focus that brought the hint here came before Radix could see it.
  const [isOpen, setOpen] = useState(() => isFocusedByKey(element))
  useEffect(() => {
    if (!isOpen) return
    return onKeyLayer("first", ({ key }) => {
      if (key === "Escape") flushSync(() => setOpen(false))
    })
  }, [isOpen])
  return [isOpen, setOpen] as const
}

const HintView = ({ loan, hint }: { readonly loan: Loan; readonly hint: Hint }) => {
  const { label, keys, detail, side } = hint
  const [isOpen, setOpen] = useHintState(loan.element)
  return (
    <Tooltip.Root open={isOpen} onOpenChange={setOpen}>
      <Tooltip.Trigger
        asChild
        onFocus={event => {
          if (!isFocusedByKey(event.currentTarget)) event.preventDefault()
        }}
      >
        <TriggerStandIn loan={loan} />
      </Tooltip.Trigger>
      {isOpen && (
        <Tooltip.Portal>
          <Tooltip.Content
            side={side}
            sideOffset={6}
            collisionPadding={8}
            data-slot="tooltip-content"
            className="float-in pointer-events-none z-60 max-w-72 rounded-sm bg-foreground px-2 py-1 text-xs text-background"
          >
            <span className="flex items-center gap-2">
              {label}
              {keys && <KeyCap className="-mr-0.5 rounded-xs bg-background/18 px-1">{keys}</KeyCap>}
            </span>
            {detail && <span className="mt-0.5 block opacity-80">{detail}</span>}
          </Tooltip.Content>
        </Tooltip.Portal>
      )}
    </Tooltip.Root>
  )
}

/** All hints of the page. They know of each other: the second one shows without a delay. */
export const HintLayer = ({ hints, delay }: WantedHints & { readonly delay: number }) => (
  <Tooltip.Provider delayDuration={delay} skipDelayDuration={300} disableHoverableContent>
    {[...hints].map(([loan, hint]) => (
      <HintView key={loan.key} loan={loan} hint={hint} />
    ))}
  </Tooltip.Provider>
)
