import { type ReactNode, useEffect, useRef } from "react"
import { classNames } from "#shared/lib/classNames.ts"
import { tuckAway } from "./tuckAway.ts"

interface BottomBarProps {
  readonly className?: string | undefined
  readonly children: ReactNode
}

/** Lies over the foot of its parent; only what it carries can be pressed. */
export const BottomBar = ({ className, children }: BottomBarProps) => {
  const bar = useRef<HTMLDivElement>(null)
  useEffect(() => tuckAway(bar.current!), [])
  return (
    <div
      ref={bar}
      data-app-hide=""
      className={classNames(
        "transition-opacity data-tucked:not-focus-within:not-has-aria-expanded:opacity-0 pointer-coarse:data-tucked:*:pointer-events-none",
        "pointer-events-none absolute inset-x-0 bottom-0 z-10 mx-auto flex justify-end px-5.5 pb-4.5 *:pointer-events-auto max-md:px-3 max-md:pb-[max(0.75rem,env(safe-area-inset-bottom))]",
        className,
      )}
    >
      {children}
    </div>
  )
}
