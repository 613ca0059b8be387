/** The block menu for native shells, which draw it themselves. */

import type { NativeMenuItem } from "#shared/lib/shellMessages.ts"
import { type BlockMenuContext, buildBlockMenuContext } from "./menuContext.ts"
import { type BlockMenuEntryId, blockMenuEntry } from "./menuEntries.tsx"

const order: readonly (readonly BlockMenuEntryId[])[] = [
  ["zoomIn", "copyLink", "copyRef"],
  ["blockStyle", "displayAs", "embedDisplay"],
  ["moveToPart", "fold"],
  ["convertToTask", "convertToObject", "saveBlockTemplate"],
  ["delete"],
]

const toNativeMenuItem = (id: BlockMenuEntryId, context: BlockMenuContext): NativeMenuItem[] => {
  const entry = blockMenuEntry(id)
  const { native, symbol, choices, disabled, destructive } = entry
  if (!native || (entry.show && !entry.show(context))) return []
  const children = choices?.(context).map(({ value, label, checked, disabled }) => ({
    title: label,
    action: `${native}:${value}`,
    ...(checked !== undefined && { checked }),
    ...(disabled !== undefined && { disabled }),
  }))
  return [
    {
      title: entry.label(context),
      ...(children ? { children } : { action: native }),
      ...(symbol && { symbol: typeof symbol === "string" ? symbol : symbol(context) }),
      ...(disabled && { disabled: disabled(context) }),
      ...(destructive && { destructive }),
    },
  ]
}

/** Null if the pane doesn't show the block. */
export const nativeBlockMenuGroups = (pane: string, id: string): NativeMenuItem[] | null => {
  const context = buildBlockMenuContext("native", pane, id)
  if (!context) return null
  return order
    .map(group => group.flatMap(entry => toNativeMenuItem(entry, context)))
    .filter(children => children.length > 0)
    .map(children => ({ title: "", inline: true, children }))
}

/**
 * Runs the chosen entry. `action` is its native name; a choice from a submenu has its value after a
 * colon.
 */
export const runNativeBlockMenuAction = (pane: string, id: string, action: string): void => {
  const [native, value = ""] = action.split(":", 2)
  const context = buildBlockMenuContext("native", pane, id)
  const entry = order
    .flat()
    .map(blockMenuEntry)
    .find(each => each.native === native)
  if (!context || !entry || entry.nativeSelf) return
  // The block may have changed since the menu was opened.
  if (entry.show?.(context) === false || entry.disabled?.(context)) return
  const choices = entry.choices?.(context)
  if (choices && !choices.some(each => each.value === value && !each.disabled)) return
  void entry.run(context, value)
}
