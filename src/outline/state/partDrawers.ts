/**
 * The further parts of a note: what they are called, and whether their drawers are open. Agency
 * drawers follow one preference of the account; reference drawers are closed one by one, in one pane.
 */

import { BookMarked, type LucideIcon, NotebookPen, Zap } from "lucide-react"
import { useEffect } from "react"
import { editorPrefsStore, setAgencyCollapsed } from "#data/prefs/editorPrefs.ts"
import type { ObjectPart } from "#model/blocks/block.ts"
import { translate } from "#model/i18n/translate.ts"
import { createStateStore } from "#model/store/stateStore.ts"

/** The names of the further parts are words of the method, the same in every language. */
export const partLabel = (part: ObjectPart): string =>
  part === "notes" ? translate("partTabs.notes") : part

export const partIcons: Readonly<Record<ObjectPart, LucideIcon>> = {
  notes: NotebookPen,
  agency: Zap,
  reference: BookMarked,
}

interface PartDrawerState {
  /** Agency drawers opened here although they are closed by preference. */
  readonly opened: ReadonlySet<string>
  /** Reference drawers closed here. */
  readonly refCollapsed: ReadonlySet<string>
  /** Parts without content in which writing was begun: they show their outline. */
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

/** Leaves the preference alone: something in this drawer has to be seen now. */
export const openPartDrawer = (pane: string, objectId: string, part: ObjectPart): void => {
  const key = partDrawerKey(pane, objectId, part)
  if (part === "agency") put("opened", key, editorPrefsStore.getState().agencyCollapsed)
  else put("refCollapsed", key, false)
}

/** The user's own choice; for agency drawers it holds everywhere. */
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

/** Counts a drawer that is shown; what was opened only here is forgotten with the last of them. */
export const usePartDrawerMount = (key: string): void =>
  useEffect(() => {
    mounted.set(key, (mounted.get(key) ?? 0) + 1)
    return () => {
      mounted.set(key, (mounted.get(key) ?? 1) - 1)
      // A drawer that moves in the page is shown again at once.
      setTimeout(() => {
        if (mounted.get(key)) return
        mounted.delete(key)
        put("opened", key, false)
        put("started", key, false)
      })
    }
  }, [key])
