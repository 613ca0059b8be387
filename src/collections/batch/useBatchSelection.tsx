/** Selects rows of a view by mouse and keyboard, and runs the actions for them. */
import { type ReactNode, type RefObject, useEffect, useRef, useState } from "react"
import { lazyComponent } from "#core/navigation/dialogs/lazyComponents.tsx"
import { matchesShortcut } from "#core/navigation/keys/shortcutKeys.ts"
import { useStoredClasses } from "#data/objects/definitionStores.ts"
import { homeObjectId } from "#data/sync/syncDatabase.ts"
import { trashProtection, trashWithUndo } from "#data/undo/trash.ts"
import { todayString } from "#model/dates/timeZone.ts"
import { translate } from "#model/i18n/translate.ts"
import { classIds } from "#model/objects/builtinClasses.ts"
import { classLabel } from "#model/objects/classLabels.ts"
import type { ObjectRecord } from "#model/objects/objectRecord.ts"
import { outlineStore, setSelection } from "#model/store/outlineStore.ts"
import { leaveField } from "#outline/selection/rowElements.ts"
import { type MenuPoint, menuPlaceBeside, PointMenu, useMenuMark } from "#shared/controls/Menu.tsx"
import { onKeyLayer } from "#shared/lib/keyLayers.ts"
import { isForPage, isInText, isPopupOpen } from "#shared/lib/keyOwner.ts"
import { showToast } from "#shared/lib/toasts.ts"
import type { RowPicks } from "../layouts/rowPicks.tsx"
import { needsBatchConfirm, useRowSelection } from "../lists/rowSelection.ts"
import { ConfirmTrash, type PendingTrash } from "../trash/ConfirmTrash.tsx"
import type { ViewGroup } from "../views/viewGroups.ts"
import {
  BatchBar,
  RowActionsButton,
  type RowMenuActions,
  RowMenuItems,
  type SelectionActions,
} from "./BatchActions.tsx"
import {
  applyConversion,
  type ConversionPlan,
  ConvertConfirm,
  conversionChangesFor,
  convertTargetsFor,
  LayoutConfirm,
  type LayoutPlan,
  layoutChangesFor,
  writeBatchLayout,
} from "./BatchConfirms.tsx"
import type { BulkEditRequest } from "./BulkEditDialog.tsx"
import { commonBulkFields } from "./bulkChanges.ts"

/**
 * The dialog's code is imported separately, so views that never edit in bulk needn't load it up
 * front.
 */
const BulkEditDialog = lazyComponent(
  async () => (await import("./BulkEditDialog.tsx")).BulkEditDialog,
)

interface BatchSelectionOptions {
  readonly groups: readonly ViewGroup[]
  readonly collapsed: readonly string[]
  readonly enabled: boolean
  /** The view shows only daily notes. Elsewhere these aren't trashed along with other notes. */
  readonly dailyScope: boolean
  readonly container: RefObject<HTMLElement | null>
}

interface BatchSelection {
  /** For the rows of the list. Undefined if they can't be selected. */
  readonly pick: RowPicks | undefined
  /**
   * The view has to render this: it holds the bar, the menu at the pointer and all dialogs.
   */
  readonly ui: ReactNode
}

/**
 * Ids that the store doesn't hold are dropped, so the result can be shorter than the selection.
 */
const loaded = (ids: Iterable<string>): ObjectRecord[] => {
  const { objects } = outlineStore.getState()
  return [...ids].flatMap(id => objects.get(id) ?? [])
}

/**
 * Day and home object are looked up at each call, so a view that stays open past midnight doesn't
 * judge by yesterday.
 */
const isProtected = (object: ObjectRecord): boolean =>
  trashProtection(object, { today: todayString(), homeId: homeObjectId() }) !== undefined

/** From now on Delete and Escape mean the selected rows, wherever the caret was. */
const leaveText = (): void => {
  if (isInText(document.activeElement)) leaveField()
  setSelection(null)
}

/** Takes keys for the view while the last press or focus was in it, and no popup is open. */
const useSelectionKeys = (
  container: RefObject<HTMLElement | null>,
  isActive: boolean,
  onKey: (event: KeyboardEvent) => boolean,
) => {
  // The key listener stays registered while rows are selected, yet through this ref it runs the
  // handler of the latest render, with the current selection.
  const latest = useRef(onKey)
  latest.current = onKey
  useEffect(() => {
    if (!isActive) return
    // True at first, since the selection has begun with a press in the view.
    let isHere = true
    const followPress = ({ target }: Event) => {
      // Matters only for keys that reach no particular element, where the target can't tell which
      // view is meant.
      isHere = container.current?.contains(target as Node) ?? false
    }
    const listening = new AbortController()
    for (const type of ["pointerdown", "focusin"]) {
      document.addEventListener(type, followPress, { capture: true, signal: listening.signal })
    }
    const unsubscribe = onKeyLayer("first", event => {
      const target = event.target as Element | null
      // After a click on something that takes no focus, keys go to the body. Then the last press
      // decides; otherwise the focused element must lie inside the view.
      const isNowhere = !target || target === document.body || target === document.documentElement
      const isOurs = isNowhere ? isHere : container.current?.contains(target)
      if (event.defaultPrevented || !isOurs) return
      // The handler has to come last, since calling it already carries out the action. If it
      // returns false, the key goes on to others untouched.
      if (!isForPage(target) || isPopupOpen() || !latest.current(event)) return
      event.preventDefault()
      event.stopPropagation()
    })
    return () => {
      listening.abort()
      unsubscribe()
    }
  }, [isActive, container])
}

interface RowMenu {
  readonly object: ObjectRecord
  readonly row: Element
  readonly at: MenuPoint
}

export const useBatchSelection = ({
  groups,
  collapsed,
  enabled,
  dailyScope,
  container,
}: BatchSelectionOptions): BatchSelection => {
  useStoredClasses()
  // True when everything was selected in one go. It feeds needsBatchConfirm, so it must be reset
  // whenever the selection empties.
  const [bySelectAll, setBySelectAll] = useState(false)
  const [menu, setMenu] = useState<RowMenu | null>(null)
  useMenuMark(menu?.row)
  const [trash, setTrash] = useState<PendingTrash | null>(null)
  const [edit, setEdit] = useState<BulkEditRequest | null>(null)
  const [conversion, setConversion] = useState<ConversionPlan | null>(null)
  const [layout, setLayout] = useState<LayoutPlan | null>(null)

  // An object that appears in several groups counts once. A group without a label is included even
  // if its key is among the collapsed ones.
  const visible = enabled
    ? [
        ...new Set(
          groups
            .filter(({ label, key }) => !label || !collapsed.includes(key))
            .flatMap(({ objects }) => objects.map(({ id }) => id)),
        ),
      ]
    : []
  const selection = useRowSelection({ ids: visible, hidden: "drop" })
  const { selected } = selection
  const count = selected.size
  // The selection can also empty without clear, for instance when its rows are no longer visible.
  // Setting state while rendering is fine here, because the condition is false on the next pass.
  if (!count && bySelectAll) setBySelectAll(false)

  const clear = () => {
    selection.clear()
    setBySelectAll(false)
  }
  const selectAll = () => {
    // Comes before selecting, so that the caret and any selected blocks are gone once rows are
    // selected.
    leaveText()
    selection.setAll(true)
    setBySelectAll(true)
  }

  // Rows and blocks are never selected together, or a key could mean either of them.
  const latestClear = useRef(clear)
  latestClear.current = clear
  useEffect(() => {
    if (!count) return
    return outlineStore.subscribe((state, previous) => {
      // Reacts only when a block selection begins, not each time it grows. As leaveText sets it to
      // null, selecting rows doesn't set this off.
      if (state.selection && !previous.selection) latestClear.current()
    })
  }, [count > 0])

  // Protected objects are left out and counted: of 5 with 2 protected, 3 go and 2 are reported as
  // skipped. `isWhole` is false for a row outside the selection, so that trashing it directly
  // neither clears the selection nor asks because of an earlier select all.
  const trashIds = async (objects: readonly ObjectRecord[], isWhole: boolean) => {
    const ids = objects.filter(object => !isProtected(object)).map(({ id }) => id)
    const skipped = objects.length - ids.length
    if (!ids.length) {
      showToast(translate("batchTrash.allBlocked"))
      return
    }
    const hasDatabase = objects.some(({ objectClassId }) => objectClassId === classIds.database)
    const asks = { count: ids.length, bySelectAll: isWhole && bySelectAll, hasDatabase }
    // If a confirmation is needed, nothing is trashed yet, and the dialog clears the selection
    // when it is done. Without one, the selection is cleared only if trashing succeeded.
    if (needsBatchConfirm(asks)) setTrash({ ids, skipped })
    else if ((await trashWithUndo(ids, skipped)) && isWhole) clear()
  }
  const trashSelected = () => void trashIds(loaded(selected), true)

  // True tells useSelectionKeys to swallow the key. Shift doesn't matter for Delete and Backspace,
  // but Escape has to come without modifiers.
  useSelectionKeys(container, count > 0, event => {
    const { key, altKey, shiftKey, metaKey, ctrlKey } = event
    const isMod = metaKey || ctrlKey
    if ((key === "Backspace" || key === "Delete") && !isMod && !altKey) {
      trashSelected()
      return true
    }
    if (key === "Escape" && !isMod && !altKey && !shiftKey) {
      // Escape also gives up a pending trash request, since the rows it was about are no longer
      // selected.
      setTrash(null)
      clear()
      return true
    }
    if (!matchesShortcut("listSelectAll", event)) return false
    selectAll()
    return true
  })

  // Loads the selected objects anew at each call, so fields and targets fit their present classes.
  const selectionActions = (): SelectionActions => {
    const classes = new Set(loaded(selected).map(({ objectClassId }) => objectClassId))
    const asksFirst = needsBatchConfirm({ count, bySelectAll })
    return {
      fields: commonBulkFields(classes),
      convertTargets: convertTargetsFor(classes),
      isMixed: classes.size > 1,
      // Copies the ids, so the request keeps the rows that were selected when the field was
      // chosen.
      onField: field => setEdit({ field, ids: [...selected], bySelectAll }),
      onConvert: target => {
        // The plan is made first because its changes decide the rest: none gives a message, a
        // selection that needs confirming opens the dialog, and anything else is written at once.
        const plan = conversionChangesFor(loaded(selected), target)
        if (!plan.changes.length) {
          showToast(translate("bulkEdit.convertNothing", { type: classLabel(target) }))
        } else if (asksFirst) setConversion(plan)
        else void applyConversion(plan)
      },
      onLayout: choice => {
        // For null, layoutChangesFor has already told the user that there is nothing to change, so
        // no message is needed here.
        const plan = layoutChangesFor(loaded(selected), choice)
        if (plan && asksFirst) setLayout(plan)
        else if (plan) void writeBatchLayout(plan)
      },
    }
  }
  const menuActions = (): RowMenuActions => ({
    selected,
    selection: selectionActions(),
    isProtected,
    // A selected row stands for the whole selection; any other row goes alone.
    onTrash: object => (selected.has(object.id) ? trashSelected() : void trashIds([object], false)),
  })
  // Lets the lasting functions below reach the actions of the latest render, though they were
  // created in the first one.
  const latestActions = useRef(menuActions)
  latestActions.current = menuActions
  // The same functions for good: with new ones, every selected row would draw all others again.
  const [rowMenus] = useState(
    (): Pick<RowPicks, "onMenu" | "actionsOf"> => ({
      // The row is taken from the event right away, because React resets currentTarget once the
      // handler has run.
      onMenu: (object, { clientX: x, clientY: y, currentTarget: row }) =>
        setMenu({ object, row, at: menuPlaceBeside({ x, y }, [row]) }),
      actionsOf: object => (
        <RowActionsButton object={object} actions={() => latestActions.current()} />
      ),
    }),
  )

  // Stands after all hooks, as React needs the same hooks in the same order on each render.
  if (!enabled) return { pick: undefined, ui: null }
  return {
    pick: {
      selected,
      // `wholeSet` says that these ids were picked as a complete set, which then counts like
      // select all. Adding single rows later leaves that mark, and only an empty selection takes
      // it away.
      set: (ids, isOn, wholeSet = false) => {
        if (isOn) leaveText()
        // The returned set is used because `selected` still holds the rows from before this
        // change.
        const next = selection.set(ids, isOn)
        if (!next.size) setBySelectAll(false)
        else if (wholeSet && isOn) setBySelectAll(true)
      },
      ...rowMenus,
    },
    ui: (
      <>
        {count > 0 && (
          <BatchBar
            count={count}
            isPartial={count < visible.length}
            selection={selectionActions()}
            onClear={clear}
            onSelectAll={selectAll}
            onTrash={trashSelected}
          />
        )}
        <PointMenu at={menu?.at ?? null} onClose={() => setMenu(null)}>
          {menu && (
            <RowMenuItems
              object={menu.object}
              anchor={() => container.current}
              actions={menuActions}
            />
          )}
        </PointMenu>
        {edit && (
          <BulkEditDialog key={edit.field.key} request={edit} onClose={() => setEdit(null)} />
        )}
        {conversion && <ConvertConfirm plan={conversion} onClose={() => setConversion(null)} />}
        {layout && <LayoutConfirm plan={layout} onClose={() => setLayout(null)} />}
        {trash && (
          <ConfirmTrash
            pending={trash}
            dailyScope={dailyScope}
            onClose={() => setTrash(null)}
            onDone={clear}
          />
        )}
      </>
    ),
  }
}
