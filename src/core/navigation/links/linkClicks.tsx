/**
 * Links to notes and places. What a click on them does depends on the keys that are held, and on the
 * half of the window that the link is in.
 */
import type { ComponentProps, MouseEvent } from "react"
import { elementOf, isInRightPanel } from "#shared/lib/domAttributes.ts"
import { inAnyShell, isAppWindow } from "#shared/lib/platform.ts"
import { journalDayHref } from "../notes/journalDays.ts"
import { navigateToHref, navigateToObject } from "../routes/router.ts"
import { routeKey } from "../routes/routes.ts"
import { openMainTab } from "../tabs/mainTabs.ts"
import { closePanelOnPhoneWeb, openInPanel } from "../tabs/panel.ts"
import { hashLink, objectPath, parseInternalLink, zoomPath } from "./linkForms.ts"

export interface ClickKeys {
  readonly shiftKey: boolean
  readonly metaKey: boolean
  readonly ctrlKey: boolean
  /** Absent when the click was made by a key. */
  readonly button?: number
}

/** A click of the browser or of React. */
interface LinkClick extends ClickKeys {
  readonly target: EventTarget | null
  readonly preventDefault: () => void
  readonly stopPropagation: () => void
}

export const isNewTabGesture = ({ metaKey, ctrlKey, button }: Omit<ClickKeys, "shiftKey">) =>
  metaKey || ctrlKey || button === 1

/** Whether the page runs in an ordinary browser, with browser tabs in which notes can open. */
const isPlainWeb = (): boolean => !inAnyShell() && !isAppWindow()

const openPathInBrowserTab = (path: string): void => {
  window.open(hashLink(path), "_blank", "noopener")
}

const openInBrowserTab = (objectId: string, blockId?: string | null): void =>
  openPathInBrowserTab(objectPath(objectId, blockId))

const openInBackgroundTab = (href: string): void => openMainTab(routeKey(href), "new", false)

export const openObjectInBackgroundTab = (objectId: string): void =>
  openInBackgroundTab(objectPath(objectId))

/** Opens notes in the half of the window that the element is in now. It may be gone when a note opens. */
export const openObjectFrom = (element: Element | null): ((objectId: string) => void) => {
  if (!isInRightPanel(element)) return objectId => navigateToObject(objectId)
  return objectId => openInPanel(objectId, null, "current")
}

/** Opens a note from a row or a button that isn't a link. */
export const openObjectFromEvent = (
  objectId: string,
  event?: ClickKeys | null,
  element: Element | null = null,
): void => {
  if (event && isNewTabGesture(event)) openObjectInBackgroundTab(objectId)
  else if (event?.shiftKey) openInPanel(objectId)
  else openObjectFrom(element)(objectId)
}

/** For buttons in the right panel. On a phone the panel closes, since it would cover the opened note. */
export const openObjectFromEventClosingPanel = (
  objectId: string,
  event?: ClickKeys | null,
): void => {
  openObjectFromEvent(objectId, event)
  if (!event || (!isNewTabGesture(event) && !event.shiftKey)) closePanelOnPhoneWeb()
}

const stop = (event: LinkClick) => {
  event.preventDefault()
  event.stopPropagation()
}

/** Opens a note as a click on the element with these keys would. */
export const openObject = (
  objectId: string,
  blockId: string | null | undefined,
  element: Element | null,
  keys: ClickKeys,
): void => {
  const newTab = isNewTabGesture(keys)
  if (newTab && isPlainWeb()) openInBrowserTab(objectId, blockId)
  else if (keys.shiftKey && !newTab) openInPanel(objectId, blockId)
  else if (isInRightPanel(element)) {
    openInPanel(objectId, blockId, newTab ? "new" : "current", !newTab)
  } else if (newTab) openInBackgroundTab(objectPath(objectId, blockId))
  else navigateToObject(objectId, blockId)
}

/** Whether the browser itself opens the link, in a new browser tab. */
export const isOpenedByBrowser = (link: Element | null | undefined, keys: ClickKeys): boolean =>
  isNewTabGesture(keys) && isPlainWeb() && Boolean(link?.matches("a[href]"))

export const handleObjectLinkClick = (
  objectId: string,
  blockId: string | null | undefined,
  event: LinkClick,
): void => {
  const element = elementOf(event.target)
  if (isOpenedByBrowser(element?.closest("a[href]"), event)) return
  stop(event)
  openObject(objectId, blockId, element, event)
}

/** Returns false for an address outside of the application. */
export const handleInternalLink = (
  href: string,
  element: Element | null,
  keys: ClickKeys,
): boolean => {
  const link = parseInternalLink(href)
  if (!link) return false
  const { objectId, blockId, zoom } = link
  const newTab = isNewTabGesture(keys)
  const inBrowserTab = newTab && isPlainWeb()
  const mayZoom = !keys.shiftKey && !isInRightPanel(element) && (!newTab || inBrowserTab)
  if (zoom && blockId && mayZoom) {
    const path = zoomPath(objectId, blockId)
    if (inBrowserTab) openPathInBrowserTab(path)
    else navigateToHref(path)
  } else openObject(objectId, blockId, element, keys)
  return true
}

/** Opens a day of the journal. The panel can't show a day that has no note yet. */
export const handleJournalLinkClick = (
  event: LinkClick & { readonly currentTarget: EventTarget | null },
  date: string,
  today: string,
  dailyNoteId?: string | null,
): void => {
  const href = journalDayHref(date, today, dailyNoteId)
  if (isOpenedByBrowser(elementOf(event.currentTarget), event)) return
  const newTab = isNewTabGesture(event)
  if (newTab && isPlainWeb()) {
    stop(event)
    openPathInBrowserTab(href)
    return
  }
  event.preventDefault()
  if (dailyNoteId && event.shiftKey && !newTab) openInPanel(dailyNoteId)
  else if (newTab) openInBackgroundTab(href)
  else if (dailyNoteId && isInRightPanel(elementOf(event.target))) {
    openInPanel(dailyNoteId, null, "current")
  } else navigateToHref(href)
}

// Links to draw

interface ClickLinkProps extends Omit<ComponentProps<"a">, "href"> {
  /** A path of the application, with its query. */
  readonly to: string
  /** What a click does, unless `onClick` calls `preventDefault`. */
  readonly open: (event: MouseEvent<HTMLAnchorElement>) => void
}

/** An ordinary link, so that the browser can open it in a new browser tab. */
const ClickLink = ({ to, open, onClick, onAuxClick, children, ...rest }: ClickLinkProps) => (
  <a
    {...rest}
    href={hashLink(to)}
    onClick={event => {
      onClick?.(event)
      if (!event.defaultPrevented) open(event)
    }}
    // Browsers report middle clicks by this event. A right click opens the browser's menu.
    onAuxClick={event => {
      onAuxClick?.(event)
      if (event.button === 1 && !event.defaultPrevented) open(event)
    }}
  >
    {children}
  </a>
)

interface ObjectLinkProps extends Omit<ComponentProps<"a">, "href"> {
  readonly objectId: string
  readonly blockId?: string | null
}

export const ObjectLink = ({ objectId, blockId, ...rest }: ObjectLinkProps) => (
  <ClickLink
    {...rest}
    to={objectPath(objectId, blockId)}
    open={event => handleObjectLinkClick(objectId, blockId, event)}
  />
)

interface RouteLinkProps extends Omit<ComponentProps<"a">, "href"> {
  /** The path of a place that isn't a note, with its query. */
  readonly to: string
}

export const RouteLink = (props: RouteLinkProps) => {
  const open = (event: MouseEvent) => {
    const inNewTab = isNewTabGesture(event)
    if (isPlainWeb() && (inNewTab || event.shiftKey)) return
    event.preventDefault()
    if (inNewTab) openMainTab(routeKey(props.to), "new", false)
    else navigateToHref(props.to)
  }
  return <ClickLink {...props} open={open} />
}
