/** The views of a list, and what the user can do with them: those of a database, or those of the scope. */
import type { RefObject } from "react"
import { storedViews } from "#data/prefs/storedViews.ts"
import { translate } from "#model/i18n/translate.ts"
import { useStateStore } from "#model/store/useOutlineStore.ts"
import type { DatabaseView } from "#model/views/viewDefinitions.ts"
import { showToast } from "#shared/lib/toasts.ts"
import type { ViewEdits } from "../controls/ViewTabs.tsx"
import type { CollectionScope } from "../views/scopeFields.ts"
import { layoutLabel, viewDisplayName } from "../views/viewLabels.tsx"
import {
  addView,
  bringBackView,
  duplicateView,
  moveView,
  pickView,
  removeView,
  scopeViews,
  setScopeViews,
  updateView,
  viewsScopeKey,
} from "../views/viewLists.ts"

type Views = readonly DatabaseView[]

/** The views of a database. */
export interface OwnViews {
  readonly views: Views
  /** Reads the latest views, even if they haven't been drawn yet. */
  readonly read: () => Views
  readonly write: (views: Views) => void
}

interface ViewChoice {
  readonly scope: CollectionScope
  readonly own: OwnViews | undefined
  readonly viewId: string | undefined
  readonly onViewId: (id: string) => void
  /** The element that shows the list. */
  readonly root: RefObject<HTMLElement | null>
}

export const useEditableViews = ({ scope, own, viewId, onViewId, root }: ViewChoice) => {
  const scopeKey = viewsScopeKey(scope)
  const stored = useStateStore(storedViews.store, ({ value }) => value)
  const views = own?.views ?? scopeViews(stored, scopeKey)
  const view = pickView(views, viewId)

  const readViews = own?.read ?? (() => scopeViews(storedViews.get(), scopeKey))
  /**
   * Changes the latest list of views, since another device or window may have
   * changed it after it was drawn.
   */
  const commit = (change: (views: Views) => Views) => {
    const current = readViews()
    const next = change(current)
    if (next === current) return
    if (own) own.write(next)
    else void setScopeViews(scopeKey, next)
  }
  /** Removes a view, with a way to undo that: its filters, columns and order may have taken long to make. */
  const remove = (id: string) => {
    const current = readViews()
    const removed = pickView(current, id)
    const at = current.indexOf(removed)
    commit(list => removeView(list, id))
    if (id === view.id) onViewId(readViews()[0]!.id)
    const bringBack = () => {
      commit(list => bringBackView(list, removed, at))
      if (root.current?.isConnected) onViewId(id)
    }
    showToast(translate("notesDb.viewDeleted", { name: viewDisplayName(removed) }), {
      duration: 8000,
      action: { label: translate("registry.undo"), run: bringBack },
    })
  }
  /** Adds a view and shows it. */
  const add = (change: (views: Views, newId: string) => Views) => {
    const newId = crypto.randomUUID()
    commit(current => change(current, newId))
    onViewId(newId)
  }
  const edits: ViewEdits = {
    onRename: (id, name) => commit(current => updateView(current, id, { name })),
    onDuplicate: id => {
      const name = translate("notesDb.copyName", { name: viewDisplayName(pickView(views, id)) })
      add((current, newId) => duplicateView(current, id, newId, name))
    },
    onRemove: remove,
    onMove: (id, target, after) => commit(current => moveView(current, id, target, after)),
    onCreate: layout =>
      add((current, newId) => addView(current, newId, layout, layoutLabel(layout))),
  }
  return {
    views,
    view,
    /** Changes the shown view. */
    change: (patch: Partial<DatabaseView>) =>
      commit(current => updateView(current, view.id, patch)),
    edits,
  }
}
