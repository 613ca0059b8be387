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
        "transition-opacity data-tucked:not-focus-within:not-has-aria-expanded:opacity-0 phone:opacity-100! pointer-coarse:data-tucked:*:pointer-events-none phone:*:pointer-events-auto!",
        "pointer-events-none absolute inset-x-0 bottom-0 z-10 mx-auto flex justify-end px-5.5 pb-4.5 *:pointer-events-auto phone:static phone:w-full phone:flex-none phone:px-2 phone:pb-[env(safe-area-inset-bottom)]",
        className,
      )}
    >
      {children}
    </div>
  )
}
