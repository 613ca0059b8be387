import * as Tooltip from "radix-ui/tooltip"
import { type ReactNode, useEffect, useState } from "react"
import { flushSync } from "react-dom"
import { onKeyLayer } from "#shared/lib/keyLayers.ts"
import { hasCoarsePointerOnly } from "#shared/lib/platform.ts"
import { KeyCap } from "./KeyHints.tsx"

/** Stands once around everything that has tooltips, and sets how long a pointer must rest on it. */
export const TooltipProvider = ({ delay, children }: { delay: number; children: ReactNode }) => (
  <Tooltip.Provider delayDuration={delay} skipDelayDuration={300} disableHoverableContent>
    {children}
  </Tooltip.Provider>
)

/**
 * Closes the hint before the Escape key reaches anything else. Radix would use the key up for the
 * hint, and the user would have to press it twice to close a dialog.
 */
const useHintState = () => {
  const [isOpen, setOpen] = useState(false)
  useEffect(() => {
    if (!isOpen) return
    return onKeyLayer("first", ({ key }) => {
      if (key === "Escape") flushSync(() => setOpen(false))
    })
  }, [isOpen])
  return [isOpen, setOpen] as const
}

/** Whether the button has opened a popup, which the hint would cover. */
const hasOpened = (button: Element): boolean =>
  button.matches('[aria-haspopup][aria-expanded="true"]')

export interface HintTooltipProps {
  /** Empty when the element already shows the label. */
  readonly label: string
  /** The keys that do the same as the element. */
  readonly keys?: string | undefined
  readonly detail?: ReactNode
  readonly side?: "top" | "right" | "bottom" | "left" | undefined
  /** The element that the hint belongs to. */
  readonly children: ReactNode
}

export const HintTooltip = ({ label, keys, detail, side, children }: HintTooltipProps) => {
  const [isWanted, setOpen] = useHintState()
  const isOpen = isWanted && label !== ""
  return (
    <Tooltip.Root open={isOpen} onOpenChange={setOpen}>
      <Tooltip.Trigger
        asChild
        onPointerMove={event => {
          if (hasOpened(event.currentTarget)) event.preventDefault()
        }}
        onFocus={event => {
          // A press or a closing dialog also gives the focus, but only people at
          // the keyboard want the hint.
          const button = event.currentTarget
          const isAtKeyboard = button.matches(":focus-visible") && !hasCoarsePointerOnly()
          if (!isAtKeyboard || hasOpened(button)) event.preventDefault()
        }}
      >
        {children}
      </Tooltip.Trigger>
      {isOpen && (
        <Tooltip.Portal>
          <Tooltip.Content
            side={side}
            sideOffset={6}
            collisionPadding={8}
            data-slot="tooltip-content"
            className="float-in pointer-events-none z-64 max-w-72 rounded-sm bg-foreground px-2 py-1 text-xs text-background"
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
