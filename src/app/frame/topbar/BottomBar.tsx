import { type ReactNode, useEffect, useRef } from "react"
import { classNames } from "#shared/lib/classNames.ts"
import { tuckAway } from "./tuckAway.ts"

interface BottomBarProps {
  readonly className?: string | undefined
  readonly children: ReactNode
}

/**
 * Lies over the foot of its parent; only what it carries can be pressed. On a phone it would cover
 * half of a line there, and stands below the text instead.
 */
export const BottomBar = ({ className, children }: BottomBarProps) => {
  const bar = useRef<HTMLDivElement>(null)
  useEffect(() => tuckAway(bar.current!), [])
  return (
    <div
      ref={bar}
      data-app-hide=""
      className={classNames(
        "transition-opacity md:data-tucked:not-focus-within:not-has-aria-expanded:opacity-0 md:pointer-coarse:data-tucked:*:pointer-events-none",
        "pointer-events-none absolute inset-x-0 bottom-0 z-10 mx-auto flex justify-end px-5.5 pb-4.5 *:pointer-events-auto max-md:static max-md:w-full max-md:flex-none max-md:px-2 max-md:pb-[env(safe-area-inset-bottom)]",
        className,
      )}
    >
      {children}
    </div>
  )
}
