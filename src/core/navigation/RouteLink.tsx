import type { ComponentProps, MouseEvent } from "react"
import { isNewTabGesture, isPlainWeb } from "./linkClicks.tsx"
import { hashLink } from "./linkForms.ts"
import { openMainTab } from "./mainTabs.ts"
import { navigateToHref } from "./router.ts"
import { routeKey } from "./routes.ts"

export interface RouteLinkProps extends Omit<ComponentProps<"a">, "href"> {
  /** A place of the application that is not a note: a path with its query. */
  readonly to: string
}

/** A real link, so that the browser can open it in a tab of its own. */
export const RouteLink = ({ to, onClick, onAuxClick, children, ...rest }: RouteLinkProps) => {
  const open = (event: MouseEvent<HTMLAnchorElement>) => {
    if (event.defaultPrevented) return
    const inNewTab = isNewTabGesture(event)
    if (isPlainWeb() && (inNewTab || event.shiftKey)) return
    event.preventDefault()
    if (inNewTab) openMainTab(routeKey(to), "new", false)
    else navigateToHref(to)
  }
  return (
    <a
      {...rest}
      href={hashLink(to)}
      onClick={event => {
        onClick?.(event)
        open(event)
      }}
      onAuxClick={event => {
        onAuxClick?.(event)
        if (event.button === 1) open(event)
      }}
    >
      {children}
    </a>
  )
}
