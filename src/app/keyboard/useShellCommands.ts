/*
 * Connects a desktop shell to the page: a command that the shell sends by name is looked up in a
 * table and run, and the two extra mouse buttons step through the browser's history. Both are
 * attached when the component that uses the hook mounts and detached when it unmounts. Without a
 * desktop bridge neither is attached.
 */
import { useEffect } from "react"
import { openSettingsDialog } from "#core/navigation/dialogs/dialogStores.ts"
import { navigateToHref } from "#core/navigation/routes/router.ts"
import { focusedSide } from "#core/navigation/tabs/focusSide.ts"
import { closeActiveTab } from "#core/navigation/tabs/tabMoves.ts"
import { isOverlayOpen } from "#shared/lib/overlays.ts"
import { desktopBridge } from "#shared/lib/platform.ts"

/** The entries of the desktop application's own menu. */
const commands: Readonly<Record<string, () => void>> = {
  openSettings: () => openSettingsDialog(),
  showShortcuts: () => navigateToHref("/shortcuts"),
  closeTab: () => {
    if (!isOverlayOpen(["alertdialog"])) closeActiveTab(focusedSide())
  },
}

/**
 * Only the table's own keys count, since a name such as `toString` would otherwise be found on the
 * prototype and called.
 */
const run = (command: string): void => {
  if (Object.hasOwn(commands, command)) commands[command]!()
}

/** The back and forward buttons of a mouse, which a browser handles by itself. */
const goByMouse = (event: MouseEvent): void => {
  const step = { 3: -1, 4: 1 }[event.button]
  if (!step) return
  event.preventDefault()
  window.history.go(step)
}

const install = (): (() => void) | undefined => {
  const shell = desktopBridge()
  if (!shell) return
  const endCommands = shell.onCommand?.(run)
  window.addEventListener("mouseup", goByMouse)
  return () => {
    endCommands?.()
    window.removeEventListener("mouseup", goByMouse)
  }
}

export const useShellCommands = (): void => useEffect(install, [])
