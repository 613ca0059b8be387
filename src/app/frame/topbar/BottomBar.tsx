import { type ReactNode, useEffect, useRef } from "react"
import { classNames } from "#shared/lib/classNames.ts"

/** Hides the tools while the user types, until the pointer moves or presses. Returns a function that ends this. */
const tuckAway = (tools: HTMLElement): (() => void) => {
  const column = tools.parentElement!
  const listening = new AbortController()
  const tuck = ({ type }: Event) => tools.toggleAttribute("data-tucked", type === "input")
  for (const type of ["input", "pointermove", "pointerdown"]) {
    column.addEventListener(type, tuck, { signal: listening.signal })
  }
  return () => listening.abort()
}

interface BottomBarProps {
  readonly className?: string | undefined
  readonly children: ReactNode
}

/**
 * Tools over the lower edge of the parent element; presses beside them go to the text below. On
 * phones they stand below the text instead, since they would cover a part of it.
 */
export const BottomBar = ({ className, children }: BottomBarProps) => {
  const bar = useRef<HTMLDivElement>(null)
  useEffect(() => tuckAway(bar.current!), [])
  return (
    <div
      ref={bar}
      data-app-hide=""
      className={classNames(
        "transition-opacity data-tucked:not-focus-within:not-has-aria-expanded:opacity-0 phone:opacity-100! pointer-coarse:data-tucked:*:pointer-events-none phone:*:pointer-events-auto!",
        "pointer-events-none absolute inset-x-0 bottom-0 z-10 mx-auto flex justify-end px-5.5 pb-4.5 *:pointer-events-auto phone:static phone:w-full phone:flex-none phone:px-2 phone:pb-[env(safe-area-inset-bottom)]",
        className,
      )}
    >
      {children}
    </div>
  )
}
