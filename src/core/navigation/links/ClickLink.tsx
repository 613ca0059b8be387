import type { ComponentProps, MouseEvent } from "react"
import { hashLink } from "./linkForms.ts"

interface ClickLinkProps extends Omit<ComponentProps<"a">, "href"> {
  /** A path of the application, with its query. */
  readonly to: string
  /** What a click does, unless `onClick` has prevented it. */
  readonly open: (event: MouseEvent<HTMLAnchorElement>) => void
}

/** A real link, so that the browser can open it in a tab of its own. */
export const ClickLink = ({ to, open, onClick, onAuxClick, children, ...rest }: ClickLinkProps) => (
  <a
    {...rest}
    href={hashLink(to)}
    onClick={event => {
      onClick?.(event)
      if (!event.defaultPrevented) open(event)
    }}
    // Middle clicks come as this event; the right button opens the browser's menu.
    onAuxClick={event => {
      onAuxClick?.(event)
      if (event.button === 1 && !event.defaultPrevented) open(event)
    }}
  >
    {children}
  </a>
)
