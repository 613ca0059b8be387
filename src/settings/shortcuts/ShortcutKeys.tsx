/*
 * Draws the key combinations of one shortcut as rows of key caps. The id is looked up in the
 * shortcut table, `platformKeys` gives the combinations for the chosen system, and
 * `shortcutKeyParts` splits each of them into steps of caps, with an arrow before each step but
 * the first.
 */
import { platformKeys, shortcutKeyParts } from "#core/navigation/keys/shortcutKeys.ts"
import {
  type ShortcutId,
  type ShortcutRow,
  shortcutTable,
} from "#core/navigation/keys/shortcutTable.ts"
import { KeyCap } from "#shared/controls/KeyCap.tsx"
import { classNames } from "#shared/lib/classNames.ts"
import { currentPlatform, type KeyboardPlatform } from "#shared/lib/platform.ts"

interface ShortcutKeysProps {
  readonly id: string
  readonly system?: KeyboardPlatform
  /** Only the first of several combinations. */
  readonly first?: boolean
  readonly className?: string
}

/** The keys of a shortcut as they look on the keyboard; nothing for an unknown one. */
export const ShortcutKeys = ({
  id,
  system = currentPlatform(),
  first = false,
  className,
}: ShortcutKeysProps) => {
  // `id` may be any string, so the cast below relies on this check. Asking for an own property
  // also turns down inherited names such as `toString`.
  if (!Object.hasOwn(shortcutTable, id)) return null
  const row: ShortcutRow = shortcutTable[id as ShortcutId]
  // An end of `undefined` keeps the whole list, so without `first` all combinations are shown.
  const combinations = platformKeys(row, system).slice(0, first ? 1 : undefined)
  return (
    <span
      className={classNames("flex flex-wrap items-center justify-end gap-x-3 gap-y-1", className)}
    >
      {combinations.map(combination => (
        <span key={combination} className="flex items-center gap-1.5">
          {shortcutKeyParts(combination, system).map((caps, step) => (
            <span key={step} className="flex items-center gap-1">
              {step > 0 && <span className="pe-0.5 text-xs text-muted-foreground">→</span>}
              {caps.map(cap => (
                <KeyCap
                  key={cap}
                  className="grid h-5.5 min-w-5.5 place-items-center rounded-xs bg-muted px-1.5 text-foreground inset-ring inset-ring-border"
                >
                  {cap}
                </KeyCap>
              ))}
            </span>
          ))}
        </span>
      ))}
    </span>
  )
}
