/** Opening files of this computer, which only the desktop shell reaches. */
import { translate } from "#model/i18n/translate.ts"
import { filePathOf } from "#model/links/fileLinks.ts"
import { desktopBridge, inDesktopShell } from "#shared/lib/platform.ts"
import { showErrorToast, showToast } from "#shared/lib/toasts.ts"
import { copyText } from "./linkSharing.ts"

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
