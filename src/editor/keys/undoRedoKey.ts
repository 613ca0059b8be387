/**
 * The keys for undo and redo. All notes share one row of steps. If a step changes a note that isn't on the
 * screen, a message names it.
 */
import { openSettingsDialog } from "#core/navigation/dialogs/dialogStores.ts"
import { matchesShortcut } from "#core/navigation/keys/shortcutKeys.ts"
import { hashLink, objectPath } from "#core/navigation/links/linkForms.ts"
import { navigateToObject } from "#core/navigation/routes/router.ts"
import { classOfStep } from "#data/undo/classSteps.ts"
import { nameOfChanged } from "#data/undo/undoToasts.ts"
import { type BlockTree, parseTreeKey, treeKey } from "#model/blocks/block.ts"
import { isVisible } from "#model/blocks/treeReading.ts"
import type { MessageKey } from "#model/i18n/messages.ts"
import { translate } from "#model/i18n/translate.ts"
import { classDefinition } from "#model/objects/classRegistry.ts"
import { captureCaret } from "#model/store/outlineHooks.ts"
import { type OutlineState, resolvePane, type UndoStep } from "#model/store/outlineState.ts"
import { outlineStore, resumeWriting } from "#model/store/outlineStore.ts"
import { redo, type StepTaken, undo } from "#model/store/undo.ts"
import { announce } from "#shared/lib/announce.ts"
import { attributeSelector, readAttribute } from "#shared/lib/domAttributes.ts"
import { isInside } from "#shared/lib/overlays.ts"
import { diffMaps } from "#shared/lib/persistentMap.ts"
import { showToast } from "#shared/lib/toasts.ts"

interface TreeChange {
  readonly before: BlockTree | undefined
  readonly after: BlockTree
}

const changedTrees = (before: OutlineState, after: OutlineState): Map<string, TreeChange> =>
  new Map(
    [...after.trees].flatMap(([key, tree]) => {
      const old = before.trees.get(key)
      return tree === old ? [] : [[key, { before: old, after: tree }]]
    }),
  )

const isSeenIn = ({ before, after }: TreeChange, scope: string | null): boolean => {
  if (!before) return true
  let isSeen = false
  diffMaps(before.blocks, after.blocks, (id, _, block) => {
    isSeen ||= isVisible(block ? after : before, scope, id)
  })
  return isSeen
}

const isShown = (element: Element): boolean =>
  !isInside(element, ["inert"]) && getComputedStyle(element).visibility !== "hidden"

const shown = (selector: string): Element[] =>
  [...document.querySelectorAll(selector)].filter(isShown)

/** The panes on the screen. The store also has those behind another page. */
const drawnPanes = (): string[] =>
  shown(attributeSelector("outline")).flatMap(outline => readAttribute(outline, "pane") ?? [])

/** A changed block that the user can be led to. */
const changedBlock = ({ before, after }: TreeChange): string | undefined => {
  const changed: string[] = []
  if (before) {
    diffMaps(before.blocks, after.blocks, (id, _, block) => {
      if (block) changed.push(id)
    })
  }
  return changed[0]
}

const open = (objectId: string, blockId?: string): void => {
  const classId = classOfStep(objectId)
  if (classId === null) navigateToObject(objectId, blockId)
  else openSettingsDialog("types", classDefinition(classId) ? classId : null)
}

/** Names the note or type in which something out of sight was undone or redone, and offers to go there. */
const tell = (notice: MessageKey, objectId: string, blockId?: string): void => {
  showToast(translate(notice, { title: nameOfChanged(objectId) }), {
    id: "history",
    action: {
      label: translate("batchTrash.open"),
      run: () => open(objectId, blockId),
    },
  })
}

const isTextOnScreen = (objectId: string): boolean =>
  drawnPanes().some(name => resolvePane(outlineStore.getState(), name)?.objectId === objectId)

/** Links that say no more of a note than its name. */
const bareLinks = '[data-slot="sidebar"] *, [data-wiki-link]'

/**
 * Whether the settings of the type are on the screen, or a note of the type with its properties. A type
 * that is gone was in the list of all types.
 */
const isTypeOnScreen = (classId: string): boolean => {
  const settings = classDefinition(classId)
    ? `[data-class-settings="${classId}"]`
    : "[data-object-types]"
  if (shown(settings).length) return true
  const { panes, objects } = outlineStore.getState()
  const isShownNote = (name: string) =>
    objects.get(panes.get(name)?.objectId ?? "")?.objectClassId === classId
  return shown("[data-meta]:not([data-collapsed])").length > 0 && drawnPanes().some(isShownNote)
}

/** Whether a type, a note or a row for it is on the screen, as in lists of tasks and notes. */
const isOnScreen = (objectId: string): boolean => {
  const classId = classOfStep(objectId)
  return classId === null ? isObjectOnScreen(objectId) : isTypeOnScreen(classId)
}

const isObjectOnScreen = (objectId: string): boolean =>
  shown(`a[href="${hashLink(objectPath(objectId))}"]:not(${bareLinks})`).length > 0 ||
  isTextOnScreen(objectId)

const sees = ({ dataChange, objectId }: UndoStep): boolean =>
  dataChange ? isOnScreen(objectId) : isTextOnScreen(objectId)

interface Press {
  readonly event: Pick<KeyboardEvent, "repeat">
  readonly isMeant?: (() => boolean) | undefined
}

const tellOfUnseen = (step: typeof undo, notice: MessageKey) => (press?: Press) => {
  const caret = captureCaret(outlineStore.getState())
  const onTaken: StepTaken = (entry, before) => {
    if (entry.dataChange) {
      const { objectId } = entry
      // The change is drawn a moment later.
      setTimeout(() => {
        if (isOnScreen(objectId)) announce(translate(notice, { title: nameOfChanged(objectId) }))
        else tell(notice, objectId)
      })
      return
    }
    const after = outlineStore.getState()
    const changes = changedTrees(before, after)
    const isSeen = drawnPanes().some(name => {
      const pane = resolvePane(after, name)
      const change = pane && changes.get(treeKey(pane.objectId, pane.part))
      return change && isSeenIn(change, pane.scope)
    })
    const [changed] = changes
    if (!changed || isSeen) return
    const [key, change] = changed
    tell(notice, parseTreeKey(key).objectId, changedBlock(change))
    resumeWriting(caret)
  }
  step({ onTaken, sees, isHeld: press?.event.repeat, isMeant: press?.isMeant })
}

export const undoRedo = {
  undo: tellOfUnseen(undo, "undo.undoneElsewhere"),
  redo: tellOfUnseen(redo, "undo.redoneElsewhere"),
}

/** The step for a key, or null if it is another key. */
export const undoRedoKey = (event: KeyboardEvent, isMeant?: () => boolean): (() => void) | null => {
  if (matchesShortcut("undo", event)) return () => undoRedo.undo({ event, isMeant })
  return matchesShortcut("redo", event) ? () => undoRedo.redo({ event, isMeant }) : null
}
