/** Following links in the text of notes: into the application, to files and to the web. */
import { translate } from "#model/i18n/translate.ts"
import { attributeSelector, elementOf } from "#shared/lib/domAttributes.ts"
import { isInside } from "#shared/lib/overlays.ts"
import { desktopBridge, inDesktopShell } from "#shared/lib/platform.ts"
import { showErrorToast, showToast } from "#shared/lib/toasts.ts"
import { filePathOf, isFileLink, isOpenableHref, linkWindowTarget } from "./fileLinks.ts"
import { type ClickKeys, handleInternalLink } from "./linkClicks.tsx"
import { copyText } from "./linkSharing.ts"

/** Only the desktop shell reaches the user's files. */
export const canRevealFiles = (): boolean => Boolean(desktopBridge()?.openLocal)

export const copyFilePath = (href: string): Promise<boolean> =>
  copyText(filePathOf(href), translate("fileLinks.pathCopied"))

/** "reveal" shows the file in its folder. */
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

const plainClick: ClickKeys = { shiftKey: false, metaKey: false, ctrlKey: false, button: 0 }

/** The element says in which half of the window a note opens. */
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

/** A press that moves farther selects text. */
export const clickTolerance = 4

const externalLink = `a${attributeSelector("externalLink")}`
export const textLinks = [
  externalLink,
  attributeSelector("wikiLink"),
  attributeSelector("blockRef"),
].join()

let uninstall: (() => void) | null = null

/**
 * For all links in texts, edited ones too. Those that lead out of the notes have no handlers of their
 * own.
 */
export const installExternalLinkHandler = (): (() => void) => {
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
    const link = elementOf(event.target)?.closest(textLinks)
    if (!link || isInside(link, ["inert"])) return
    // The keyboard's clicks have no count, and no press before them.
    const hasSelected = isDrag && event.detail > 0
    if (!hasSelected && !link.matches(externalLink)) return
    event.preventDefault()
    event.stopPropagation()
    if (!hasSelected) openLink(link.getAttribute("href") ?? "", link.parentElement, event)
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
