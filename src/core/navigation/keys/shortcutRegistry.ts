import { type MessageParams, translate } from "#model/i18n/translate.ts"
import { currentPlatform, inDesktopShell, type KeyboardPlatform } from "#shared/lib/platform.ts"
import { combinationLabel } from "./shortcutKeys.ts"
import { type ShortcutId, type ShortcutRow, shortcutTable } from "./shortcutTable.ts"

/** A shortcut with its texts in the current language. */
export interface ShortcutEntry
  extends Omit<ShortcutRow, "group" | "label" | "labelParams" | "context"> {
  readonly id: ShortcutId
  readonly group: string
  readonly label: string
  readonly context: string
}

/** The texts that depend on other texts, or on the keyboard. */
const textParams = (id: ShortcutId, platform: KeyboardPlatform): MessageParams =>
  id === "all"
    ? { key: combinationLabel("Mod+Shift+KeyA", platform) }
    : id === "pagePart1"
      ? { v0: translate("partTabs.notes") }
      : {}

/** To be built when it is drawn, since the language may change. */
export const buildShortcutRegistry = (
  inDesktop = inDesktopShell(),
  platform: KeyboardPlatform = currentPlatform(),
): ShortcutEntry[] =>
  (Object.entries(shortcutTable) as [ShortcutId, ShortcutRow][])
    .filter(([, row]) => inDesktop || !row.appOnly)
    .map(([id, { group, label, labelParams, context, ...row }]) => {
      const params = { ...labelParams, ...textParams(id, platform) }
      const isShellKey = id === "closeTabAnywhere" && inDesktop && platform === "mac"
      return {
        ...row,
        id,
        group: translate(group),
        label: translate(label, params),
        context: translate(isShellKey ? "desktopApp.closeTabContext" : context, params),
      }
    })
