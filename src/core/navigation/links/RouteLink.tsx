/*
 * Draws a link to a place of the application and decides at each click whether the browser follows
 * it, a main tab opens, or the application navigates to the path.
 */
import type { ComponentProps, MouseEvent } from "react"
import { navigateToHref } from "../routes/router.ts"
import { routeKey } from "../routes/routes.ts"
import { openMainTab } from "../tabs/mainTabs.ts"
import { ClickLink } from "./ClickLink.tsx"
import { isNewTabGesture, isPlainWeb } from "./linkClicks.tsx"

interface RouteLinkProps extends Omit<ComponentProps<"a">, "href"> {
  /** A place of the application that is not a note: a path with its query. */
  readonly to: string
}

export const RouteLink = (props: RouteLinkProps) => {
  const open = (event: MouseEvent) => {
    const inNewTab = isNewTabGesture(event)
    // Returning before `preventDefault` leaves the click to the browser, which follows the real
    // href.
    if (isPlainWeb() && (inNewTab || event.shiftKey)) return
    event.preventDefault()
    if (inNewTab) openMainTab(routeKey(props.to), "new", false)
    else navigateToHref(props.to)
  }
  return <ClickLink {...props} open={open} />
}
