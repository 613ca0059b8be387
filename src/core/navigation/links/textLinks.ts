/**
 * Links in the text of notes: finds the link that was clicked and follows it to a note, a block, a file
 * or the web. One click handler serves all of them, whether the text is edited or only shown.
 */
import { findLivingNote } from "#data/store/refBlocks.ts"
import type { LinkTarget } from "#model/content/inlineContent.ts"
import { toastFailure } from "#model/errors/issueText.ts"
import { translate } from "#model/i18n/translate.ts"
import { filePathOf, isFileLink, isOpenableHref, linkWindowTarget } from "#model/links/fileLinks.ts"
import { livingNote } from "#model/store/outlineState.ts"
import { outlineStore } from "#model/store/outlineStore.ts"
import { attributeSelector, elementOf, readAttribute } from "#shared/lib/domAttributes.ts"
import { isInside } from "#shared/lib/overlays.ts"
import { desktopBridge, inDesktopShell } from "#shared/lib/platform.ts"
import { showErrorToast, showToast } from "#shared/lib/toasts.ts"
import { type ClickKeys, handleInternalLink, isOpenedByBrowser, openObject } from "./linkClicks.tsx"
import { copyText } from "./linkSharing.ts"

export const plainClick: ClickKeys = { shiftKey: false, metaKey: false, ctrlKey: false, button: 0 }

/** Opens an address. Notes open in the half of the window that the element is in. */
export const openLink = (
  href: string,
  element: Element | null,
  keys: ClickKeys = plainClick,
): void => {
  if (handleInternalLink(href, element, keys) || !isOpenableHref(href)) return
  if (isFileLink(href)) {
    void openLocalFile(href)
    return
  }
  const target = linkWindowTarget(href)
  window.open(href, target, target === "_blank" ? "noopener,noreferrer" : undefined)
}

const openBlock = async (id: string, source: Element | null, keys: ClickKeys): Promise<void> => {
  try {
    const place = { blockId: id }
    const found = livingNote(outlineStore.getState(), place) ?? (await findLivingNote(place))
    if (found) openObject(found, id, source, keys)
    else showToast(translate("refs.referencedBlockDeleted"))
  } catch (error) {
    toastFailure(error)
  }
}

/** Opens the target of a link as a click on the element with these keys would. */
export const followLinkTarget = async (
  target: LinkTarget | null,
  source: Element | null,
  keys: ClickKeys = plainClick,
): Promise<void> => {
  if (!target) showToast(translate("followLink.none"))
  else if (target.type === "url") openLink(target.href, source, keys)
  else if (target.type === "object") openObject(target.id, null, source, keys)
  else await openBlock(target.id, source, keys)
}

interface TextLink {
  readonly element: Element
  readonly target: LinkTarget
}

const externalLink = `a${attributeSelector("externalLink")}`
const textLinks = [
  externalLink,
  attributeSelector("wikiLink"),
  attributeSelector("blockRef"),
].join()

/** The innermost link around the element on which an event happened. */
export const textLinkAt = (place: EventTarget | null): TextLink | null => {
  const element = elementOf(place)?.closest(textLinks)
  if (!element) return null
  const objectId = readAttribute(element, "wikiLink")
  if (objectId !== null) return { element, target: { type: "object", id: objectId } }
  const blockId = readAttribute(element, "blockRef")
  if (blockId !== null) return { element, target: { type: "block", id: blockId } }
  return { element, target: { type: "url", href: element.getAttribute("href") ?? "" } }
}

/** A press that moves farther than this, in pixels, selects text instead of clicking. */
export const clickTolerance = 4

let uninstall: (() => void) | null = null

/** Handles clicks on all links in notes, which have no handlers of their own. */
export const installLinkHandler = (): (() => void) => {
  if (uninstall) return uninstall
  let pressed = { x: 0, y: 0 }
  let isDrag = false

  const onPress = (event: MouseEvent) => {
    pressed = { x: event.clientX, y: event.clientY }
    isDrag = false
  }
  const onMove = ({ buttons, clientX, clientY }: MouseEvent) => {
    if (buttons === 0 || isDrag) return
    isDrag = Math.hypot(clientX - pressed.x, clientY - pressed.y) > clickTolerance
  }
  const onClick = (event: MouseEvent) => {
    if (event.defaultPrevented || event.button !== (event.type === "click" ? 0 : 1)) return
    const link = textLinkAt(event.target)
    if (!link || isInside(link.element, ["inert"])) return
    const { element, target } = link
    // Clicks by the keyboard have a `detail` of 0, and no press comes before them.
    const hasSelected = isDrag && event.detail > 0
    // Web addresses are opened here even then, since the browser must not open all of them.
    if (!hasSelected && target.type !== "url" && isOpenedByBrowser(element, event)) return
    event.preventDefault()
    event.stopPropagation()
    if (!hasSelected) void followLinkTarget(target, element.parentElement, event)
  }

  const listeners = [
    ["mousedown", onPress],
    ["mousemove", onMove],
    ["click", onClick],
    ["auxclick", onClick],
  ] as const
  for (const [type, listener] of listeners) document.addEventListener(type, listener, true)
  uninstall = () => {
    for (const [type, listener] of listeners) document.removeEventListener(type, listener, true)
    uninstall = null
  }
  return uninstall
}

// Files of this computer, which only the desktop shell reaches

export const canRevealFiles = (): boolean => Boolean(desktopBridge()?.openLocal)

export const copyFilePath = (href: string): Promise<boolean> =>
  copyText(filePathOf(href), translate("fileLinks.pathCopied"))

/** Opens a file with its application, or with "reveal" shows it in its folder. */
export const openLocalFile = async (
  href: string,
  mode: "open" | "reveal" = "open",
): Promise<void> => {
  const bridge = desktopBridge()
  if (!bridge?.openLocal) {
    const text = inDesktopShell() ? "fileLinks.updateApp" : "fileLinks.desktopOnly"
    const run = () => void copyFilePath(href)
    showToast(translate(text), { action: { label: translate("fileLinks.copyPath"), run } })
    return
  }
  let answer: string
  try {
    answer = await bridge.openLocal(href, mode)
  } catch {
    answer = "failed"
  }
  if (answer === "notFound") {
    showErrorToast(translate("fileLinks.notFound", { path: filePathOf(href) }))
  } else if (answer === "invalid" || answer === "failed") {
    showErrorToast(translate("fileLinks.failed"))
  } else if (answer === "revealed" && mode === "open") {
    showToast(translate("fileLinks.programRevealed"))
  }
}
