/**
 * The other parts of a note, their names, and whether their drawers are open. All agency drawers
 * follow one preference of the account, while reference drawers are closed one by one.
 */

import { BookMarked, type LucideIcon, NotebookPen, Zap } from "lucide-react"
import { useEffect } from "react"
import { editorPrefsStore, setAgencyCollapsed } from "#data/prefs/editorPrefs.ts"
import type { ObjectPart } from "#model/blocks/block.ts"
import { translate } from "#model/i18n/translate.ts"
import { createStateStore } from "#model/store/stateStore.ts"

/**
 * Only "notes" is translated: the names of the other parts belong to the method and are the same in
 * all languages.
 */
export const partLabel = (part: ObjectPart): string =>
  part === "notes" ? translate("partTabs.notes") : part

export const partIcons: Readonly<Record<ObjectPart, LucideIcon>> = {
  notes: NotebookPen,
  agency: Zap,
  reference: BookMarked,
}

interface PartDrawerState {
  /** Agency drawers that are open although the preference closes them. */
  readonly opened: ReadonlySet<string>
  /** Reference drawers that the user has closed. */
  readonly refCollapsed: ReadonlySet<string>
  /** Empty parts that show their outline because writing in them was begun. */
  readonly started: ReadonlySet<string>
}

export const partDrawerState = createStateStore<PartDrawerState>({
  opened: new Set(),
  refCollapsed: new Set(),
  started: new Set(),
})

const { getState, setState } = partDrawerState

export const partDrawerKey = (pane: string, objectId: string, part: ObjectPart): string =>
  `${pane}|${objectId}|${part}`

const put = (name: keyof PartDrawerState, key: string, isIn: boolean): void => {
  const keys = getState()[name]
  if (keys.has(key) === isIn) return
  const next = new Set(keys)
  if (isIn) next.add(key)
  else next.delete(key)
  setState({ [name]: next })
}

export const isPartCollapsed = (
  { opened, refCollapsed }: PartDrawerState,
  agencyCollapsed: boolean,
  key: string,
  part: ObjectPart,
): boolean => (part === "agency" ? agencyCollapsed && !opened.has(key) : refCollapsed.has(key))

/** Opens the drawer without changing the preference, because something in it has to be visible. */
export const openPartDrawer = (pane: string, objectId: string, part: ObjectPart): void => {
  const key = partDrawerKey(pane, objectId, part)
  if (part === "agency") put("opened", key, editorPrefsStore.getState().agencyCollapsed)
  else put("refCollapsed", key, false)
}

/** Opens or closes a drawer for the user. For agency drawers this changes the preference. */
export const togglePartDrawer = (
  pane: string,
  objectId: string,
  part: ObjectPart,
  collapsedNow: boolean,
): void => {
  const key = partDrawerKey(pane, objectId, part)
  if (part === "agency") {
    put("opened", key, false)
    setAgencyCollapsed(!collapsedNow)
  } else put("refCollapsed", key, !collapsedNow)
}

export const markPartStarted = (pane: string, objectId: string, part: ObjectPart): void =>
  put("started", partDrawerKey(pane, objectId, part), true)

const mounted = new Map<string, number>()

/**
 * Counts where the drawer is shown. When the last one disappears, the drawer forgets that it was
 * opened there.
 */
export const usePartDrawerMount = (key: string): void =>
  useEffect(() => {
    mounted.set(key, (mounted.get(key) ?? 0) + 1)
    return () => {
      mounted.set(key, (mounted.get(key) ?? 1) - 1)
      // Waits, since a drawer that only moves on the page is mounted again at once.
      setTimeout(() => {
        if (mounted.get(key)) return
        mounted.delete(key)
        put("opened", key, false)
        put("started", key, false)
      })
    }
  }, [key])
